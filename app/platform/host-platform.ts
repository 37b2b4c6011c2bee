/**
 * All that the host uses of a desktop framework. Electron satisfies it as it is (`electron.ts` proves it at every
 * type check); where its binary can't be had, `chromium/` stands in with an installed browser.
 */
export interface HostPlatform {
  app: HostApp;
  BrowserWindow: HostWindowClass;
  Menu: HostMenus;
  ipcMain: HostIpc;
  dialog: HostDialog;
  shell: HostShell;
  nativeTheme: { readonly shouldUseDarkColors: boolean };
  crashReporter: HostCrashReporter;
  safeStorage: HostSafeStorage;
}

type Unlisten = unknown;

/** The event of a window or an application that is about to end. */
export interface HostEndEvent {
  preventDefault(): void;
}

export interface HostApp {
  readonly isPackaged: boolean;
  userAgentFallback: string;
  readonly commandLine: { appendSwitch(name: string, value?: string): void };
  getPath(name: 'appData' | 'userData' | 'crashDumps'): string;
  /** Throws when the folder doesn't exist. */
  setPath(name: 'userData', path: string): void;
  getAppPath(): string;
  setName(name: string): void;
  setAppUserModelId(id: string): void;
  requestSingleInstanceLock(): boolean;
  whenReady(): Promise<void>;
  quit(): void;
  getGPUFeatureStatus(): object;
  on(event: 'second-instance', listener: () => void): Unlisten;
  on(event: 'window-all-closed', listener: () => void): Unlisten;
  on(event: 'before-quit', listener: (event: HostEndEvent) => void): Unlisten;
  on(event: 'will-quit', listener: () => void): Unlisten;
  on(event: 'activate', listener: () => void): Unlisten;
  on(event: 'gpu-info-update', listener: () => void): Unlisten;
  on(event: 'child-process-gone', listener: (event: object, details: object) => void): Unlisten;
}

export interface HostWindowOptions {
  width?: number;
  height?: number;
  minWidth?: number;
  minHeight?: number;
  frame?: boolean;
  titleBarStyle?: 'hidden';
  show?: boolean;
  icon?: string;
  transparent?: boolean;
  backgroundColor?: string;
  vibrancy?: 'under-window';
  visualEffectState?: 'active';
  trafficLightPosition?: { x: number; y: number };
  autoHideMenuBar?: boolean;
  webPreferences?: {
    preload?: string;
    contextIsolation?: boolean;
    nodeIntegration?: boolean;
    sandbox?: boolean;
    devTools?: boolean;
    backgroundThrottling?: boolean;
  };
}

/** A role brings its label, its keys and what they do. */
export interface HostMenuItem {
  label?: string;
  role?:
    | 'appMenu'
    | 'fileMenu'
    | 'editMenu'
    | 'windowMenu'
    | 'toggleDevTools'
    | 'resetZoom'
    | 'zoomIn'
    | 'zoomOut'
    | 'togglefullscreen';
  submenu?: HostMenuItem[];
}

interface HostMenus {
  buildFromTemplate(items: HostMenuItem[]): object;
  /**
   * The menu's keys work in every window, also where no menu shows. Without this call the framework sets up its own.
   */
  setApplicationMenu(menu: object | null): void;
}

interface HostWindowClass {
  new (options: HostWindowOptions): HostWindow;
}

