/**
 * The whole application with its peers and a profile of its own, for tests, pictures and timings:
 *
 *   const run = await startRun({ switches: { turns: [{ prompt: 'gem', steps: [say('Gems too.')] }] } });
 *   await run.ask('a gem');
 *   await run.waitForText('Gems too.');
 *   await run.close();
 *
 * The tests of a file share one by `shareRun`.
 */
import { mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ClickOptions, Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeEach } from 'vitest';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import { asRecord, type Fields } from '../peers/shared/values.ts';
import { type PeerOptions, type RunningPeers, startPeers } from '../peers/start.ts';
import { type Application, startApplication } from './application.ts';
import { findProcesses } from './processes.ts';

/** Sooner a click is lost: the page shows its buttons before they have listeners. */
const READY = {
  connected: 'globalThis.app?.wsManager.state === "open"',
  page: 'Boolean(globalThis.app)',
} as const;

/** Else it might open in the middle of what a test does. The mark also stands where there was none. */
const LAST_CHAT_IS_BACK = 'app.activeChat || performance.getEntriesByName("chat-restored").length > 0';

export interface RunOptions extends Omit<PeerOptions, 'userData'> {
  switches?: HelperSwitches;
  /** False starts without an account key, at the first run's splash; so does `firstRun`. */
  signedIn?: boolean;
  /** What a start or reload waits for: the helper's socket unless given, or only the page. */
  until?: keyof typeof READY;
  env?: Record<string, string>;
  /** Fills the profile or gives the peers their faults before the first start. */
  prepare?(run: AppRun): unknown;
}

export class AppRun {
  /** Added to the environment of every later start. */
  readonly env: Record<string, string>;
  private started: Application | null = null;
  private shown: Page | null = null;

  constructor(
    readonly userData: string,
    readonly peers: RunningPeers,
    private readonly options: RunOptions,
  ) {
    this.env = {
      QUORVEX_HELPER_SWITCHES: this.switchFile,
      QUORVEX_DEV_ACCOUNT_KEY: options.signedIn === false || options.firstRun ? '' : peers.accountKey,
      // As on Windows and macOS. Empty is a machine without protected storage, or with a locked one.
      QUORVEX_KEYCHAIN: 'open',
      ...options.env,
    };
  }

  private get switchFile(): string {
    return join(this.userData, 'switches.json');
  }

  get application(): Application {
    if (!this.started) throw new Error('The application has not been started');
    return this.started;
  }

  /** The application's page, which is another one after each start. */
  get page(): Page {
    if (!this.shown) throw new Error('The application has no window');
    return this.shown;
  }

  /** Replaces all switches; a running helper follows at once, and never reads half a file. */
  async setSwitches(switches: HelperSwitches): Promise<void> {
    await writeFile(`${this.switchFile}.new`, JSON.stringify(switches));
    await rename(`${this.switchFile}.new`, this.switchFile);
  }

  /** Starts the host and waits for nothing. */
  launch(): Application {
    this.shown = null;
    this.started = startApplication({
      userData: this.userData,
      services: this.peers.services,
      env: this.env,
    });
    return this.started;
  }

  async start(): Promise<void> {
    this.shown = await this.launch().page();
    await this.waitUntilReady();
  }

  async reload(): Promise<void> {
    await this.page.reload();
    await this.waitUntilReady();
  }

  private async waitUntilReady(): Promise<void> {
    await this.page.waitForFunction(READY[this.options.until ?? 'connected']);
  }

  /** Closes the window as a user does, or ends a host whose page can't. Profile and peers stay. */
  async quit(): Promise<void> {
    if (!this.started) return;
    const { host, ended } = this.started;
    const terminate = () => host.kill('SIGTERM');
    // The timer lets the page answer before it goes.
    if (this.shown) this.shown.evaluate('void setTimeout(shellBridge.close)').catch(terminate);
    else terminate();
    this.shown = null;
    await ended;
  }

  /** Ends host, browser and helper at once, as a power cut does. */
  async kill(): Promise<void> {
    this.shown = null;
    for (const { pid } of findProcesses(this.userData)) {
      try {
        process.kill(pid, 'SIGKILL');
      } catch {
        // It has ended meanwhile.
      }
    }
    await this.started?.ended;
  }

  /** A page just loaded, and nothing wrong with its peers. Chats and settings stay. */
  async refresh(): Promise<void> {
    await this.setSwitches(this.options.switches ?? {});
    for (const faults of Object.values(this.peers.faults)) faults.length = 0;
    if (this.shown) {
      await this.page.setViewport(null);
      await this.reload();
    } else await this.start();
    if (this.options.until !== 'page') await this.page.waitForFunction(LAST_CHAT_IS_BACK);
  }

  async restart(): Promise<void> {
    await this.quit();
    await this.start();
  }

  /** Ends everything, whatever state it is in, and removes the profile. */
  async close(): Promise<void> {
    try {
      await this.kill();
    } finally {
      await this.peers.close();
      await rm(this.userData, { recursive: true, force: true, maxRetries: 5 });
    }
  }

