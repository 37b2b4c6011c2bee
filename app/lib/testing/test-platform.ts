/** A desktop platform for tests: real folders, but windows that only remember what was done to them. */
import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import { mayEnd, mayQuit } from '../../platform/chromium/end-event.ts';
import { LoadError } from '../../platform/chromium/load-errors.ts';
import type {
  HostIpcEvent,
  HostMessageBoxOptions,
  HostPlatform,
  HostSession,
  HostWebContents,
  HostWindow,
  HostWindowOptions,
} from '../../platform/host-platform.ts';

type WindowOpenHandler = Parameters<HostWebContents['setWindowOpenHandler']>[0];

/** How the page's address answers: a status, not at all, nobody is there, the page dies, or with another address. */
export type PageAnswer = number | 'silent' | 'unreachable' | 'crashing' | { redirect: string };

class TestWebContents extends EventEmitter implements HostWebContents {
  mainFrame = { url: 'about:blank' };
  sent: [channel: string, payload: unknown][] = [];
  devToolsOpened = false;
  openWindow: WindowOpenHandler = () => ({ action: 'deny' });
  session: HostSession = {
    clearCache: () => Promise.resolve(),
    clearStorageData: () => Promise.resolve(),
    setPermissionRequestHandler: (handler) => {
      this.requestPermission = handler;
    },
    setPermissionCheckHandler: (handler) => {
      this.checkPermission = handler;
    },
  };
  requestPermission: Parameters<HostSession['setPermissionRequestHandler']>[0] = (_from, _name, answer) =>
    answer(true);
  checkPermission: Parameters<HostSession['setPermissionCheckHandler']>[0] = () => true;
  destroyed = false;

  /** False when the host has cancelled the navigation. */
  redirect(url: string, isMainFrame = true): boolean {
    const event = Object.assign(new Event('will-redirect', { cancelable: true }), { url, isMainFrame });
    this.emit('will-redirect', event);
    return !event.defaultPrevented;
  }

  send(channel: string, payload: unknown): void {
    if (this.destroyed) throw new Error('Object has been destroyed');
    this.sent.push([channel, payload]);
  }
  getURL(): string {
    return this.mainFrame.url;
  }
  openDevTools(): void {
    this.devToolsOpened = true;
  }
  isLoadingMainFrame(): boolean {
    return false;
  }
  isDestroyed(): boolean {
    return this.destroyed;
  }
  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.openWindow = handler;
  }
}

export class TestWindow extends EventEmitter implements HostWindow {
  webContents = new TestWebContents();
  loads: string[] = [];
  calls: string[] = [];
  #closed = false;
  #maximized = false;
  #minimized = false;

  constructor(
    readonly options: HostWindowOptions,
    readonly answerFor: (url: string) => PageAnswer,
  ) {
    super();
  }

  async loadURL(url: string): Promise<void> {
    this.loads.push(url);
    const answer = this.answerFor(url);
    if (answer === 'silent') return new Promise(() => {});
    await Promise.resolve();
    if (answer === 'unreachable') {
      this.webContents.emit('did-fail-load', {}, -102, 'ERR_CONNECTION_REFUSED', url, true);
      throw new LoadError('ERR_CONNECTION_REFUSED', url);
    }
    if (answer === 'crashing') {
      this.webContents.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
      throw new LoadError('ERR_FAILED', url);
    }
    const [shown, status] = typeof answer === 'number' ? [url, answer] : [answer.redirect, 200];
    if (shown !== url && !this.webContents.redirect(shown)) throw new LoadError('ERR_ABORTED', url);
    this.webContents.mainFrame = { url: shown };
    this.webContents.emit('did-navigate', {}, shown, status);
    this.webContents.emit('did-finish-load');
  }
  loadFile(path: string): Promise<void> {
    return this.loadURL(`file://${path}`);
  }
  setBackgroundMaterial(): void {}
  show(): void {
    this.calls.push('show');
  }
  focus(): void {
    this.calls.push('focus');
  }
  close(): void {
    if (!mayEnd(this, 'close')) return;
    this.#closed = true;
    this.webContents.destroyed = true;
    this.emit('closed');
  }
  minimize(): void {
    this.#minimized = true;
  }
  restore(): void {
    this.#minimized = false;
  }
  maximize(): void {
    this.#maximized = true;
  }
  unmaximize(): void {
    this.#maximized = false;
  }
  isMinimized(): boolean {
    return this.#minimized;
  }
  isMaximized(): boolean {
    return this.#maximized;
  }
  isDestroyed(): boolean {
    return this.#closed;
  }
}

