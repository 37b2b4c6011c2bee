/**
 * Every read, commit and deletion of the durable store. The helper keeps revisions and backups, so it is asked first. The
 * host's plain files stand in only for a helper that is surely out of play: a commit whose answer was lost may have
 * arrived, and writing past it would replace what it stored.
 */
import { delay } from '../../core/delay.ts';
import { isRecord, readRecord, readText } from '../../core/outside-values.ts';
import type { OfferedBridge } from '../../core/platform.ts';
import type {
  HelperStorageAdapter,
  StorageRequest,
  StorageResult,
} from '../../link/helper-storage-adapter.ts';
import type { JsonParts } from './json-writer.ts';
import type { StorageTarget, StorePaths } from './store-paths.ts';

const STORAGE_ATTEMPTS_PER_REQUEST = 3;
const STORAGE_RETRY_BASE_DELAY_MS = 150;
/** After this many failed requests in a row the helper is given up for a while. */
const STORAGE_FAILURE_TRIP_THRESHOLD = 3;
const STORAGE_REPROBE_BASE_DELAY_MS = 15_000;
const STORAGE_REPROBE_MAX_DELAY_MS = 300_000;

/** The host's plain files, each operation as far as the host has it. */
export type HostFiles = Pick<Partial<OfferedBridge>, 'readFile' | 'writeFile' | 'deleteFile' | 'isDirectory'>;

type Route = 'load' | 'commit' | 'recover' | 'delete' | 'sweep';

export type StorageRead =
  /** `recovered`: the document was damaged, and this is its newest backup. */
  | { state: 'found'; content: Record<string, unknown>; recovered: boolean }
  | { state: 'missing'; deleted: boolean }
  /** The document may be whole, so nothing may take its place. */
  | { state: 'unreadable'; error: string }
  /** The helper has moved it away; one that the host read still lies in its place, with this text. */
  | { state: 'damaged'; error: string; text?: string };

export type StorageWrite = { success: true } | { success: false; error: string; code: string };

/** The answer when neither the helper nor the host takes the document. */
export const UNAVAILABLE: StorageWrite = { success: false, error: 'Storage unavailable', code: '' };

const unreadable = (error: string) => ({ state: 'unreadable', error }) as const;

function isRetriableStorageFailure({ success, code, httpStatus }: StorageResult): boolean {
  if (success || httpStatus === 404) return false;
  return code === 'STORAGE_REQUEST_FAILED' || code === 'STORAGE_UNAVAILABLE';
}

function failureOf(answer: StorageResult, fallback: string): StorageWrite {
  return { success: false, error: readText(answer.error) || fallback, code: readText(answer.code) };
}

const revisionKeyOf = (target: StorageTarget): string =>
  target.kind === 'chat' ? `chat:${target.project_id}:${target.chat_id}` : `${target.kind}::`;

/** The revision belongs into the document itself: by it the helper knows what a commit builds on. */
function withRevision([brace, ...rest]: JsonParts, revision: number): BlobPart[] {
  return [`${brace}"storageRevision":${revision}${rest[0] === '}' ? '' : ','}`, ...rest];
}

export class StorageClient {
  private helperStorageAvailable = true;
  private helperStorageFailureStreak = 0;
  private helperStorageReprobeDelayMs = STORAGE_REPROBE_BASE_DELAY_MS;
  /** Set until its probe has an answer, so that there is never more than one. */
  private helperStorageReprobeTimer: ReturnType<typeof setTimeout> | null = null;
  /** Routes that this build of the helper lacks. */
  private readonly helperStorageMissingMethods = new Set<Route>();
  private readonly storageRevisions = new Map<string, number>();
  private storageSweepRequested = false;

  constructor(
    private readonly helperStorage: HelperStorageAdapter,
    private readonly files: HostFiles,
    private readonly paths: StorePaths,
  ) {}

  async readStorageFile(target: StorageTarget): Promise<StorageRead> {
    const answer = await this.askHelperFor(target);
    if (!answer) return this.readThroughHost(target).catch((error) => unreadable(String(error)));
    const { success, content, status, deleted, recovered, quarantine, error } = answer;
    if (success && isRecord(content)) {
      return { state: 'found', content, recovered: recovered === true || status === 'corrupt' };
    }
    if (status === 'missing') return { state: 'missing', deleted: deleted === true };
    return { state: quarantine ? 'damaged' : 'unreadable', error: readText(error) || 'Storage read failed' };
  }

  private async askHelperFor(target: StorageTarget): Promise<StorageResult | null> {
    // The document may have been left to the host, which a slow disk keeps waiting: the helper would give the old one. What
    // the host is asked about a file it answers in order, so any question does.
    const path = this.paths.of(target);
    if (path) await this.files.isDirectory?.(path);
    return this.tryHelperStorage('load', target);
  }

