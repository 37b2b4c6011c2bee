/** The one window that shows the user interface: what it looks like, which page it loads and where that may go. */
import os from 'node:os';
import { join } from 'node:path';
import type {
  HostIpcEvent,
  HostPlatform,
  HostWebContents,
  HostWindow,
  HostWindowOptions,
} from '../../platform/host-platform.ts';
import type { BridgeEvents, PlatformId } from '../../src/js/core/bridge.ts';
import { errorMessage } from '../../src/js/core/errors.ts';
import { withTimeout } from '../../src/js/core/with-timeout.ts';
import type { Launch } from '../config.ts';
import { getSetting } from '../settings-store.ts';
import * as rojo from '../studio/rojo.ts';
import * as updates from '../updates.ts';
import { logGpuStatus } from './gpu-status.ts';
import { isWebAddress, openExternal } from './open-external.ts';
import { isAllowedNavigation, isSameOrigin, mayUseBridge, type PagePlaces } from './page-addresses.ts';
import { askPageToSave, holdUntilSaved } from './page-save.ts';
import { guardPermissions } from './permissions.ts';
import { appendRendererLog, readConsoleMessage } from './renderer-log.ts';
import { tellPage } from './tell-page.ts';
import { applyWindowEffects, isTransparencyEnabled, isWindows11 } from './window-effects.ts';

const RECOVERY_DELAY_MS = 500;
const CLEARING_LIMIT_MS = 3000;
/**
 * A page of the app origin works once its script has called the host. One that never comes, or whose script is missing or
 * broken, would leave the user without a page.
 */
const REMOTE_PAGE_LIMIT_MS = 20_000;
/** A load that a newer one replaced. */
const ERR_ABORTED = -3;

const PLATFORM_ID: PlatformId =
  process.platform === 'win32' || process.platform === 'darwin' ? process.platform : 'linux';

interface AwaitedPage {
  deadline: NodeJS.Timeout;
  /** Until its document is there, whoever calls is still the page before it. */
  hasDocument: boolean;
  resolve(): void;
  reject(reason: Error): void;
  /** Why the host has cancelled the load, which the framework reports like one that a newer load replaced. */
  refusal?: Error;
}

let platform: HostPlatform;
let launch: Launch;
let appFolder = '';
let places: PagePlaces;

let mainWindow: HostWindow | null = null;
let recoveryPending = false;
/** The page's process has died, and no page has loaded since. */
let pageIsGone = false;
/** The remote page that is on its way, until its script has called the host. */
let awaitedPage: AwaitedPage | null = null;

export function init(options: { platform: HostPlatform; launch: Launch }): void {
  ({ platform, launch } = options);
  appFolder = platform.app.getAppPath();
  const { appUrl, siteUrl } = launch.config;
  const shippedPage = join(appFolder, 'src', 'index.html');
  places = { appUrl, siteUrl, isDevLaunch: launch.isDevLaunch, shippedPage };
}

export function getMainWindow(): HostWindow | null {
  return mainWindow && !mainWindow.isDestroyed() ? mainWindow : null;
}

/** Only a page that works calls the host. */
export function noteCallOfPage(): void {
  if (awaitedPage?.hasDocument) endAwaiting()?.resolve();
}

function endAwaiting(): AwaitedPage | null {
  const page = awaitedPage;
  clearTimeout(page?.deadline);
  awaitedPage = null;
  return page;
}

/** Brings the window to the front, out of the task bar if need be. */
export function focusMainWindow(): void {
  const window = getMainWindow();
  if (window?.isMinimized()) window.restore();
  window?.focus();
}

export function sendToPage<Channel extends keyof BridgeEvents>(
  channel: Channel,
  payload: BridgeEvents[Channel],
): void {
  tellPage(mainWindow, channel, payload);
}

/** Trusts only the main frame of the main window, and only while it shows our own page. */
export function isTrustedCaller({ senderFrame }: HostIpcEvent): boolean {
  const mainFrame = getMainWindow()?.webContents.mainFrame;
  return senderFrame !== null && senderFrame === mainFrame && mayUseBridge(senderFrame.url, places);
}

