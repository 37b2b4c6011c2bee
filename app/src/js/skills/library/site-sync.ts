/**
 * Keeps the loaded library and the site's copy in step. The site takes any newer document whole, so a device looks at its
 * copy before each write, and sends what it has found there together with its own changes.
 */

import { errorMessage } from '../../core/errors.ts';
import { readRecord, readText } from '../../core/outside-values.ts';
import { byteLength, formatBytes, LIMITS } from '../format/limits.ts';
import { normalizeDoc, type SkillsDocument } from '../format/skill-format.ts';
import type { Mirror } from './mirror.ts';
import { isSameOutline, outlineOf } from './outline.ts';

/** Copies that are remembered while a broken edge neither shows the site's copy nor answers writes. */
const MOST_SENT = 8;

/** Makes one write of a burst of changes. */
const WRITE_DELAY_MS = 800;

/** Older than every copy, so it replaces none that holds anything. */
const FIRST_TRY: SkillsDocument = { updated_at: new Date(0).toISOString(), skills: [], project_disabled: {} };

const TOO_LARGE = `Your skills are over ${formatBytes(LIMITS.totalMax)}; delete one to sync again.`;
const NOT_TAKEN = "Your account did not take this device's skills.";

export type SyncState = 'idle' | 'syncing' | 'synced' | 'offline' | 'error';

export interface SyncedLibrary {
  mirror(): Mirror;
  /** Stores what has changed in the mirror. */
  keep(changed: Partial<Mirror>): void;
  /** May switch accounts, and so reset this sync. */
  ensureAccount(): void;
  canSync(): boolean;
  /** Reads the account's copy, or with a body writes it. */
  request(body?: string): Promise<Response>;
  /** The site's answer to a write takes the library's place. */
  adoptEcho(site: SkillsDocument): void;
  /** Takes in a copy that has moved on without this device. */
  joinRemote(site: SkillsDocument): void;
  /** The site accepts the key: what was written under a refused one before it can be offered. */
  offerStranded(): void;
  onStateChange(): void;
}

type IsStale = () => boolean;

export class SiteSync {
  state: SyncState = 'idle';
  error = '';
  private revision = 0;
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

  noteChange(): void {
    this.revision += 1;
    this.scheduleWrite();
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
      const site = await this.look(isStale);
      if (isStale()) return false;
      hasLooked = true;
      const lacksSomething = this.takeIn(site);
      this.library.offerStranded();
      if (lacksSomething) await this.write(isStale, site !== null);
      else this.setState('synced');
    } catch (error) {
      if (!isStale()) this.setState('error', errorMessage(error));
    }
    return hasLooked;
  }

  /** Null when the site holds no copy. */
  private async look(isStale: IsStale): Promise<SkillsDocument | null> {
    const response = await this.library.request();
    const isKeyRefused = response.status === 401 || response.status === 403;
    if (!isStale() && isKeyRefused !== this.library.mirror().isKeyRefused)
      this.library.keep({ isKeyRefused });
    if (response.status === 404) return null;
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return normalizeDoc(await response.json());
  }

  /** Whether the site then lacks something. */
  private takeIn(site: SkillsDocument | null): boolean {
    const { doc, atSite, sent } = this.library.mirror();
    if (!site) return doc.skills.length > 0 || Object.keys(doc.project_disabled).length > 0;
    const found = outlineOf(site);
    const hasMovedOn = ![atSite, ...sent].some((copy) => copy && isSameOutline(copy, found));
    if (hasMovedOn) this.library.joinRemote(site);
    else this.library.keep({ atSite: found, sent: [] });
    return this.library.mirror().doc.updated_at !== site.updated_at;
  }

  private async write(isStale: IsStale, hasSeenCopy: boolean): Promise<void> {
    const { doc: own, atSite, sent } = this.library.mirror();
    // A broken edge denies a copy that is there. Under the date of the known one, this document replaces no newer one. Who
    // knows of none tries with an empty one: another device's first try can then cost nobody a skill.
    const known = atSite?.updated_at ? { ...own, updated_at: atSite.updated_at } : FIRST_TRY;
    const doc = hasSeenCopy ? own : known;
    const body = JSON.stringify(doc);
    if (byteLength(body) > LIMITS.totalMax) throw new Error(TOO_LARGE);
    // The site may take the document although its answer gets lost.
    this.library.keep({ sent: [...sent, outlineOf(doc)].slice(-MOST_SENT) });
    const { revision } = this;
    const response = await this.library.request(body);
    const answer = readRecord(await response.text());
    if (isStale()) return;
    const isTaken = response.ok && answer?.applied !== false;
    if (!isTaken) this.library.keep({ sent });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    // With no newer copy to see and join, the next write would end the same, and so on for ever.
    const canJoin = hasSeenCopy && readText(answer?.updated_at) > doc.updated_at;
    if (!isTaken && !canJoin) throw new Error(NOT_TAKEN);
    const echo = isTaken && Array.isArray(answer?.skills) ? normalizeDoc(answer) : doc;
    if (isTaken) this.library.keep({ atSite: outlineOf(echo), sent: [] });
    // No copy was there, so that date has done its work.
    if (isTaken && doc.updated_at < own.updated_at) return this.write(isStale, true);
    // The echo lacks what was changed meanwhile, and a copy that came first must be joined.
    if (!isTaken || revision !== this.revision) {
      this.scheduleWrite();
      return;
    }
    if (echo !== doc) this.library.adoptEcho(echo);
    this.setState('synced');
  }

  private scheduleWrite(): void {
    clearTimeout(this.writeTimer);
    this.writeTimer = setTimeout(() => void this.run(), WRITE_DELAY_MS);
  }

  private setState(state: SyncState, error = ''): void {
    this.state = state;
    this.error = error;
    this.library.onStateChange();
  }
}