  /** A document that is blocked because its file was damaged is recovered once, then written. */
  async commitWithRecovery(target: StorageTarget, json: JsonParts): Promise<StorageWrite> {
    const result = await this.writeStorageFile(target, json);
    if (result.success || result.code !== 'STORAGE_RECOVERY_REQUIRED') return result;

    const path = this.paths.of(target);
    console.warn('[STORAGE][RECOVERY] Storage is latched; attempting recovery:', path);
    const recovery = await this.tryHelperStorage('recover', target);
    if (!recovery?.success) {
      const refused = recovery?.code === 'STORAGE_DELETED';
      if (refused) console.warn('[STORAGE][RECOVERY] Refusing to recover a deleted target:', path);
      else console.warn('[STORAGE][RECOVERY] Recovery failed:', path, recovery?.error ?? recovery?.code);
      return result;
    }
    if (!Number.isFinite(recovery.revision)) this.storageRevisions.delete(revisionKeyOf(target));
    console.log('[STORAGE][RECOVERY] Recovered storage; retrying commit:', path);
    return this.writeStorageFile(target, json);
  }

  /** The helper also removes the backups and remembers the deletion; the host only removes the file. */
  async deleteStorageFile(target: StorageTarget): Promise<StorageWrite> {
    const answer = await this.tryHelperStorage('delete', target);
    if (answer && !answer.success) return failureOf(answer, 'Storage delete failed');
    if (!answer) {
      const path = this.paths.of(target);
      const result = path && (await this.files.deleteFile?.(path));
      if (!result) return UNAVAILABLE;
      if (!result.success) return { success: false, error: result.error, code: '' };
    }
    this.storageRevisions.delete(revisionKeyOf(target));
    return { success: true };
  }

  /**
   * Leaves a document, or with null its deletion, to the host. It gets the next revision while the page stays with the one
   * that it knows, so an older commit that comes after it is refused.
   */
  handOver(target: StorageTarget, content: object | null): void {
    const path = this.paths.of(target);
    if (!path) return;
    const storageRevision = (this.storageRevisions.get(revisionKeyOf(target)) ?? 0) + 1;
    // The host logs what fails.
    if (content) void this.files.writeFile?.(path, JSON.stringify({ storageRevision, ...content }));
    else void this.files.deleteFile?.(path);
  }

  /** Asks the helper, once in the page's life, to clear the backups that no chat owns any more. */
  async requestStorageSweep(): Promise<void> {
    if (this.storageSweepRequested || !this.helperStorageAvailable) return;
    this.storageSweepRequested = true;
    const answer = await this.tryHelperStorage('sweep', { kind: 'sweep' });
    if (answer?.skipped) console.log('[STORAGE] Backup sweep skipped:', answer.skipped);
    else if (answer && !answer.success) console.warn('[STORAGE] Backup sweep failed:', answer.error);
    if (answer?.swept) {
      console.log(`[STORAGE] Backup sweep tombstoned ${answer.swept} orphaned chat backup directories`);
    }
  }

  /** Null when the helper gives no answer at all, and the host's files are the way. */
  async tryHelperStorage(
    route: Route,
    target: StorageTarget | { kind: 'sweep' },
    request: StorageRequest = target,
  ): Promise<StorageResult | null> {
    if (!this.helperStorageAvailable || this.helperStorageMissingMethods.has(route)) return null;
    const answer = await this.callHelperStorageWithRetry(this.helperStorage[route], request);
    if (answer.httpStatus === 404) {
      this.helperStorageMissingMethods.add(route);
      console.warn(
        `[STORAGE] Helper endpoint /${route} is not available in this build; using the legacy path for it`,
      );
      return null;
    }
    if (isRetriableStorageFailure(answer)) {
      this.noteHelperStorageFailure(answer);
      return answer.code === 'STORAGE_UNAVAILABLE' ? answer : null;
    }
    this.noteHelperStorageSuccess();
    if (target.kind !== 'sweep') this.rememberRevision(target, answer);
    return answer;
  }

  private rememberRevision(target: StorageTarget, { status, revision, code }: StorageResult): void {
    const key = revisionKeyOf(target);
    if (status === 'missing') this.storageRevisions.set(key, 0);
    else if (typeof revision === 'number' && Number.isFinite(revision))
      this.storageRevisions.set(key, revision);
    // The remembered revision is wrong, and no better one is known: the next commit asks first.
    else if (code === 'STORAGE_STALE_REVISION') this.storageRevisions.delete(key);
  }

