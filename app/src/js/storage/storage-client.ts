/**
 * Every read, commit and deletion of the durable store. The helper keeps revisions and backups, so it is asked first. The
 * host's plain files stand in only for a helper that is surely out of play: a commit whose answer was lost may have
 * arrived, and writing past it would replace what it stored.
 */
import { isRecord } from '../core/is-record.ts';
import type { OfferedBridge } from '../core/platform.ts';
import type { HelperStorageAdapter, StorageRequest, StorageResult } from '../helper-storage-adapter.ts';
import { type JsonBytes, toBlob } from './json-writer.ts';
import type { StorageTarget, StorePaths } from './store-paths.ts';

const ATTEMPTS_PER_REQUEST = 3;
const RETRY_BASE_DELAY_MS = 150;
/** So many failed requests in a row switch the helper off. */
const FAILURE_TRIP_THRESHOLD = 3;
const REPROBE_BASE_DELAY_MS = 15_000;
const REPROBE_MAX_DELAY_MS = 300_000;

/** The host's plain files, each operation as far as the host has it. */
export type HostFiles = Pick<Partial<OfferedBridge>, 'readFile' | 'writeFile' | 'deleteFile'>;

type Route = 'load' | 'commit' | 'recover' | 'delete' | 'sweep';

export type StorageRead =
  /** `recovered`: the document was damaged, and this is its newest backup. */
  | { state: 'found'; content: Record<string, unknown>; recovered: boolean }
  | { state: 'missing'; deleted: boolean }
  /**
   * `setAside`: the helper has moved the damaged document away. `text`: a damaged one that still lies in its place,
   * as the host read it.
   */
  | { state: 'unreadable'; error: string; setAside: boolean; text?: string };

export type StorageWrite = { success: true } | { success: false; error: string; code: string };

const UNAVAILABLE: StorageWrite = { success: false, error: 'Storage unavailable', code: '' };

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const asText = (value: unknown): string => (typeof value === 'string' ? value : '');

function isRetriableStorageFailure({ success, code, httpStatus }: StorageResult): boolean {
  if (success || httpStatus === 404) return false;
  return code === 'STORAGE_REQUEST_FAILED' || code === 'STORAGE_UNAVAILABLE';
}

function failureOf(answer: StorageResult, fallback: string): StorageWrite {
  return { success: false, error: asText(answer.error) || fallback, code: asText(answer.code) };
}

const revisionKeyOf = (target: StorageTarget): string =>
  target.kind === 'chat' ? `chat:${target.project_id}:${target.chat_id}` : `${target.kind}::`;

/** The revision belongs into the document itself: by it the helper knows what a commit builds on. */
function withRevision([first = new Uint8Array(), ...rest]: JsonBytes, revision: number) {
  const isEmpty = first.length === '{}'.length;
  return [`{"storageRevision":${revision}${isEmpty ? '' : ','}`, first.subarray(1), ...rest];
}

export class StorageClient {
  private helperAvailable = true;
  private failureStreak = 0;
  private reprobeDelayMs = REPROBE_BASE_DELAY_MS;
  private reprobeTimer: ReturnType<typeof setTimeout> | null = null;
  /** Routes that this build of the helper lacks. */
  private readonly missingRoutes = new Set<Route>();
  private readonly revisions = new Map<string, number>();
  private sweepRequested = false;

  constructor(
    private readonly helper: HelperStorageAdapter,
    private readonly files: HostFiles,
    private readonly paths: StorePaths,
  ) {}

  async read(target: StorageTarget): Promise<StorageRead> {
    const answer = await this.ask('load', target);
    if (!answer) return this.readThroughHost(target);
    const { success, content, status, deleted, recovered, quarantine, error } = answer;
    if (success && isRecord(content)) {
      return { state: 'found', content, recovered: recovered === true || status === 'corrupt' };
    }
    if (status === 'missing') return { state: 'missing', deleted: deleted === true };
    return {
      state: 'unreadable',
      error: asText(error) || 'Storage read failed',
      setAside: Boolean(quarantine),
    };
  }

