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
// Offline, whatever network the machine has.
platform.app.commandLine.appendSwitch('no-proxy-server');
platform.app.commandLine.appendSwitch('host-resolver-rules', 'MAP *.example ~NOTFOUND');
acceptDriver({ browser: platform.app.browser, quit: () => platform.app.quit() });

export const { app, BrowserWindow, ipcMain, dialog, shell, nativeTheme, crashReporter, safeStorage } =
  platform;
