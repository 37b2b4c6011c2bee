/** The page in a window: its loads and failures, its requests to the host and the events that it gets. */
import { EventEmitter } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { HostFrame, HostSession, HostWebContents, HostWindowOptions } from '../host-platform.ts';
import type { Browser, OpenedWindow } from './browser.ts';
import type { Session } from './devtools.ts';
import type { ChromiumIpc } from './ipc.ts';
import { describeConsoleCall, describeException, describeLogEntry, type PageLogLine } from './log-lines.ts';
import type { HostMessage, PageMessage } from './page/messages.ts';
import { composePageScript, createShimNames } from './page-script.ts';
import { describeUserAgent } from './user-agent.ts';

type WindowOpenHandler = Parameters<HostWebContents['setWindowOpenHandler']>[0];
type PermissionHandler = Parameters<HostSession['setPermissionRequestHandler']>[0];

/** The numbers that the framework gives to failed loads. */
const ERROR_CODES: Readonly<Record<string, number>> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_ADDRESS_UNREACHABLE: -109,
};

/** What a page may need to ask the user for, in the words of framework and browser. */
const PERMISSIONS = {
  notifications: 'notifications',
  'clipboard-read': 'clipboard-read',
  'clipboard-sanitized-write': 'clipboard-write',
} as const;

const NO_HTTP_STATUS = -1;
const HEARTBEAT_MS = 10_000;

/** A load that the host started and that has not ended yet. */
interface Load {
  url: string;
  resolve(): void;
  reject(reason: Error): void;
}

interface Frame extends HostFrame {
  url: string;
}

export interface ContentsSurroundings {
  browser: Promise<Browser>;
  ipc: ChromiumIpc;
  /** What follows the browser's own name in the user agent. */
  userAgentSuffix(): string;
  onColorScheme(dark: boolean): void;
  openChildWindow(url: string, options: HostWindowOptions): void;
}

export class Contents extends EventEmitter implements HostWebContents {
  readonly mainFrame: Frame = { url: '' };
  readonly session: HostSession;
  readonly #surroundings: ContentsSurroundings;
  readonly #names = createShimNames();
  readonly #script: string;
  readonly #size: { width: number; height: number };

  #opening: Promise<OpenedWindow> | null = null;
  #link: Session | null = null;
  #mainFrameId = '';
  readonly #frames = new Map<string, Frame>();
  /** The script contexts of the documents that are still there. */
  readonly #contexts = new Map<number, Frame>();
  #mainContext: number | null = null;

  #load: Load | null = null;
  #loading = false;
  #showsErrorPage = false;
  #status = NO_HTTP_STATUS;
  #failure = 'ERR_FAILED';
  #painted = false;
  #destroyed = false;
  #openHandler: WindowOpenHandler = () => ({ action: 'allow' });
  #permissionHandler: PermissionHandler = null;
  /** Asked for before there was a window that could do it. */
  readonly #atOpening: (() => Promise<unknown>)[] = [];