export interface HostWindow {
  readonly webContents: HostWebContents;
  loadURL(url: string): Promise<void>;
  loadFile(path: string): Promise<void>;
  show(): void;
  focus(): void;
  close(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isDestroyed(): boolean;
  setBackgroundMaterial(material: 'auto' | 'none' | 'mica' | 'acrylic' | 'tabbed'): void;
  once(event: 'ready-to-show', listener: () => void): Unlisten;
  on(event: 'close', listener: (event: HostEndEvent) => void): Unlisten;
  /** Windows only: the user logs off or shuts down, of which no quit event tells. */
  on(event: 'query-session-end', listener: () => void): Unlisten;
  on(event: 'closed', listener: () => void): Unlisten;
  on(event: 'focus', listener: () => void): Unlisten;
  on(event: 'unresponsive', listener: () => void): Unlisten;
}

export interface HostFrame {
  readonly url: string;
}

export interface HostWebContents {
  readonly mainFrame: HostFrame;
  readonly session: HostSession;
  send(channel: string, ...args: unknown[]): void;
  getURL(): string;
  openDevTools(): void;
  isLoadingMainFrame(): boolean;
  isDestroyed(): boolean;
  setWindowOpenHandler(
    handler: (details: {
      url: string;
    }) => { action: 'deny' } | { action: 'allow'; overrideBrowserWindowOptions?: HostWindowOptions },
  ): void;
  on(event: 'did-finish-load', listener: () => void): Unlisten;
  on(
    event: 'did-fail-load',
    listener: (
      event: object,
      errorCode: number,
      errorDescription: string,
      validatedURL: string,
      isMainFrame: boolean,
    ) => void,
  ): Unlisten;
  on(
    event: 'did-navigate',
    listener: (event: object, url: string, httpResponseCode: number) => void,
  ): Unlisten;
  on(event: 'did-create-window', listener: (window: HostWindow) => void): Unlisten;
  on(event: 'will-navigate', listener: (event: { preventDefault(): void }, url: string) => void): Unlisten;
  /** A server's redirect, of any frame and also in a load that the host has started. */
  on(event: 'will-redirect', listener: (event: HostRedirectEvent) => void): Unlisten;
  on(
    event: 'render-process-gone',
    listener: (event: object, details: { reason: string; exitCode: number }) => void,
  ): Unlisten;
  /** Newer releases put everything on the event and pass no further arguments. */
  on(
    event: 'console-message',
    listener: (event: object, level: number, message: string, line: number, sourceId: string) => void,
  ): Unlisten;
}

interface HostRedirectEvent {
  readonly url: string;
  readonly isMainFrame: boolean;
  /** Cancels the whole navigation. */
  preventDefault(): void;
}

export interface HostPermissionDetails {
  readonly isMainFrame: boolean;
  readonly requestingUrl?: string;
}

export interface HostSession {
  clearCache(): Promise<void>;
  clearStorageData(options: { storages: 'cachestorage'[] }): Promise<void>;
  /** Without both handlers every page is granted everything. */
  setPermissionRequestHandler(
    handler: (
      contents: object,
      permission: string,
      callback: (granted: boolean) => void,
      details: HostPermissionDetails,
    ) => void,
  ): void;
  /** Some checks, those of notifications among them, come without `contents` and name no frame. */
  setPermissionCheckHandler(
    handler: (
      contents: object | null,
      permission: string,
      requestingOrigin: string,
      details: HostPermissionDetails,
    ) => boolean,
  ): void;
}

export interface HostIpcEvent {
  /** Null once the frame has gone or navigated away. */
  readonly senderFrame: HostFrame | null;
  readonly sender: object;
}

export interface HostIpc {
  handle(channel: string, listener: (event: HostIpcEvent, ...args: unknown[]) => unknown): void;
}

export interface HostMessageBoxOptions {
  type?: 'none' | 'info' | 'error' | 'question' | 'warning';
  title?: string;
  message: string;
  detail?: string;
  buttons?: string[];
  defaultId?: number;
  cancelId?: number;
}

/** The window that a dialog belongs to. */
export type HostDialogParent = Pick<HostWindow, 'isDestroyed' | 'focus'>;

export interface HostDialog {
  showOpenDialog(
    window: HostDialogParent,
    options: { title?: string; properties?: 'openDirectory'[] },
  ): Promise<{ canceled: boolean; filePaths: string[] }>;
  showMessageBox(options: HostMessageBoxOptions): Promise<{ response: number }>;
  showMessageBox(window: HostDialogParent, options: HostMessageBoxOptions): Promise<{ response: number }>;
  showErrorBox(title: string, content: string): void;
}

export interface HostShell {
  openExternal(url: string): Promise<void>;
  /** Resolves to an error text, empty when the path was opened. */
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): void;
}

interface HostCrashReporter {
  start(options: {
    productName?: string;
    companyName?: string;
    submitURL?: string;
    uploadToServer?: boolean;
    compress?: boolean;
    ignoreSystemCrashHandler?: boolean;
    extra?: Record<string, string>;
    /** `extra` reaches reports of the host only; page crashes carry these. */
    globalExtra?: Record<string, string>;
  }): void;
}

export interface HostSafeStorage {
  isEncryptionAvailable(): boolean;
  encryptString(plainText: string): Buffer;
  decryptString(encrypted: Buffer): string;
}
