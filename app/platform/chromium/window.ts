import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import type { HostWindow, HostWindowOptions } from '../host-platform.ts';
import { Contents, type ContentsSurroundings } from './contents.ts';
import type { Session } from './devtools.ts';
import { mayEnd } from './end-event.ts';

type WindowState = Protocol.Browser.WindowState;

const STATE_SETTLE_MS = 250;
const UNLOAD_LIMIT_MS = 5000;

/** A browser window without tabs and address bar. It opens with its first page and is visible from then on. */
export class ChromiumWindow extends EventEmitter implements HostWindow {
  readonly webContents: Contents;
  #state: WindowState = 'normal';
  #stateTimer: NodeJS.Timeout | undefined;
  /** Ends when the browser has carried out every change of the state that was asked for. */
  #stateChange: Promise<void> = Promise.resolve();

  constructor(surroundings: ContentsSurroundings, options: HostWindowOptions) {
    super();
    this.webContents = new Contents(surroundings, options);
    this.webContents.on('first-paint', () => this.emit('ready-to-show'));
    this.webContents.on('focus', () => this.emit('focus'));
    this.webContents.on('unresponsive', () => this.emit('unresponsive'));
    this.webContents.on('destroyed', () => this.emit('closed'));
    this.webContents.on('window-changed', () => this.#readStateSoon());
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.load(url);
  }
  loadFile(path: string): Promise<void> {
    return this.webContents.load(pathToFileURL(path).href);
  }

  show(): void {
    this.focus();
  }
  focus(): void {
    void this.#inPage((session) => session.send('Page.bringToFront'));
  }
  close(): void {
    if (!mayEnd(this, 'close')) return;
    if (this.webContents.opened) void this.#closePage();
    else this.webContents.destroy();
  }

  /** The page gets its unload events, but one that hangs would never be through with them. */
  async #closePage(): Promise<void> {
    const giveUp = setTimeout(() => void this.webContents.closeUnasked(), UNLOAD_LIMIT_MS);
    this.once('closed', () => clearTimeout(giveUp));
    await this.#inPage((session) => session.send('Page.close'));
  }

  minimize(): void {
    this.#setState('minimized');
  }
  maximize(): void {
    this.#setState('maximized');
  }
  restore(): void {
    this.#setState('normal');
  }
  unmaximize(): void {
    this.#setState('normal');
  }
  isMinimized(): boolean {
    return this.#state === 'minimized';
  }
  isMaximized(): boolean {
    return this.#state === 'maximized';
  }
  isDestroyed(): boolean {
    return this.webContents.isDestroyed();
  }
  setBackgroundMaterial(): void {
    throw new Error('This window has no backdrop materials');
  }

  #setState(state: WindowState): void {
    const former = this.#state;
    this.#state = state;
    const earlierChange = this.#stateChange;
    this.#stateChange = this.#inPage(async (session) => {
      await earlierChange;
      const { windowId } = await session.send('Browser.getWindowForTarget');
      const set = (windowState: WindowState) =>
        session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
      // The browser refuses to go from one special state to another.
      if (former !== 'normal' && state !== 'normal') await set('normal');
      await set(state);
    });
  }

  /** The user may have used the buttons or keys of the system, which take their time to carry it out. */
  #readStateSoon(): void {
    clearTimeout(this.#stateTimer);
    this.#stateTimer = setTimeout(() => {
      void this.#inPage(async (session) => {
        const change = this.#stateChange;
        await change;
        const { bounds } = await session.send('Browser.getWindowForTarget');
        // The answer is older than a change that was asked for meanwhile.
        if (change === this.#stateChange) this.#state = bounds.windowState ?? 'normal';
      });
    }, STATE_SETTLE_MS);
  }

  async #inPage(job: (session: Session) => Promise<unknown>): Promise<void> {
    const opened = await this.webContents.opened;
    // What a window that closes meanwhile answers interests nobody.
    if (opened && !this.isDestroyed()) await job(opened.session).catch(() => {});
  }
}