  /** Asks the site in the name of the run's account; with a body it is a POST. */
  async askSite(path: string, body?: object): Promise<Fields> {
    const response = await fetch(this.peers.services.prod.site + path, {
      method: body ? 'POST' : 'GET',
      headers: { Authorization: `Bearer ${this.peers.accountKey}` },
      body: JSON.stringify(body),
    });
    return asRecord(await response.json());
  }

  /** The page's uncaught errors and unhandled rejections since the last start, as it has reported them to the host. */
  uncaughtErrors(): string[] {
    return this.application.log().match(/\[RENDERER\] \{"kind".*/g) ?? [];
  }

  async click(selector: string, options?: ClickOptions): Promise<void> {
    await this.waitUntilInReach(selector);
    await this.page.click(selector, options);
  }

  async hover(selector: string): Promise<void> {
    await this.waitUntilInReach(selector);
    await this.page.hover(selector);
  }

  /**
   * Until the element stands still and nothing covers it: the sidebar is back only a frame after the settings
   * close, and a chat scrolls to its end a frame after its turn. While a fold slides, what stands above it may keep its
   * place until the chat has no more to scroll, and only then move from under the pointer.
   */
  private async waitUntilInReach(selector: string): Promise<void> {
    await this.page.waitForFunction(
      async (wanted) => {
        const element = document.querySelector(wanted);
        if (!element) return false;
        element.scrollIntoView({ block: 'nearest' });
        const before = element.getBoundingClientRect();
        await new Promise(requestAnimationFrame);
        await new Promise(requestAnimationFrame);
        const { x, y, width, height } = element.getBoundingClientRect();
        const hasMoved = Math.abs(x - before.x) + Math.abs(y - before.y) >= 1;
        // A fold that closed in a chat behind the settings stays listed as finished.
        const isSliding = document
          .getAnimations()
          .some(
            (each) =>
              each instanceof CSSTransition &&
              each.playState !== 'finished' &&
              each.transitionProperty.startsWith('grid-template'),
          );
        if (hasMoved || isSliding) return false;
        return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
      },
      {},
      selector,
    );
  }

  newChat(): Promise<void> {
    return this.click('#btn-new-chat');
  }

  /** Enters a prompt in the open chat. */
  async send(prompt: string, key: 'Enter' | 'Alt+Enter' = 'Enter'): Promise<void> {
    const { keyboard } = this.page;
    await this.page.type('#input-message', prompt);
    if (key === 'Alt+Enter') await keyboard.down('Alt');
    await keyboard.press('Enter');
    if (key === 'Alt+Enter') await keyboard.up('Alt');
  }

  /** Enters a prompt in a new chat. */
  async ask(prompt: string): Promise<void> {
    await this.newChat();
    await this.send(prompt);
  }

  async waitForText(text: string, selector = '#messages'): Promise<void> {
    await this.page.waitForFunction(
      // biome-ignore lint/performance/useDomNodeTextContent: only what is shown counts
      (wanted, within) => document.querySelector<HTMLElement>(within)?.innerText.includes(wanted),
      {},
      text,
      selector,
    );
  }

  /** Until the open chat runs a turn, or runs none. The latter is also true just before a turn begins. */
  async waitForTurn(state: 'running' | 'over'): Promise<void> {
    const title = state === 'running' ? 'Stop generation (Esc)' : 'Send message';
    await this.page.waitForSelector(`#btn-send[title="${title}"]`);
  }
}

/** Profile and peers, with the application not yet started. */
export async function prepareRun(options: RunOptions = {}): Promise<AppRun> {
  const userData = await mkdtemp(join(tmpdir(), 'quorvex-run-'));
  const run = new AppRun(userData, await startPeers({ ...options, userData }), options);
  await run.setSwitches(options.switches ?? {});
  await closeOnFailure(run, async () => options.prepare?.(run));
  return run;
}

export async function startRun(options: RunOptions = {}): Promise<AppRun> {
  const run = await prepareRun(options);
  await closeOnFailure(run, () => run.start());
  return run;
}

async function closeOnFailure(run: AppRun, step: () => Promise<unknown>): Promise<void> {
  try {
    await step();
  } catch (error) {
    await run.close();
    throw error;
  }
}

/** What is shown of the application's log after a failure, in characters. */
const LOG_LENGTH = 20_000;

/**
 * One application for all tests of a file, since its start takes longer than most of them. Each test makes the chats that
 * it needs, and finds the rest as `refresh` leaves it; the one after a failure gets another application.
 */
export function shareRun(options: RunOptions, onStart: (run: AppRun) => unknown): void {
  let shared: AppRun | undefined;

  beforeEach(async () => {
    if (shared) return shared.refresh();
    shared = await startRun(options);
    await onStart(shared);
  });

  afterEach(async ({ task }) => {
    if (task.result?.state !== 'fail') return;
    const failed = shared;
    shared = undefined;
    console.log(failed?.application.log().slice(-LOG_LENGTH));
    await failed?.close();
  });

  afterAll(() => shared?.close());
}