  /** A document that is blocked because its file was damaged is recovered once, then written. */
  async commit(target: StorageTarget, json: JsonBytes): Promise<StorageWrite> {
    const result = await this.write(target, json);
    if (result.success || result.code !== 'STORAGE_RECOVERY_REQUIRED') return result;

    const path = this.paths.of(target);
    console.warn('[STORAGE][RECOVERY] Storage is latched; attempting recovery:', path);
    const recovery = await this.ask('recover', target);
    if (!recovery?.success) {
      const refused = recovery?.code === 'STORAGE_DELETED';
      if (refused) console.warn('[STORAGE][RECOVERY] Refusing to recover a deleted target:', path);
      else console.warn('[STORAGE][RECOVERY] Recovery failed:', path, recovery?.error ?? recovery?.code);
      return result;
    }
    if (!Number.isFinite(recovery.revision)) this.revisions.delete(revisionKeyOf(target));
    console.log('[STORAGE][RECOVERY] Recovered storage; retrying commit:', path);
    return this.write(target, json);
  }

  /** The helper also removes the backups and remembers the deletion; the host only removes the file. */
  async delete(target: StorageTarget): Promise<StorageWrite> {
    const answer = await this.ask('delete', target);
    if (answer && !answer.success) return failureOf(answer, 'Storage delete failed');
    if (!answer) {
      const path = this.paths.of(target);
      const result = path && (await this.files.deleteFile?.(path));
      if (!result) return UNAVAILABLE;
      if (!result.success) return { success: false, error: result.error, code: '' };
    }
    this.revisions.delete(revisionKeyOf(target));
    return { success: true };
  }

  /** Asks the helper, once in the page's life, to clear the backups that no chat owns any more. */
  async requestSweep(): Promise<void> {
    if (this.sweepRequested || !this.helperAvailable) return;
    this.sweepRequested = true;
    const answer = await this.ask('sweep', { kind: 'sweep' });
    if (answer?.skipped) console.log('[STORAGE] Backup sweep skipped:', answer.skipped);
    if (answer?.swept) {
      console.log(`[STORAGE] Backup sweep tombstoned ${answer.swept} orphaned chat backup directories`);
    }
  }

  /** Null when the helper gives no answer at all, and the host's files are the way. */
  async ask(
    route: Route,
    target: StorageTarget | { kind: 'sweep' },
    request: StorageRequest = target,
  ): Promise<StorageResult | null> {
    if (!this.helperAvailable || this.missingRoutes.has(route)) return null;
    const answer = await this.callWithRetry(this.helper[route], request);
    if (answer.httpStatus === 404) {
      this.missingRoutes.add(route);
      console.warn(
        `[STORAGE] Helper endpoint /${route} is not available in this build; using the legacy path for it`,
      );
      return null;
    }
    if (isRetriableStorageFailure(answer)) {
      this.noteFailure(answer);
      return answer.code === 'STORAGE_UNAVAILABLE' ? answer : null;
    }
    this.noteSuccess();
    if (target.kind !== 'sweep') this.rememberRevision(target, answer);
    return answer;
  }

  private rememberRevision(target: StorageTarget, { status, revision, code }: StorageResult): void {
    const key = revisionKeyOf(target);
    if (status === 'missing') this.revisions.set(key, 0);
    else if (typeof revision === 'number' && Number.isFinite(revision)) this.revisions.set(key, revision);
    // Known to be wrong, and nothing better is known: the next commit asks first.
    else if (code === 'STORAGE_STALE_REVISION') this.revisions.delete(key);
  }

