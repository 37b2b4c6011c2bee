/** The desktop platform on an installed browser, for machines where the framework's own program can't be had. */
import type { HostPlatform, HostWindowOptions } from '../host-platform.ts';
import { ChromiumApp } from './app.ts';
import type { ContentsSurroundings } from './contents.ts';
import { createShell } from './desktop.ts';
import { createDialogs, type DialogOptions } from './dialogs.ts';
import { ChromiumIpc } from './ipc.ts';
import { createKeychain } from './keychain.ts';
import { ChromiumWindow } from './window.ts';

export interface PlatformOptions {
  appFolder: string;
  shimPath: string;
  executable: string;
  headless: boolean;
  answers: DialogOptions['answers'];
  /** See `createShell`. */
  recordPath: string | undefined;
  /** See `createKeychain`. */
  keychainPassword?: string | undefined;
}

export function createChromiumPlatform(options: PlatformOptions): HostPlatform & { app: ChromiumApp } {
  const { appFolder, shimPath, executable, headless, answers, recordPath, keychainPassword } = options;
  const { dialog, errorsRead } = createDialogs({
    headless: () => app.headless,
    browserStarted: () => app.started,
    answers,
  });
  const app = new ChromiumApp({ appFolder, executable, headless, beforeExit: errorsRead });

  const surroundings: Omit<ContentsSurroundings, 'openChildWindow'> = {
    browser: app.browser,
    ipc: new ChromiumIpc(),
    shimPath,
    userAgentSuffix: () => app.userAgentFallback,
  };

  class BrowserWindow extends ChromiumWindow {
    constructor(windowOptions: HostWindowOptions) {
      const openChildWindow = (url: string, childOptions: HostWindowOptions) => {
        const child = new BrowserWindow(childOptions);
        this.webContents.emit('did-create-window', child);
        child.loadURL(url).catch((error: Error) => console.error(error.message));
      };
      super({ ...surroundings, openChildWindow }, windowOptions);
      app.countWindow(this);
    }
  }

  return {
    app,
    BrowserWindow,
    // The browser has the keys of the menu itself; the shim takes away those that no menu of ours has.
    Menu: { buildFromTemplate: (items) => items, setApplicationMenu() {} },
    ipcMain: surroundings.ipc,
    dialog,
    shell: createShell({ recordPath }),
    nativeTheme: { shouldUseDarkColors: true },
    crashReporter: { start() {} },
    safeStorage: createKeychain(keychainPassword),
  };
}
