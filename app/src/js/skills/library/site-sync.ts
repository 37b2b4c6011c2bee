/**
 * Keeps the loaded library and the site's copy in step. The site takes any newer document whole, so a device looks at its
 * copy before each write, and sends what it has found there together with its own changes.
 */

import { errorMessage } from '../../core/errors.ts';
import { readRecord } from '../../core/outside-values.ts';
import { byteLength, formatBytes, LIMITS } from '../format/limits.ts';
import { isEmptyDoc, normalizeDoc, type SkillsDocument } from '../format/skill-format.ts';

/** Makes one write of a burst of changes. */
const WRITE_DELAY_MS = 800;

/** Older than every copy, so it replaces none that holds anything. */
const OLDEST = JSON.stringify({ ...normalizeDoc(null), updated_at: new Date(0).toISOString() });

const TOO_LARGE = `Your skills are over ${formatBytes(LIMITS.totalMax)}; delete one to sync again.`;
const NOT_TAKEN = "Your account did not take this device's skills.";

export type SyncState = 'idle' | 'syncing' | 'synced' | 'offline' | 'error';

export interface SyncedLibrary {
  doc(): SkillsDocument;
  /** May switch accounts, and so reset this sync. */
  ensureAccount(): void;
  canSync(): boolean;
  /** Reads the account's copy, or with a body writes it. */
  request(body?: string): Promise<Response>;
  /** Takes in the site's copy. True when the site then lacks something. */
  adoptRemote(site: SkillsDocument): boolean;
  noteTaken(sent: SkillsDocument): void;
  onStateChange(): void;
}

type IsStale = () => boolean;

export class SiteSync {
  state: SyncState = 'idle';
  error = '';
  private syncGeneration = 0;
  private writeTimer: ReturnType<typeof setTimeout> | undefined;
  /** Only one exchange runs at a time: the answer to an older look would seem to undo what was written since. */
  private running: Promise<boolean> | null = null;

  constructor(private readonly library: SyncedLibrary) {}

  /** For another account: no answer that is still out counts, and an unwritten change stays in the old mirror. */
  reset(): void {
    this.syncGeneration += 1;
    clearTimeout(this.writeTimer);
    this.running = null;
    this.state = 'idle';
    this.error = '';
  }

  scheduleWrite(): void {
    clearTimeout(this.writeTimer);
    this.writeTimer = setTimeout(() => void this.run(), WRITE_DELAY_MS);
  }

  /** True when the site answered the look, whatever became of a write after it. */
  run(): Promise<boolean> {
    this.library.ensureAccount();
    const generation = this.syncGeneration;
    const isStale = () => {
      this.library.ensureAccount();
      return generation !== this.syncGeneration;
    };
    const exchange = (this.running?.then(() => this.exchange(isStale)) ?? this.exchange(isStale)).finally(
      () => {
        if (this.running === exchange) this.running = null;
      },
    );
    this.running = exchange;
    return exchange;
  }

  private async exchange(isStale: IsStale): Promise<boolean> {
    if (isStale()) return false;
    if (!this.library.canSync()) {
      this.setState('offline');
      return false;
    }
    this.setState('syncing');
    let hasLooked = false;
    try {
      const site = await this.look();
      if (isStale()) return false;
      hasLooked = true;
      if (this.library.adoptRemote(site)) await this.write(isStale);
      else this.setState('synced');
    } catch (error) {
      if (!isStale()) this.setState('error', errorMessage(error));
    }
    return hasLooked;
  }

  private async look(): Promise<SkillsDocument> {
    const response = await this.library.request();
    if (response.ok) return normalizeDoc(await response.json());
    if (response.status !== 404) throw new Error(`HTTP ${response.status}`);
    const own = this.library.doc();
    if (isEmptyDoc(own)) return own;
    // A broken edge denies a copy that is there. Whoever tries to replace it by the oldest one is shown it.
    const answer = await this.send(OLDEST);
    return normalizeDoc(answer?.applied === false ? answer : null);
  }

  /** Null for an answer that says nothing. */
  private async send(body: string): Promise<Record<string, unknown> | null> {
    const response = await this.library.request(body);
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return readRecord(await response.text());
  }

  private async write(isStale: IsStale): Promise<void> {
    const doc = this.library.doc();
    const body = JSON.stringify(doc);
    if (byteLength(body) > LIMITS.totalMax) throw new Error(TOO_LARGE);
    const answer = await this.send(body);
    if (isStale()) return;
    const held = Array.isArray(answer?.skills) ? normalizeDoc(answer) : doc;
    if (answer?.applied !== false) this.library.noteTaken(doc);
    // With no newer copy to join, the next write would end the same, and so on for ever.
    else if (held.updated_at <= doc.updated_at) throw new Error(NOT_TAKEN);
    if (this.library.adoptRemote(held)) this.scheduleWrite();
    else this.setState('synced');
  }

  private setState(state: SyncState, error = ''): void {
    this.state = state;
    this.error = error;
    this.library.onStateChange();
  }
}
