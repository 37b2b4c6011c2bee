/** Turns save requests into one flush at a time, soon enough and not too often, and tries again after a failure. */

const localSaveDelayMs = 150;
/** What a crash can cost at most. */
const LONGEST_SAVE_DELAY_MS = 2000;
const CHARS_PER_DELAY_MS = 5000;
/**
 * While changes keep coming, saves take at most a tenth of the time: each writes whole chats, and what runs beside us on
 * the user's machine needs the rest.
 */
const PAUSE_PER_SAVE = 9;

/** A chat is written whole, so a large one that is being streamed into is written less often. */
export function saveDelayFor(lastFlushLargestChatChars: number): number {
  const cost = Math.round(lastFlushLargestChatChars / CHARS_PER_DELAY_MS);
  return Math.min(LONGEST_SAVE_DELAY_MS, Math.max(localSaveDelayMs, cost));
}

function retryDelayAfter(failures: number): number {
  return Math.min(30_000, 10_000 * failures);
}

type Timer = ReturnType<typeof setTimeout>;

export interface SaveQueueOptions {
  /** Length of the largest chat written last. */
  lastFlushLargestChatChars: () => number;
  /** False holds the saves back. */
  isReady: () => boolean;
  /** Whether the save succeeded; null for one that isn't to be tried again. */
  flush: () => Promise<boolean | null>;
  /** A flush has begun or ended. */
  renderLocalSaveStatus: () => void;
}

export class SaveQueue {
  /** Failures in a row. */
  failureCount = 0;
  private running: Promise<unknown> | null = null;
  private saveToStorageQueued = false;
  /** Until then no change is urgent enough for another save. */
  private restsUntil = 0;
  private localSaveTimer: Timer | null = null;
  private localSaveRetryTimer: Timer | null = null;
  /** Told of the next save that begins after they have asked. */
  private waiting: (() => void)[] = [];

  constructor(private readonly options: SaveQueueOptions) {}

  get isSaving(): boolean {
    return this.running !== null;
  }

  /** Something waits to be saved, or is being saved. */
  get isPending(): boolean {
    return this.isSaving || this.localSaveTimer !== null || this.failureCount > 0;
  }

  /** Never moves the deadline of a save that is already due, or a steady stream of changes would put it off for ever. */
  request(): void {
    if (this.running) {
      this.saveToStorageQueued = true;
      return;
    }
    const delay = saveDelayFor(this.options.lastFlushLargestChatChars());
    this.localSaveTimer ??= setTimeout(
      () => {
        this.localSaveTimer = null;
        void this.saveToStorage('Debounced save');
      },
      Math.max(delay, this.restsUntil - performance.now()),
    );
  }

  /** True when everything is saved, and also when a running save will be followed by another. */
  async saveToStorage(kind = 'Save'): Promise<boolean> {
    if (this.running) {
      this.saveToStorageQueued = true;
      return true;
    }
    if (!this.options.isReady()) {
      this.request();
      return true;
    }
    const startedAt = performance.now();
    const flush = this.options.flush().catch((error: unknown) => {
      console.error(`[STORAGE] ${kind} failed:`, error);
      return false;
    });
    this.running = flush;
    const { waiting } = this;
    this.waiting = [];
    this.options.renderLocalSaveStatus();
    const saved = await flush;
    this.running = null;
    const endedAt = performance.now();
    this.restsUntil = endedAt + Math.min(LONGEST_SAVE_DELAY_MS, PAUSE_PER_SAVE * (endedAt - startedAt));
    this.note(saved);
    if (saved === false) this.waiting.unshift(...waiting);
    else for (const resolve of waiting) resolve();
    this.options.renderLocalSaveStatus();
    if (this.saveToStorageQueued) {
      this.saveToStorageQueued = false;
      this.request();
    }
    return saved === true;
  }

  /** Saves now, in place of the pending retry. */
  saveNow(): Promise<boolean> {
    this.cancelRetry();
    return this.saveToStorage();
  }

  /** For what has been changed so far: a save that runs already may have missed it. */
  async saveAll(): Promise<void> {
    await this.idle();
    await this.saveNow();
    // Of several who waited for the same save, the first has begun the next one for all.
    await this.idle();
  }

  /** Asks for no haste, and resolves once a save that began later has succeeded. */
  whenSaved(): Promise<void> {
    this.request();
    return new Promise((resolve) => this.waiting.push(resolve));
  }

  /** Resolves once no save is running. */
  async idle(): Promise<void> {
    while (this.running) await this.running;
  }

  private note(saved: boolean | null): void {
    if (saved) {
      this.failureCount = 0;
      this.cancelRetry();
    }
    if (saved !== false) return;
    this.failureCount += 1;
    this.localSaveRetryTimer ??= setTimeout(() => {
      this.localSaveRetryTimer = null;
      void this.saveToStorage('Save retry');
    }, retryDelayAfter(this.failureCount));
  }

  private cancelRetry(): void {
    if (this.localSaveRetryTimer) clearTimeout(this.localSaveRetryTimer);
    this.localSaveRetryTimer = null;
  }
}
