/** What a packaged `main.cjs` gets from `require('electron')` in tests: the stand-in, as an installed application. */
import { join, resolve } from 'node:path';
import { acceptDriver } from '../app/platform/chromium/driver.ts';
import { createChromiumPlatform } from '../app/platform/chromium/platform.ts';

const platform = createChromiumPlatform({
  appFolder: join(process.argv[1] ?? '', '..'),
  shimPath: resolve('build', 'dev', 'shim.js'),
  executable: process.env.QUORVEX_BROWSER ?? 'chromium',
  headless: true,
  answers: {},
  recordPath: undefined,
});
Object.assign(platform.app, { isPackaged: true });
// Offline, whatever network the machine has. The browser takes only one list of rules.
const { commandLine } = platform.app;
const { appendSwitch } = commandLine;
commandLine.appendSwitch = (name, value) =>
  appendSwitch(name, name === 'host-resolver-rules' ? `${value}, MAP *.example ~NOTFOUND` : value);
commandLine.appendSwitch('no-proxy-server');
acceptDriver({ browser: platform.app.browser, quit: () => platform.app.quit() });

export const { app, BrowserWindow, Menu, ipcMain, dialog, shell, nativeTheme, crashReporter, safeStorage } =
  platform;