  constructor(surroundings: ContentsSurroundings, options: HostWindowOptions) {
    super();
    this.#surroundings = surroundings;
    this.#script = composePageScript(this.#names, options.webPreferences?.preload);
    this.#size = { width: options.width ?? 800, height: options.height ?? 600 };
    this.session = {
      clearCache: () => this.#whenOpen((link) => link.send('Network.clearBrowserCache')),
      clearStorageData: () => this.#whenOpen(() => this.#clearCacheStorage()),
      setPermissionRequestHandler: (handler) => {
        this.#permissionHandler = handler;
      },
    };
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

  openDevTools(): void {
    void this.#whenOpen(async () => {
      const browser = await this.#surroundings.browser;
      await browser.session.send('Target.openDevTools', { targetId: this.#mainFrameId });
    });
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.#mainContext !== null) this.#tell(this.#mainContext, { kind: 'event', channel, args });
  }

  /** Asks in the window for a text; empty when the user gives none. */
  async prompt(question: string, suggestion: string): Promise<string> {
    const opened = await this.#opening;
    const expression = `prompt(${JSON.stringify(question)}, ${JSON.stringify(suggestion)}) ?? ''`;
    const answer = await opened?.session.send('Runtime.evaluate', { expression });
    return String(answer?.result.value ?? '').trim();
  }

  /** The window itself, once a first load has opened it. */
  get opened(): Promise<OpenedWindow> | null {
    return this.#opening;
  }

  /** Ends when the page has loaded; fails when it can't be, or when a newer load takes its place. */
  load(url: string): Promise<void> {
    this.#abandonLoad();
    const ended = new Promise<void>((resolve, reject) => {
      this.#load = { url, resolve, reject };
    });
    this.#loading = true;
    void this.#start(url).catch((error) => this.#rejectLoad(error));
    return ended;
  }

  // --- Opening and loading --------------------------------------------------------------------------------------------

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
    const opened = await browser.openWindow({ url, ...this.#size });
    this.#link = opened.session;
    this.#mainFrameId = opened.targetId;
    this.#frames.set(opened.targetId, this.mainFrame);
    this.#listen(opened.session);
    browser.session.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      if (targetId === this.#mainFrameId) this.#crash(status, errorCode);
    });
    browser.session.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === opened.session.id) this.destroy();
    });
    void browser.ended.then(() => this.destroy());

    const version = await browser.session.send('Browser.getVersion');
    await Promise.all([
      ...this.#setUp(opened.session, describeUserAgent(version, this.#surroundings.userAgentSuffix())),
      ...this.#atOpening.map((job) => job()),
      opened.session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    this.#watchHeartbeat(opened.session);
    return opened;
  }

  /** All sent at once; the page waits until the last of them has been carried out. */
  #setUp(link: Session, userAgent: Protocol.Emulation.SetUserAgentOverrideRequest): Promise<unknown>[] {
    return [
      link.send('Page.enable'),
      link.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      link.send('Runtime.enable'),
      link.send('Log.enable'),
      link.send('Runtime.addBinding', { name: this.#names.toHost }),
      link.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#script }),
      link.send('Emulation.setUserAgentOverride', userAgent),
      link.send('Fetch.enable', {
        patterns: [
          { resourceType: 'Document', requestStage: 'Request' },
          { resourceType: 'Document', requestStage: 'Response' },
        ],
      }),
    ];
  }

  async #whenOpen(job: (link: Session) => Promise<unknown>): Promise<void> {
    const run = async () => {
      if (this.#link) await job(this.#link);
    };
    if (this.#link) await run();
    else this.#atOpening.push(run);
  }

  async #clearCacheStorage(): Promise<void> {
    const { origin } = new URL(this.#load?.url ?? this.mainFrame.url);
    if (origin === 'null') return;
    await this.#link?.send('Storage.clearDataForOrigin', { origin, storageTypes: 'cache_storage' });
  }

  #abandonLoad(): void {
    const { url } = this.#load ?? { url: '' };
    this.#rejectLoad(loadError('ERR_ABORTED', url));
  }

  #rejectLoad(reason: Error): void {
    this.#loading = false;
    this.#load?.reject(reason);
    this.#load = null;
  }

  #fail(description: string, url: string): void {
    const reason = loadError(description, url);
    this.#rejectLoad(reason);
    this.emit('did-fail-load', {}, reason.errno, description, url, true);
  }

  #crash(status: string, exitCode: number): void {
    this.#mainContext = null;
    this.#contexts.clear();
    const reason = status === 'killed' || status === 'oom' ? status : 'crashed';
    this.#rejectLoad(new Error(`The page's process is gone: ${reason}`));
    this.emit('render-process-gone', {}, { reason, exitCode });
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#mainContext = null;
    this.#abandonLoad();
    this.emit('destroyed');
  }

  // --- What the browser reports -------------------------------------------------------------------------------------

  #listen(link: Session): void {
    link.on('Page.frameNavigated', ({ frame }) => this.#onNavigated(frame));
    link.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      this.#frameOf(frameId).url = url;
    });
    link.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === this.#mainFrameId) this.#loading = true;
    });
    link.on('Page.loadEventFired', () => this.#onLoaded());
    link.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (name !== 'firstPaint' || frameId !== this.#mainFrameId) return;
      if (this.#painted || this.#isStillBlank()) return;
      this.#painted = true;
      this.emit('first-paint');
    });
    link.on('Fetch.requestPaused', (request) => void this.#onDocumentRequest(link, request));

    link.on('Runtime.executionContextCreated', ({ context }) => {
      const { isDefault, frameId }: { isDefault?: boolean; frameId?: string } = Object(context.auxData);
      if (!isDefault || !frameId) return;
      this.#contexts.set(context.id, this.#frameOf(frameId));
      if (frameId === this.#mainFrameId) this.#mainContext = context.id;
    });
    link.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.#contexts.delete(executionContextId);
      if (executionContextId === this.#mainContext) this.#mainContext = null;
    });
    link.on('Runtime.executionContextsCleared', () => {
      this.#contexts.clear();
      this.#mainContext = null;
    });
    link.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === this.#names.toHost) this.#onMessage(JSON.parse(payload), executionContextId);
    });

    link.on('Runtime.consoleAPICalled', (call) => this.#log(describeConsoleCall(call)));
    link.on('Runtime.exceptionThrown', (thrown) => this.#log(describeException(thrown)));
    link.on('Log.entryAdded', ({ entry }) => this.#log(describeLogEntry(entry)));
  }

  #frameOf(id: string): Frame {
    const frame = this.#frames.get(id) ?? { url: '' };
    this.#frames.set(id, frame);
    return frame;
  }

  #onNavigated(frame: Protocol.Page.Frame): void {
    const { id, url, unreachableUrl } = frame;
    this.#frameOf(id).url = url;
    if (id !== this.#mainFrameId) return;
    this.#showsErrorPage = unreachableUrl !== undefined;
    if (unreachableUrl !== undefined) {
      this.#fail(this.#failure, unreachableUrl);
    } else if (!this.#isStillBlank()) {
      void this.#grantPermissions(url);
      this.emit('did-navigate', {}, url, this.#status);
    }
    this.#failure = 'ERR_FAILED';
    this.#status = NO_HTTP_STATUS;
  }

  /** The window has opened on a blank page, and the one that it is for comes next. */
  #isStillBlank(): boolean {
    return this.mainFrame.url === 'about:blank' && this.#load !== null && this.#load.url !== 'about:blank';
  }

  #onLoaded(): void {
    this.#loading = false;
    if (this.#showsErrorPage || this.#isStillBlank()) return;
    this.emit('did-finish-load');
    this.#load?.resolve();
    this.#load = null;
  }

  /** Sees every document before it is fetched and again when its answer arrives. */
  async #onDocumentRequest(link: Session, paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, frameId, responseStatusCode, responseErrorReason } = paused;
    const hasAnswer = responseStatusCode !== undefined || responseErrorReason !== undefined;
    const isMainFrame = frameId === this.#mainFrameId;
    if (isMainFrame && hasAnswer) {
      this.#status = /^https?:/.test(request.url) ? (responseStatusCode ?? NO_HTTP_STATUS) : NO_HTTP_STATUS;
      if (responseErrorReason) this.#failure = errorName(responseErrorReason);
    }
    const mayGoOn = !isMainFrame || hasAnswer || this.#load !== null || this.#mayNavigate(request.url);
    const answer = mayGoOn
      ? link.send('Fetch.continueRequest', { requestId })
      : link.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    await answer.catch(() => {}); // The window has closed, or a newer navigation took this one's place.
  }

  #mayNavigate(url: string): boolean {
    let prevented = false;
    const preventDefault = () => {
      prevented = true;
    };
    this.emit('will-navigate', { preventDefault }, url);
    return !prevented;
  }

  async #grantPermissions(url: string): Promise<void> {
    const browser = await this.#surroundings.browser;
    const isFile = url.startsWith('file:');
    if (!isFile && !url.startsWith('http')) return;
    const origin = isFile ? 'file:///' : new URL(url).origin;
    for (const [permission, name] of Object.entries(PERMISSIONS)) {
      const decide = (granted: boolean) => {
        const setting = granted ? 'granted' : 'denied';
        const asked = browser.session.send('Browser.setPermission', {
          permission: { name },
          setting,
          origin,
        });
        asked.catch(() => {}); // An older browser may not know one of them, and then asks the user.
      };
      this.#permissionHandler?.(this, permission, decide, { requestingUrl: url, isMainFrame: true });
    }
  }

  #log(line: PageLogLine): void {
    const { level, message, lineNumber, sourceId } = line;
    const levels = ['debug', 'info', 'warning', 'error'];
    this.emit('console-message', line, levels.indexOf(level), message, lineNumber, sourceId);
  }

  #watchHeartbeat(link: Session): void {
    let answered = true;
    const timer = setInterval(() => {
      if (this.#destroyed) return clearInterval(timer);
      if (this.#mainContext === null) return;
      if (!answered) this.emit('unresponsive');
      answered = false;
      const beat = link.send('Runtime.evaluate', { expression: '0' });
      void beat
        .catch(() => {})
        .then(() => {
          answered = true;
        });
    }, HEARTBEAT_MS);
    timer.unref();
  }

  // --- What the page says ---------------------------------------------------------------------------------------------

  #onMessage(message: PageMessage, contextId: number): void {
    switch (message.kind) {
      case 'invoke':
        return void this.#answer(contextId, message.id, () => {
          const senderFrame = this.#contexts.get(contextId) ?? null;
          return this.#surroundings.ipc.invoke(message.channel, { senderFrame, sender: this }, message.args);
        });
      case 'paths':
        return void this.#answer(contextId, message.id, () => this.#readFilePaths(contextId));
      case 'open':
        this.#onOpen(message.url);
        break;
      case 'color-scheme':
        this.#surroundings.onColorScheme(message.dark);
        break;
      case 'focus':
      case 'window-changed':
        this.emit(message.kind);
    }
  }

  async #answer(contextId: number, id: number, job: () => unknown): Promise<void> {
    try {
      this.#tell(contextId, { kind: 'answer', id, value: await job() });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      this.#tell(contextId, { kind: 'failure', id, message });
    }
  }

  #tell(executionContextId: number, message: HostMessage): void {
    const told = this.#link?.send('Runtime.callFunctionOn', {
      executionContextId,
      functionDeclaration: '(name, message) => globalThis[name](message)',
      arguments: [{ value: this.#names.fromHost }, { value: message }],
    });
    told?.catch(() => {}); // The document that wanted to know is gone.
  }

  #onOpen(url: string): void {
    const answer = this.#openHandler({ url });
    if (answer.action === 'allow') {
      this.#surroundings.openChildWindow(url, answer.overrideBrowserWindowOptions ?? {});
    }
  }

  /** The page has laid the files that it means under a name that only shim and host know. */
  async #readFilePaths(contextId: number): Promise<string[]> {
    if (!this.#link) return [];
    const { result } = await this.#link.send('Runtime.evaluate', {
      expression: `globalThis[${JSON.stringify(this.#names.files)}]`,
      contextId,
    });
    const { result: properties } = await this.#link.send('Runtime.getProperties', {
      objectId: result.objectId ?? '',
      ownProperties: true,
    });
    const files = properties.filter(({ name }) => /^\d+$/.test(name));
    const link = this.#link;
    return Promise.all(
      files.map(async ({ value }) => {
        const { path } = await link.send('DOM.getFileInfo', { objectId: value?.objectId ?? '' });
        return path;
      }),
    );
  }
}

function errorName(reason: Protocol.Network.ErrorReason): string {
  return `ERR${reason.replace(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase()}`;
}

function loadError(description: string, url: string): Error & { errno: number; code: string } {
  const errno = ERROR_CODES[description] ?? -2;
  const error = new Error(`${description} (${errno}) loading '${url}'`);
  return Object.assign(error, { errno, code: description });
}
