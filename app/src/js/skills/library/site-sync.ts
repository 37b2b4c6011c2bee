/** Keeps the loaded library and the site's copy in step: the newer document wins whole. */

import { errorMessage } from '../../core/errors.ts';
import { readRecord, readText } from '../../core/outside-values.ts';
import { byteLength, formatBytes, LIMITS } from '../format/limits.ts';
import { normalizeDoc, type SkillsDocument } from '../format/skill-format.ts';
import { type Mirror, textIdsOf } from './mirror.ts';

/** Makes one write of a burst of changes. */
const WRITE_DELAY_MS = 800;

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
  adoptRemote(site: SkillsDocument): void;
  /** Takes the site's copy and adds this device's skills; true when that gave the site something new. */
  joinRemote(site: SkillsDocument): boolean;
  onStateChange(): void;
}

export class SiteSync {
  state: SyncState = 'idle';
  error = '';
  /** A change of this device has not been taken by the site. */
  private dirty = false;
  private revision = 0;
  private syncGeneration = 0;
  private writeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly library: SyncedLibrary) {}

  /** For another account: no answer that is still out counts, and an unwritten change stays in the old mirror. */
  reset(): void {
    this.syncGeneration += 1;
    this.revision += 1;
    clearTimeout(this.writeTimer);
    this.dirty = false;
    this.state = 'idle';
    this.error = '';
  }

  noteChange(): void {
    this.dirty = true;
    this.revision += 1;
    this.scheduleWrite();
  }

  /** True when the site answered the read, whatever became of a write after it. */
  pull(): Promise<boolean> {
    return this.attempt(async (isStale) => {
      this.setState('syncing');
      const response = await this.library.request();
      if (!response.ok && response.status !== 404) throw new Error(`HTTP ${response.status}`);
      const site = response.ok ? normalizeDoc(await response.json()) : null;
      if (isStale()) return false;
      if (this.takeIn(site)) await this.write();
      else this.setState('synced');
      return true;
    });
  }

  push(): Promise<boolean> {
    this.library.ensureAccount();
    // Written unseen, one new skill would be newer than the account's whole library, and replace it.
    return this.library.mirror().hasMetSite ? this.write() : this.pull();
  }

  /** Whether the site then lacks something. */
  private takeIn(site: SkillsDocument | null): boolean {
    const { doc, hasMetSite, basedOn } = this.library.mirror();
    if (!site) return doc.skills.length > 0 || Object.keys(doc.project_disabled).length > 0;
    if (!hasMetSite && !basedOn.includes(site.updated_at)) {
      this.dirty = this.library.joinRemote(site);
      return this.dirty;
    }
    if (site.updated_at <= doc.updated_at) {
      this.library.keep({ textsAtSite: textIdsOf(site) });
      return this.dirty || !hasMetSite || doc.updated_at > site.updated_at;
    }
    this.dirty = false;
    this.library.adoptRemote(site);
    return false;
  }

  private write(): Promise<boolean> {
    return this.attempt(async (isStale) => {
      const { doc, hasMetSite, basedOn } = this.library.mirror();
      const body = JSON.stringify(doc);
      if (byteLength(body) > LIMITS.totalMax) throw new Error(TOO_LARGE);
      // The site may take the document although its answer gets lost.
      if (!hasMetSite) this.library.keep({ basedOn: [...new Set([...basedOn, doc.updated_at])] });
      const { revision } = this;
      this.setState('syncing');
      const response = await this.library.request(body);
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      const answer = readRecord(await response.text());
      if (isStale()) return false;
      if (answer?.applied !== false)
        this.library.keep({ hasMetSite: true, basedOn: [], textsAtSite: textIdsOf(doc) });
      // With no newer copy to join, the next write would end the same, and so on for ever.
      else if (!hasMetSite && readText(answer.updated_at) <= doc.updated_at) throw new Error(NOT_TAKEN);
      // The echo lacks what was changed meanwhile; and a library that another device made first must be joined.
      if (revision !== this.revision || !this.library.mirror().hasMetSite) {
        this.scheduleWrite();
        return true;
      }
      this.dirty = false;
      if (Array.isArray(answer?.skills)) this.library.adoptRemote(normalizeDoc(answer));
      this.setState('synced');
      return true;
    });
  }

  private async attempt(exchange: (isStale: () => boolean) => Promise<boolean>): Promise<boolean> {
    this.library.ensureAccount();
    if (!this.library.canSync()) {
      this.setState('offline');
      return false;
    }
    const generation = this.syncGeneration;
    const isStale = () => {
      this.library.ensureAccount();
      return generation !== this.syncGeneration;
    };
    try {
      return await exchange(isStale);
    } catch (error) {
      if (!isStale()) this.setState('error', errorMessage(error));
      return false;
    }
  }

  private scheduleWrite(): void {
    clearTimeout(this.writeTimer);
    this.writeTimer = setTimeout(() => void this.push(), WRITE_DELAY_MS);
  }

  private setState(state: SyncState, error = ''): void {
    this.state = state;
    this.error = error;
    this.library.onStateChange();
  }
}