function windowOptions(transparent: boolean): HostWindowOptions {
  const common: HostWindowOptions = {
    width: 1200,
    height: 800,
    minWidth: 800,
    minHeight: 600,
    titleBarStyle: 'hidden',
    show: false,
    icon: join(appFolder, 'assets', 'icon.png'),
    transparent,
    backgroundColor: transparent ? '#00000000' : '#000000',
    webPreferences: {
      preload: join(appFolder, 'preload.cjs'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
      devTools: launch.allowsDevTools,
      // Turns run on while the window is hidden, and the page answers the helper's shell requests.
      backgroundThrottling: false,
    },
  };
  if (process.platform !== 'darwin') {
    return { ...common, frame: false, autoHideMenuBar: process.platform === 'win32' };
  }
  // Without a frame the system's window buttons would be gone as well.
  const buttons = { trafficLightPosition: { x: 16, y: 16 } };
  if (!transparent) return { ...common, ...buttons };
  return { ...common, ...buttons, vibrancy: 'under-window', visualEffectState: 'active' };
}

export function createMainWindow(): HostWindow {
  const transparent = getSetting('transparencyEnabled');
  console.log('=== Window Creation ===');
  console.log('Platform:', process.platform);
  console.log('Is Windows 11:', isWindows11());
  console.log('OS Release:', os.release());
  console.log('Transparency setting:', transparent);
  if (process.platform === 'win32') {
    console.log(
      transparent
        ? 'Windows: Using transparent window config'
        : 'Windows: Transparency disabled, using opaque window',
    );
  }

  const window = new platform.BrowserWindow(windowOptions(transparent));
  mainWindow = window;
  updates.setMainWindow(window);
  rojo.setMainWindow(window);

  window.once('ready-to-show', () => {
    if (process.platform === 'win32' && transparent) void applyBackdrop(window);
    window.show();
  });
  window.on('focus', () => sendToPage('window-focus', undefined));
  window.on('close', (event) => holdUntilSaved(window, event, () => window.isDestroyed() || window.close()));
  window.on('query-session-end', () => askPageToSave(window));
  window.on('closed', () => {
    if (mainWindow === window) mainWindow = null;
  });
  window.on('unresponsive', () => console.error('[WINDOW] Main window became unresponsive'));

  const contents = window.webContents;
  contents.on('did-finish-load', () => {
    pageIsGone = false;
    sendToPage('platform', PLATFORM_ID);
    sendToPage('platform-details', {
      platform: PLATFORM_ID,
      isWin11: isWindows11(),
      osRelease: os.release(),
    });
    sendToPage('transparency-setting', transparent);
  });
  contents.on('console-message', (event, ...args) => {
    const message = readConsoleMessage(event, ...args);
    console.error('[RENDERER-CONSOLE]', JSON.stringify(message));
    appendRendererLog(message);
  });
  guardPermissions(contents, places);
  guardNavigation(contents, places);
  recoverFromFailures(contents);

  if (launch.opensDevTools) contents.openDevTools();
  clearCaches(contents)
    .then(() => loadAppPage(window))
    .catch((error) => console.error('[WINDOW] Failed to load the page:', errorMessage(error)));
  return window;
}

async function applyBackdrop(window: HostWindow): Promise<void> {
  console.log('=== Applying Windows Effects ===');
  const applied = applyWindowEffects(window);
  console.log('Native effect applied:', applied);
  const transparencyEnabled = await isTransparencyEnabled();
  console.log('System transparency enabled:', transparencyEnabled);

  if (window.isDestroyed()) return;
  const report = () => sendToPage('native-blur-status', { applied, transparencyEnabled });
  if (!window.webContents.isLoadingMainFrame()) report();
  // Each page that loads later has to know as well, or it lets the desktop through where nothing blurs it.
  window.webContents.on('did-finish-load', report);
}

/** The page must be the newest one; should clearing fail or hang, it still loads, as its address is new each time. */
async function clearCaches({ session }: HostWebContents): Promise<void> {
  const clearing = [session.clearCache(), session.clearStorageData({ storages: ['cachestorage'] })];
  const outcomes = await withTimeout(Promise.allSettled(clearing), CLEARING_LIMIT_MS);
  for (const outcome of outcomes ?? []) {
    if (outcome.status === 'rejected') {
      console.error('[WINDOW] Failed to clear a page cache:', errorMessage(outcome.reason));
    }
  }
}

function guardNavigation(contents: HostWebContents, allowed: PagePlaces): void {
  const openInBrowser = (address: string) => {
    openExternal(address).catch((error) => {
      console.error('[WINDOW] Failed to open a link in the browser:', errorMessage(error));
    });
  };
  const isBlocked = (event: { preventDefault(): void }, address: string) => {
    if (isAllowedNavigation(address, allowed)) return false;
    event.preventDefault();
    console.error('[WINDOW] Blocked unexpected main-frame navigation:', address);
    return true;
  };
  contents.on('will-navigate', (event, address) => {
    if (isBlocked(event, address) && isWebAddress(address)) openInBrowser(address);
  });
  contents.on('will-redirect', (event) => {
    const { url, isMainFrame } = event;
    if (!isMainFrame || !isBlocked(event, url)) return;
    // Nobody has clicked a link when the app origin leads elsewhere, as to the login of a hotel's network.
    if (awaitedPage && contents === getMainWindow()?.webContents) {
      awaitedPage.refusal = new Error(`The app origin leads to ${url}`);
    } else if (isWebAddress(url)) {
      openInBrowser(url);
    }
  });
  // A local page could read the local token and every file of the user, and a link in a reply may name one.
  const allowedInNewWindows = { ...allowed, isDevLaunch: false };
  contents.setWindowOpenHandler(({ url }) => {
    if (isWebAddress(url)) {
      openInBrowser(url);
      return { action: 'deny' };
    }
    if (!isAllowedNavigation(url, allowedInNewWindows)) return { action: 'deny' };
    const webPreferences = {
      preload: undefined,
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
    };
    return { action: 'allow', overrideBrowserWindowOptions: { webPreferences } };
  });
  contents.on('did-create-window', (window) => guardNavigation(window.webContents, allowedInNewWindows));
}

function recoverFromFailures(contents: HostWebContents): void {
  contents.on('render-process-gone', (_event, details) => {
    console.error('[WINDOW] Renderer process gone:', details);
    logGpuStatus(platform.app, 'render-process-gone');
    pageIsGone = true;
    scheduleRendererRecovery(`render-process-gone:${details.reason || 'unknown'}`);
  });
  const failed = (errorCode: number, errorDescription: string, validatedURL: string) => {
    console.error('[WINDOW] Main-frame load failed:', { errorCode, errorDescription, validatedURL });
    scheduleRendererRecovery(`did-fail-load:${errorCode}`);
  };
  contents.on('did-fail-load', (_event, errorCode, errorDescription, validatedURL, isMainFrame) => {
    if (isMainFrame && errorCode !== ERR_ABORTED) failed(errorCode, errorDescription, validatedURL);
  });
  contents.on('did-navigate', (_event, address, status) => {
    // To the framework the error page of a server or proxy is a page like any other.
    if (status >= 400) {
      failed(status, `HTTP ${status}`, address);
      endAwaiting()?.reject(new Error(`HTTP ${status}`));
      return;
    }
    // The page may also load itself anew.
    if (!awaitedPage && isSameOrigin(address, places.appUrl)) {
      awaitPage({ resolve() {}, reject: ({ message }) => scheduleRendererRecovery(message) });
    }
    if (awaitedPage) awaitedPage.hasDocument = true;
  });
}

function awaitPage(outcome: Pick<AwaitedPage, 'resolve' | 'reject'>): AwaitedPage {
  endAwaiting();
  const giveUp = () => endAwaiting()?.reject(new Error('The page of the app origin does not start'));
  awaitedPage = { ...outcome, hasDocument: false, deadline: setTimeout(giveUp, REMOTE_PAGE_LIMIT_MS) };
  return awaitedPage;
}

/** Ends when the page's script has called the host. */
function loadRemotePage(window: HostWindow): Promise<void> {
  return new Promise((resolve, reject) => {
    const page = awaitPage({ resolve, reject });
    window.loadURL(`${launch.config.appUrl}/?v=${Date.now()}`).catch((error) => {
      if (awaitedPage === page) endAwaiting();
      reject(page.refusal ?? error);
    });
  });
}

async function loadShippedPage(window: HostWindow): Promise<void> {
  try {
    await window.loadFile(places.shippedPage);
  } catch (error) {
    if (!isAborted(error)) throw error;
  }
}

function isAborted(error: unknown): boolean {
  return error instanceof Error && 'errno' in error && error.errno === ERR_ABORTED;
}

/** Ends when the page, or the copy that stands in for it, has loaded or failed. */
export async function loadAppPage(window: HostWindow | null): Promise<void> {
  if (!window || window.isDestroyed()) return;
  if (launch.isDevLaunch) {
    console.log('Development mode: Loading local UI');
    return loadShippedPage(window);
  }
  try {
    await loadRemotePage(window);
  } catch (error) {
    if (isAborted(error) || window.isDestroyed()) return;
    console.error('Failed to load remote UI, falling back to local:', errorMessage(error));
    await loadShippedPage(window);
  }
}

/** Loads the page again, once for however many failures arrive until that load has ended. */
export function scheduleRendererRecovery(reason: string): void {
  if (!getMainWindow() || recoveryPending) return;
  recoveryPending = true;
  console.error(`[WINDOW] Scheduling renderer recovery: ${reason}`);
  setTimeout(async () => {
    try {
      await loadAppPage(getMainWindow());
    } catch (error) {
      console.error('[WINDOW] Renderer recovery failed:', error);
    } finally {
      recoveryPending = false;
    }
    // The page has died once more while it came back, and no further failure will follow that could bring it.
    if (pageIsGone) scheduleRendererRecovery('render-process-gone:while-loading');
  }, RECOVERY_DELAY_MS);
}
