/** The page in a window: its loads and failures, where it may go, and what it logs. */
import { EventEmitter, once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { withTimeout } from '../../src/js/core/with-timeout.ts';
import type { HostSession, HostWebContents, HostWindowOptions } from '../host-platform.ts';
import type { Browser, OpenedWindow } from './browser.ts';
import type { Session } from './devtools.ts';
import type { ChromiumIpc } from './ipc.ts';
import { errorName, LoadError } from './load-errors.ts';
import { describeConsoleCall, describeException, describeLogEntry, type PageLogLine } from './log-lines.ts';
import { type Frame, PageLink } from './page-link.ts';
import { composePageScript, createShimNames } from './page-script.ts';
import { describeUserAgent } from './user-agent.ts';

type WindowOpenHandler = Parameters<HostWebContents['setWindowOpenHandler']>[0];
type PermissionRequestHandler = Parameters<HostSession['setPermissionRequestHandler']>[0];
type PermissionCheckHandler = Parameters<HostSession['setPermissionCheckHandler']>[0];

/** What a page may ask for, in the words of browser and framework. */
const REQUESTED_PERMISSIONS = {
  'clipboard-read': 'clipboard-read',
  'clipboard-write': 'clipboard-sanitized-write',
  geolocation: 'geolocation',
  camera: 'media',
  microphone: 'media',
} as const;

const LOG_LEVELS: readonly PageLogLine['level'][] = ['debug', 'info', 'warning', 'error'];
const NO_HTTP_STATUS = -1;
const HEARTBEAT_MS = 10_000;
/** Where no page can start, as without memory, the next one at once wouldn't either. */
const BLANK_PAGE_DELAY_MS = 500;
/** When a page dies right after another, the browser doesn't always report it. */
const BLANK_PAGE_LIMIT_MS = 20_000;

/** A load that the host started and that has not ended yet. */
interface Load {
  url: string;
  /** False while what loads is still the document before it. */
  arrived: boolean;
  resolve(): void;
  reject(reason: Error): void;
}

export interface ContentsSurroundings {
  browser: Promise<Browser>;
  ipc: ChromiumIpc;
  /** The built `page/shim.ts`. */
  shimPath: string;
  /** What follows the browser's own name in the user agent. */
  userAgentSuffix(): string;
  openChildWindow(url: string, options: HostWindowOptions): void;
}

export class Contents extends EventEmitter implements HostWebContents {
  readonly mainFrame: Frame = { url: '' };
  readonly session: HostSession = {
    clearCache: () => this.#whenOpen(({ session }) => session.send('Network.clearBrowserCache')),
    clearStorageData: () => this.#whenOpen(({ session }) => this.#clearCacheStorage(session)),
    setPermissionRequestHandler: (handler) => {
      this.#requestPermission = handler;
    },
    setPermissionCheckHandler: (handler) => {
      this.#checkPermission = handler;
    },
  };
  readonly #surroundings: ContentsSurroundings;
  readonly #options: HostWindowOptions;
  readonly #names = createShimNames();
  #openHandler: WindowOpenHandler = () => ({ action: 'allow' });
  #requestPermission: PermissionRequestHandler | null = null;
  #checkPermission: PermissionCheckHandler | null = null;

  #opening: Promise<OpenedWindow> | null = null;
  /** Jobs that were asked for before there was a window that could do them. */
  readonly #atOpening: ((window: OpenedWindow) => Promise<unknown>)[] = [];
  #link: PageLink | null = null;
  #destroyed = false;

  #load: Load | null = null;
  #loading = false;
  /** The page has crashed, and the host has loaded none since. */
  #crashed = false;
  #showsErrorPage = false;
  #painted = false;
  /** How the document that is on its way was answered. */
  #status = NO_HTTP_STATUS;
  #failure = 'ERR_FAILED';

  constructor(surroundings: ContentsSurroundings, options: HostWindowOptions) {
    super();
    this.#surroundings = surroundings;
    this.#options = options;
  }

  // --- What the host asks for -----------------------------------------------------------------------------------------

  getURL(): string {
    return this.mainFrame.url;
  }
  isLoadingMainFrame(): boolean {
    return this.#loading;
  }
  isDestroyed(): boolean {
    return this.#destroyed;
  }
  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.#openHandler = handler;
  }
  send(channel: string, ...args: unknown[]): void {
    this.#link?.send(channel, args);
  }
  openDevTools(): void {
    void this.#whenOpen(async ({ targetId }) => {
      const { session } = await this.#surroundings.browser;
      await session.send('Target.openDevTools', { targetId });
    });
  }

  /** The window itself, from its first load on. */
  get opened(): Promise<OpenedWindow> | null {
    return this.#opening;
  }

  /** Shows one of the dialogs that every page has, and gives its answer. */
  async ask(kind: 'alert' | 'confirm' | 'prompt', ...texts: string[]): Promise<unknown> {
    const opened = await this.#opening;
    const expression = `${kind}(...${JSON.stringify(texts)})`;
    const answer = await opened?.session.send('Runtime.evaluate', { expression });
    return answer?.result.value;
  }

  /** Ends when the page has loaded; fails when it can't be, or when a newer load takes its place. */
  load(url: string): Promise<void> {
    this.#abandonLoad();
    const ended = new Promise<void>((resolve, reject) => {
      this.#load = { url, arrived: false, resolve, reject };
    });
    this.#loading = true;
    this.#crashed = false;
    void this.#start(url).catch((error) => this.#rejectLoad(error));
    return ended;
  }

  async closeUnasked(): Promise<void> {
    const [browser, opened] = await Promise.all([this.#surroundings.browser, this.opened]);
    // The window may have closed meanwhile.
    if (opened)
      await browser.session.send('Target.closeTarget', { targetId: opened.targetId }).catch(() => {});
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#link?.clear();
    this.#abandonLoad();
    this.emit('destroyed');
  }

  // --- Opening --------------------------------------------------------------------------------------------------------

  async #start(url: string): Promise<void> {
    if (!this.#opening) {
      // A window that opens on its page shows it sooner; but only a later load tells the answer's status.
      const opensOnPage = url.startsWith('file:');
      this.#opening = this.#open(opensOnPage ? url : 'about:blank');
      await this.#opening;
      if (opensOnPage) return;
    }
    const { session } = await this.#opening;
    const { errorText } = await session.send('Page.navigate', { url });
    // Other failures lead to the browser's error page and are reported with it.
    if (errorText === 'net::ERR_ABORTED' && this.#load?.url === url) this.#fail('ERR_ABORTED', url);
  }

  async #open(url: string): Promise<OpenedWindow> {
    const browser = await this.#surroundings.browser;
    const { width = 800, height = 600 } = this.#options;
    const opened = await browser.openWindow({ url, width, height });
    const { targetId, session } = opened;
    this.#link = new PageLink({
      session,
      names: this.#names,
      mainFrameId: targetId,
      mainFrame: this.mainFrame,
      invoke: (channel, senderFrame, args) =>
        this.#surroundings.ipc.invoke(channel, { senderFrame, sender: this }, args),
      onOpen: (address) => this.#onOpen(address),
      onWindowEvent: (event) => this.emit(event),
    });
    this.#listen(session, targetId, this.#link);
    browser.session.on('Target.targetCrashed', (crash) => {
      if (crash.targetId === targetId) this.#onCrash(crash);
    });
    browser.session.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === session.id) this.destroy();
    });
    void browser.ended.then(() => this.destroy());

    // These jobs are asked for before the page is, but no page waits for a browser that is slow to clear its caches, or
    // fails.
    for (const job of this.#atOpening) job(opened).catch(() => {});
    let survived = await this.#survives(this.#setUp(browser, opened));
    while (!survived) {
      await delay(BLANK_PAGE_DELAY_MS);
      const blank = session.send('Page.navigate', { url: 'about:blank' });
      const again = this.#survives(blank.then(() => this.#setUp(browser, opened)));
      survived = (await withTimeout(again, BLANK_PAGE_LIMIT_MS)) ?? false;
    }
    this.#watchHeartbeat(session);
    return opened;
  }

  /** False when the page dies meanwhile: it then answers nothing, and a blank one has to be set up in its place. */
  #survives(setUp: Promise<void>): Promise<boolean> {
    return Promise.race([setUp.then(() => true), once(this, 'render-process-gone').then(() => false)]);
  }

  /** Everything is sent at once, so that it is in place before the first document has arrived. */
  async #setUp(browser: Browser, opened: OpenedWindow): Promise<void> {
    const { session } = opened;
    const names = this.#names;
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      // The log names only the innermost place. For each further one the engine would parse its function again, and
      // for an error that a library makes while it loads, the whole bundle.
      session.send('Runtime.setMaxCallStackSizeToCapture', { size: 1 }),
      session.send('Runtime.addBinding', { name: names.toHost }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: composePageScript(this.#surroundings.shimPath, names, this.#options.webPreferences?.preload),
      }),
      session.send(
        'Emulation.setUserAgentOverride',
        describeUserAgent(browser.version, this.#surroundings.userAgentSuffix()),
      ),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Log.enable'),
      session.send('Fetch.enable', {
        patterns: [
          { resourceType: 'Document', requestStage: 'Request' },
          { resourceType: 'Document', requestStage: 'Response' },
        ],
      }),
      session.send('Runtime.runIfWaitingForDebugger'),
      browser.releaseDocuments(),
    ]);
    // A window that opens beside this one may have released its document early; it then starts again.
    const missed = `location.href !== 'about:blank' && !(${JSON.stringify(names.fromHost)} in globalThis)`;
    const { result } = await session.send('Runtime.evaluate', { expression: missed });
    if (result.value === true) await session.send('Page.reload');
  }

  async #whenOpen(job: (window: OpenedWindow) => Promise<unknown>): Promise<void> {
    if (this.#opening) await job(await this.#opening);
    else this.#atOpening.push(job);
  }

  async #clearCacheStorage(session: Session): Promise<void> {
    const { origin } = new URL(this.#load?.url ?? this.mainFrame.url);
    if (origin === 'null') return; // A file has none.
    await session.send('Storage.clearDataForOrigin', { origin, storageTypes: 'cache_storage' });
  }

  // --- Loading --------------------------------------------------------------------------------------------------------

  /** The window shows a blank page, and the one that it is for comes next. */
  #isStillBlank(): boolean {
    if (this.mainFrame.url !== 'about:blank') return false;
    return this.#load ? this.#load.url !== 'about:blank' : this.#crashed;
  }

  #abandonLoad(): void {
    if (this.#load) this.#rejectLoad(new LoadError('ERR_ABORTED', this.#load.url));
  }

  #rejectLoad(reason: Error): void {
    this.#loading = false;
    this.#load?.reject(reason);
    this.#load = null;
  }

  #fail(code: string, url: string): void {
    const error = new LoadError(code, url);
    this.#rejectLoad(error);
    this.emit('did-fail-load', {}, error.errno, code, url, true);
  }

  #listen(session: Session, mainFrameId: string, link: PageLink): void {
    session.on('Page.frameNavigated', ({ frame }) => {
      link.frame(frame.id).url = frame.url;
      if (frame.id === mainFrameId) this.#onNavigated(frame);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      link.frame(frameId).url = url;
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === mainFrameId) this.#loading = true;
    });
    session.on('Page.loadEventFired', () => this.#onLoaded());
    session.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (name === 'firstPaint' && frameId === mainFrameId) this.#onPaint();
    });
    session.on('Fetch.requestPaused', (request) => {
      const mayGoOn = request.frameId !== mainFrameId || this.#mayLoad(request);
      const { requestId } = request;
      const answer = mayGoOn
        ? session.send('Fetch.continueRequest', { requestId })
        : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      answer.catch(() => {}); // The window has closed, or a newer navigation took this one's place.
    });
    session.on('Runtime.consoleAPICalled', (call) => this.#log(describeConsoleCall(call)));
    session.on('Runtime.exceptionThrown', (thrown) => this.#log(describeException(thrown)));
    session.on('Log.entryAdded', ({ entry }) => this.#log(describeLogEntry(entry)));
  }

  #onNavigated({ url, unreachableUrl }: Protocol.Page.Frame): void {
    this.#showsErrorPage = unreachableUrl !== undefined;
    if (this.#load) this.#load.arrived = true;
    if (unreachableUrl !== undefined) {
      this.#fail(this.#failure, unreachableUrl);
    } else if (!this.#isStillBlank()) {
      void this.#grantPermissions(url);
      this.emit('did-navigate', {}, url, this.#status);
    }
    this.#failure = 'ERR_FAILED';
    this.#status = NO_HTTP_STATUS;
  }

  #onPaint(): void {
    if (this.#painted || this.#isStillBlank()) return;
    this.#painted = true;
    this.emit('first-paint');
  }

  #onLoaded(): void {
    if (this.#load?.arrived === false) return;
    this.#loading = false;
    if (this.#showsErrorPage || this.#isStillBlank()) return;
    this.emit('did-finish-load');
    this.#load?.resolve();
    this.#load = null;
  }

  /** Asked for each document before it is fetched and again when its answer arrives. */
  #mayLoad(paused: Protocol.Fetch.RequestPausedEvent): boolean {
    const { request, redirectedRequestId, responseStatusCode, responseErrorReason } = paused;
    if (responseStatusCode === undefined && responseErrorReason === undefined) {
      if (redirectedRequestId) return this.#mayNavigate('will-redirect', request.url);
      return this.#load !== null || this.#mayNavigate('will-navigate', request.url);
    }
    if (responseErrorReason) this.#failure = errorName(responseErrorReason);
    if (request.url.startsWith('http')) this.#status = responseStatusCode ?? NO_HTTP_STATUS;
    return true;
  }

  #mayNavigate(event: 'will-navigate' | 'will-redirect', url: string): boolean {
    let prevented = false;
    const preventDefault = () => {
      prevented = true;
    };
    this.emit(event, { preventDefault, url, isMainFrame: true }, url);
    return !prevented;
  }

  #onCrash({ status, errorCode }: Protocol.Target.TargetCrashedEvent): void {
    this.#link?.clear();
    this.#crashed = true;
    const reason = status === 'killed' || status === 'oom' ? status : 'crashed';
    this.#rejectLoad(new Error(`The page's process is gone: ${reason}`));
    this.emit('render-process-gone', {}, { reason, exitCode: errorCode });
  }

  // --- What the page does ---------------------------------------------------------------------------------------------

  #onOpen(url: string): void {
    const answer = this.#openHandler({ url });
    if (answer.action === 'allow') {
      this.#surroundings.openChildWindow(url, answer.overrideBrowserWindowOptions ?? {});
    }
  }

  /** The browser can't ask the host when a page wants something, so the host decides as soon as the page is there. */
  async #grantPermissions(url: string): Promise<void> {
    const { session } = await this.#surroundings.browser;
    const origin = url.startsWith('file:') ? 'file:///' : new URL(url).origin;
    const decide = (name: string, granted: boolean) => {
      const setting = granted ? 'granted' : 'denied';
      const set = session.send('Browser.setPermission', { permission: { name }, setting, origin });
      set.catch(() => {}); // An older browser may not know one of them, and then asks the user.
    };
    const details = { requestingUrl: url, isMainFrame: true };
    for (const [name, permission] of Object.entries(REQUESTED_PERMISSIONS)) {
      this.#requestPermission?.(this, permission, (granted) => decide(name, granted), details);
    }
    // The framework checks this one by the origin alone.
    const mayNotify = this.#checkPermission?.(null, 'notifications', origin, { isMainFrame: false });
    if (mayNotify !== undefined) decide('notifications', mayNotify);
  }

  #log(line: PageLogLine): void {
    const { level, message, lineNumber, sourceId } = line;
    this.emit('console-message', line, LOG_LEVELS.indexOf(level), message, lineNumber, sourceId);
  }

  #watchHeartbeat(session: Session): void {
    let answered = true;
    const timer = setInterval(() => {
      if (this.#destroyed) return clearInterval(timer);
      if (!this.#link?.isUp) return;
      if (!answered) this.emit('unresponsive');
      answered = false;
      const beat = session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
      void beat.then(() => {
        answered = true;
      });
    }, HEARTBEAT_MS);
    timer.unref();
  }
}