  private async writeStorageFile(target: StorageTarget, json: JsonParts): Promise<StorageWrite> {
    const answer = await this.commitThroughHelper(target, json);
    if (answer) return answer.success ? { success: true } : failureOf(answer, 'Storage write failed');

    // With the next revision a late commit of an earlier version, still on its way to the helper, is refused.
    const key = revisionKeyOf(target);
    const known = this.storageRevisions.get(key);
    const text = await new Blob(known === undefined ? [...json] : withRevision(json, known + 1)).text();
    const path = this.paths.of(target);
    const result = path && (await this.files.writeFile?.(path, text));
    if (!result) return UNAVAILABLE;
    if (!result.success) return { success: false, error: result.error, code: '' };
    if (known !== undefined) this.storageRevisions.set(key, known + 1);
    return { success: true };
  }

  /** Null as for `tryHelperStorage`. */
  private async commitThroughHelper(target: StorageTarget, json: JsonParts): Promise<StorageResult | null> {
    const key = revisionKeyOf(target);
    if (!this.storageRevisions.has(key)) {
      const current = await this.askHelperFor(target);
      // A damaged document has no revision either; the commit is refused, which starts its recovery.
      const known = current?.success || current?.status === 'missing' || current?.status === 'corrupt';
      if (!known) return current;
    }
    const revision = this.storageRevisions.get(key) ?? 0;
    const request = JSON.stringify({ ...target, expected_revision: revision }).slice(0, -1);
    const body = new Blob([request, ',"content":', ...withRevision(json, revision + 1), '}']);
    return this.tryHelperStorage('commit', target, body);
  }

  private async readThroughHost(target: StorageTarget): Promise<StorageRead> {
    const path = this.paths.of(target);
    const file = path && (await this.files.readFile?.(path));
    if (!file) return unreadable('Storage unavailable');
    if (!file.success) return file.notFound ? { state: 'missing', deleted: false } : unreadable(file.error);
    const content = readRecord(file.content);
    if (content) return { state: 'found', content, recovered: false };
    return { state: 'damaged', error: 'The file is damaged', text: file.content };
  }

  // ---- how the helper is given up and taken back

  private async callHelperStorageWithRetry(
    call: (request: StorageRequest) => Promise<StorageResult>,
    request: StorageRequest,
  ): Promise<StorageResult> {
    for (let attempt = 1; ; attempt += 1) {
      const answer = await call(request);
      if (attempt === STORAGE_ATTEMPTS_PER_REQUEST || !isRetriableStorageFailure(answer)) return answer;
      await delay(STORAGE_RETRY_BASE_DELAY_MS * attempt);
    }
  }

  private noteHelperStorageSuccess(): void {
    this.helperStorageFailureStreak = 0;
    this.helperStorageReprobeDelayMs = STORAGE_REPROBE_BASE_DELAY_MS;
  }

  private noteHelperStorageFailure({ error, code }: StorageResult): void {
    this.helperStorageFailureStreak += 1;
    if (this.helperStorageFailureStreak < STORAGE_FAILURE_TRIP_THRESHOLD) {
      console.warn(
        `[STORAGE] Helper durability request failed (${this.helperStorageFailureStreak}/${STORAGE_FAILURE_TRIP_THRESHOLD}):`,
        error ?? code ?? 'unknown',
      );
      return;
    }
    if (this.helperStorageAvailable) {
      console.warn(
        '[STORAGE] Helper durability endpoint unavailable; using legacy shell bridge until re-probe succeeds',
      );
    }
    this.helperStorageAvailable = false;
    this.scheduleHelperStorageReprobe();
  }

  private scheduleHelperStorageReprobe(): void {
    this.helperStorageReprobeTimer ??= setTimeout(
      () => void this.probeHelperStorage(),
      this.helperStorageReprobeDelayMs,
    );
  }

  /** Asks the helper for a document, which changes nothing; any answer of its own brings it back. */
  private async probeHelperStorage(): Promise<void> {
    const answer = await this.callHelperStorageWithRetry(this.helperStorage.load, { kind: 'settings' });
    this.helperStorageReprobeTimer = null;
    if (isRetriableStorageFailure(answer)) {
      this.helperStorageReprobeDelayMs = Math.min(
        this.helperStorageReprobeDelayMs * 2,
        STORAGE_REPROBE_MAX_DELAY_MS,
      );
      this.scheduleHelperStorageReprobe();
      return;
    }
    this.helperStorageAvailable = true;
    this.noteHelperStorageSuccess();
    console.log('[STORAGE] Helper durability endpoint recovered; leaving the legacy shell bridge');
  }
}