  private async write(target: StorageTarget, json: JsonBytes): Promise<StorageWrite> {
    const answer = await this.commitThroughHelper(target, json);
    if (answer) return answer.success ? { success: true } : failureOf(answer, 'Storage write failed');

    // With the next revision a late commit of an earlier version, still on its way to the helper, is refused.
    const key = revisionKeyOf(target);
    const known = this.revisions.get(key);
    const text = await new Blob(known === undefined ? [...json] : withRevision(json, known + 1)).text();
    const path = this.paths.of(target);
    const result = path && (await this.files.writeFile?.(path, text));
    if (!result) return UNAVAILABLE;
    if (!result.success) return { success: false, error: result.error, code: '' };
    if (known !== undefined) this.revisions.set(key, known + 1);
    return { success: true };
  }

  /** Null as for `ask`. */
  async commitThroughHelper(target: StorageTarget, json: JsonBytes): Promise<StorageResult | null> {
    const key = revisionKeyOf(target);
    if (!this.revisions.has(key)) {
      const current = await this.ask('load', target);
      // A damaged document has no revision either; the commit is refused, which starts its recovery.
      const known = current?.success || current?.status === 'missing' || current?.status === 'corrupt';
      if (!known) return current;
    }
    const revision = this.revisions.get(key) ?? 0;
    const request = JSON.stringify({ ...target, expected_revision: revision }).slice(0, -1);
    const body = [request, ',"content":', ...withRevision(json, revision + 1), '}'];
    return this.ask('commit', target, await toBlob(body));
  }

  private async readThroughHost(target: StorageTarget): Promise<StorageRead> {
    const path = this.paths.of(target);
    const file = path && (await this.files.readFile?.(path));
    if (!file) return { state: 'unreadable', error: 'Storage unavailable', setAside: false };
    if (!file.success) {
      if (file.notFound) return { state: 'missing', deleted: false };
      return { state: 'unreadable', error: file.error, setAside: false };
    }
    try {
      const content: unknown = JSON.parse(file.content);
      if (isRecord(content)) return { state: 'found', content, recovered: false };
    } catch {
      // Told by the answer below, like any other text that is no record.
    }
    return { state: 'unreadable', error: 'The file is damaged', setAside: false, text: file.content };
  }

  // ---- how the helper is given up and taken back

  private async callWithRetry(
    call: (request: StorageRequest) => Promise<StorageResult>,
    request: StorageRequest,
  ): Promise<StorageResult> {
    for (let attempt = 1; ; attempt += 1) {
      const answer = await call(request);
      if (attempt === ATTEMPTS_PER_REQUEST || !isRetriableStorageFailure(answer)) return answer;
      await pause(RETRY_BASE_DELAY_MS * attempt);
    }
  }

  private noteSuccess(): void {
    this.failureStreak = 0;
    this.reprobeDelayMs = REPROBE_BASE_DELAY_MS;
  }

  private noteFailure({ error, code }: StorageResult): void {
    this.failureStreak += 1;
    if (this.failureStreak < FAILURE_TRIP_THRESHOLD) {
      console.warn(
        `[STORAGE] Helper durability request failed (${this.failureStreak}/${FAILURE_TRIP_THRESHOLD}):`,
        error ?? code ?? 'unknown',
      );
      return;
    }
    if (this.helperAvailable) {
      console.warn(
        '[STORAGE] Helper durability endpoint unavailable; using legacy shell bridge until re-probe succeeds',
      );
    }
    this.helperAvailable = false;
    this.scheduleReprobe();
  }

  private scheduleReprobe(): void {
    this.reprobeTimer ??= setTimeout(() => {
      this.reprobeTimer = null;
      void this.probe();
    }, this.reprobeDelayMs);
  }

  /** Reads what changes nothing; any answer of the helper's own brings it back. */
  private async probe(): Promise<void> {
    const answer = await this.callWithRetry(this.helper.load, { kind: 'settings' });
    if (isRetriableStorageFailure(answer)) {
      this.reprobeDelayMs = Math.min(this.reprobeDelayMs * 2, REPROBE_MAX_DELAY_MS);
      this.scheduleReprobe();
      return;
    }
    this.helperAvailable = true;
    this.noteSuccess();
    console.log('[STORAGE] Helper durability endpoint recovered; leaving the legacy shell bridge');
  }
}