export interface TestPlatform extends HostPlatform {
  app: HostPlatform['app'] & EventEmitter;
  windows: TestWindow[];
  /** Everything that the user was shown or that left the application, in order. */
  shown: string[];
  /** Changed by a test to the button that the user presses. */
  pressedButton: number;
  pickedFolder: string | null;
  answerFor: (url: string) => PageAnswer;
  /** Calls a bridge operation, from the page in the newest window unless a sender is given. */
  request(channel: string, args?: unknown[], event?: Partial<HostIpcEvent>): Promise<unknown>;
}

class TestApp extends EventEmitter {
  isPackaged = false;
  userAgentFallback = 'Browser/1.0';
  commandLine = { appendSwitch() {} };
  readonly #paths: Record<string, string>;

  constructor(
    readonly folder: string,
    readonly windows: () => TestWindow[],
  ) {
    super();
    this.#paths = { appData: join(folder, 'app-data'), userData: folder, crashDumps: folder };
  }
  getPath(name: string): string {
    return this.#paths[name] ?? this.folder;
  }
  setPath(name: string, path: string): void {
    this.#paths[name] = path;
  }
  getAppPath(): string {
    return join(this.folder, 'app');
  }
  setName(): void {}
  setAppUserModelId(): void {}
  requestSingleInstanceLock(): boolean {
    return true;
  }
  whenReady(): Promise<void> {
    return Promise.resolve();
  }
  quit(): void {
    const open = this.windows().filter((window) => !window.isDestroyed());
    if (mayQuit(this, open)) this.emit('will-quit');
  }
  getGPUFeatureStatus(): object {
    return {};
  }
}

/** Keeps its files below `folder`. */
export function createTestPlatform(folder: string): TestPlatform {
  const handlers = new Map<string, (event: HostIpcEvent, ...args: unknown[]) => unknown>();
  const shown: string[] = [];

  const platform: TestPlatform = {
    windows: [],
    shown,
    pressedButton: 0,
    pickedFolder: null,
    answerFor: () => 200,
    app: new TestApp(folder, () => platform.windows),
    BrowserWindow: class extends TestWindow {
      constructor(options: HostWindowOptions) {
        super(options, (url) => platform.answerFor(url));
        platform.windows.push(this);
      }
    },
    Menu: { buildFromTemplate: (items) => items, setApplicationMenu() {} },
    ipcMain: { handle: (channel, listener) => void handlers.set(channel, listener) },
    dialog: {
      async showOpenDialog() {
        const { pickedFolder } = platform;
        return { canceled: pickedFolder === null, filePaths: pickedFolder === null ? [] : [pickedFolder] };
      },
      async showMessageBox(...args: unknown[]) {
        const { title, message, detail } = args.at(-1) as HostMessageBoxOptions;
        shown.push(`${title}: ${message}\n${detail}`);
        return { response: platform.pressedButton };
      },
      showErrorBox: (title) => void shown.push(`error: ${title}`),
    },
    shell: {
      openExternal: async (url) => void shown.push(`browser: ${url}`),
      async openPath(path) {
        shown.push(`opened: ${path}`);
        return '';
      },
      showItemInFolder: (path) => void shown.push(`revealed: ${path}`),
    },
    nativeTheme: { shouldUseDarkColors: true },
    crashReporter: { start() {} },
    safeStorage: {
      isEncryptionAvailable: () => true,
      encryptString: (text) => Buffer.from(text).map((byte) => byte ^ 0x5a) as Buffer,
      decryptString: (encrypted) => Buffer.from(encrypted.map((byte) => byte ^ 0x5a)).toString(),
    },
    async request(channel, args = [], event = {}) {
      const contents = platform.windows.at(-1)?.webContents;
      const sender = { senderFrame: contents?.mainFrame ?? null, sender: contents ?? {}, ...event };
      return handlers.get(channel)?.(sender, ...args);
    },
  };
  return platform;
}
