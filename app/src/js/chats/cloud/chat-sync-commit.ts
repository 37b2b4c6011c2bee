/** Uploads a chat with its agent's transcript once it has been quiet for a moment, and keeps what couldn't be sent. */
import { accountIdForApiKey, accountKeyOfProject } from '../../core/account-key.ts';
import type { ChatCommitRequest } from '../../core/contracts/chats.ts';
import { errorMessage } from '../../core/errors.ts';
import type { Hub } from '../../core/hub.ts';
import { findProjectByChatId } from '../../core/project-of-chat.ts';
import type { Project } from '../../core/records.ts';
import { resolveSiteUrlForApiKey } from '../../setup/sign-in/api-validation.ts';
import type { ChatSyncFileAdapter } from './chat-sync-file-adapter.ts';
import type { CommitBody } from './commit-body.ts';
import { buildCommitBody, CommitError, postCommit } from './commit-request.ts';
import {
  LOG_TAG,
  PENDING_COMMITS_KEY,
  type PendingChatCommit,
  readPendingCommits,
  storePendingCommits,
} from './pending-commits.ts';

const DEFAULT_DEBOUNCE_MS = 1500;
const MAX_COMMIT_ATTEMPTS = 5;
const UNAUTHORIZED = 401;

export interface CommitServiceOptions {
  fileAdapter?: ChatSyncFileAdapter;
  storageKey?: string;
  debounceMs?: number;
}

export class ChatSyncCommitService {
  private loaded: Map<string, PendingChatCommit> | null = null;
  private readonly inFlight = new Map<string, Promise<boolean>>();
  /** Chats that changed while their commit was on its way. */
  private readonly followUps = new Set<string>();
  /** The key under which the site last refused a chat's commit, which waits for another one. */
  private readonly refusedKeys = new Map<string, string>();
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>();

  constructor(
    private readonly hub: Hub,
    private readonly options: CommitServiceOptions = {},
  ) {
    addEventListener('online', () => void this.flushAllPendingCommits());
  }

  /**
   * The stored commits are read when first needed, so that one scheduled before the replay doesn't replace those of the
   * last run.
   */
  private get pending(): Map<string, PendingChatCommit> {
    this.loaded ??= readPendingCommits(this.options.storageKey ?? PENDING_COMMITS_KEY);
    return this.loaded;
  }

  loadPendingCommits(): void {
    if (this.pending.size > 0) this.store();
  }

  scheduleChatCommit({ chatId, reason = 'unknown', accountId, ...overrides }: ChatCommitRequest): boolean {
    const metadata = this.hub.projectManager.syncManager.buildChatCommitMetadata(chatId, overrides);
    if (!metadata) {
      console.warn(`${LOG_TAG} Cannot schedule commit without descriptor:`, chatId, reason);
      return false;
    }
    const before = this.pending.get(chatId);
    const key = this.keyOf({ chatId, projectId: metadata.projectId });
    this.refusedKeys.delete(chatId);
    this.pending.set(chatId, {
      ...metadata,
      reason,
      needsRetry: true,
      lastError: null,
      lastHttpStatus: null,
      attemptCount: before?.attemptCount ?? 0,
      lastAttemptAt: before?.lastAttemptAt,
      accountId: accountId ?? (key ? accountIdForApiKey(key) : (before?.accountId ?? '')),
    });
    this.store();
    if (this.inFlight.has(chatId)) this.followUps.add(chatId);
    else this.startTimer(chatId, this.options.debounceMs ?? DEFAULT_DEBOUNCE_MS);
    return true;
  }

  /** True when the site has taken the commit. Never rejects. */
  async flushChatCommit(chatId: string): Promise<boolean> {
    const record = this.pending.get(chatId);
    if (!record) return false;
    const running = this.inFlight.get(chatId);
    if (running) return running;
    if (this.awaitsItsChat(record)) return false;
    if (!this.projectOf(record)) {
      this.drop(record, 'Its project was deleted');
      return false;
    }
    const key = this.keyOf(record);
    if (!key || key === this.refusedKeys.get(chatId) || !navigator.onLine) return false;

    const attempt = this.attempt(record).finally(() => this.inFlight.delete(chatId));
    this.inFlight.set(chatId, attempt);
    return attempt;
  }

  async flushAllPendingCommits(): Promise<void> {
    for (const chatId of [...this.pending.keys()]) await this.flushChatCommit(chatId);
  }

  handleApiKeyChange({ isAcceptedAgain = false } = {}): void {
    if (isAcceptedAgain) this.refusedKeys.clear();
    void this.flushAllPendingCommits();
  }

  // ---- whose commit it is

  /** A deleted chat has left its project. */
  private projectOf({
    chatId,
    projectId,
  }: Pick<PendingChatCommit, 'chatId' | 'projectId'>): Project | undefined {
    const { projects } = this.hub;
    return projects.find(({ id }) => id === projectId) ?? findProjectByChatId(projects, chatId);
  }

  /**
   * The key of the chat's project, never the one in force, which may be another account's. Empty holds the commit back, also
   * when somebody else has signed in since.
   */
  private keyOf(record: Pick<PendingChatCommit, 'chatId' | 'projectId'> & { accountId?: string }): string {
    const project = this.projectOf(record);
    const key = project ? accountKeyOfProject(this.hub, project) : '';
    return !record.accountId || record.accountId === accountIdForApiKey(key) ? key : '';
  }

  /** While the store owes its tree, neither the chat nor its project's key is known. */
  private awaitsItsChat({ chatId }: PendingChatCommit): boolean {
    return !this.hub.projectManager.treeIsKnown && !this.hub.store.getChatById(chatId);
  }

  // ---- one attempt

  private async attempt(record: PendingChatCommit): Promise<boolean> {
    // An attempt is counted before it begins, so that a commit that crashes the page isn't tried for ever.
    record.attemptCount += 1;
    record.lastAttemptAt = Date.now();
    this.store();
    let apiKey = '';
    try {
      const body = await this.buildBody(record);
      apiKey = this.keyOf(record);
      if (!apiKey) throw new CommitError('Missing API key', 'MISSING_API_KEY');
      await postCommit(resolveSiteUrlForApiKey(apiKey, this.configuredSite()), apiKey, body);
    } catch (error) {
      this.noteFailure(record.chatId, error, apiKey);
      return false;
    }
    this.noteSuccess(record.chatId);
    return true;
  }

  private async buildBody(record: PendingChatCommit): Promise<CommitBody> {
    const descriptor = await this.hub.projectManager.syncManager.buildChatSyncDescriptor(
      record.chatId,
      record,
    );
    if (!descriptor) throw new Error(`Missing pending descriptor for chat ${record.chatId}`);
    return buildCommitBody(descriptor, this.options.fileAdapter);
  }

  private configuredSite(): string {
    const { siteUrl, edgeUrl } = this.hub.config;
    return siteUrl.trim() || edgeUrl.trim().replace(/\/edge\/?$/, '');
  }

  private noteSuccess(chatId: string): void {
    const record = this.pending.get(chatId);
    if (record && this.followUps.delete(chatId)) {
      record.attemptCount = 0;
      record.lastHttpStatus = null;
      this.startTimer(chatId, 0);
    } else {
      this.pending.delete(chatId);
    }
    this.store();
  }

  private noteFailure(chatId: string, error: unknown, usedKey: string): void {
    const record = this.pending.get(chatId);
    if (!record) return;
    const message = errorMessage(error);
    const known = error instanceof CommitError ? error : null;
    // What came meanwhile has not been tried, and may be just what was lacking: a turn's end brings its transcript.
    const hasChanged = this.followUps.delete(chatId);
    const isRefused = known?.status === UNAUTHORIZED;
    if (isRefused) {
      // The key is at fault, not the commit, which waits for another key, however often that takes.
      this.refusedKeys.set(chatId, usedKey);
      record.attemptCount = 0;
    }
    if (known?.isPermanent || (record.attemptCount >= MAX_COMMIT_ATTEMPTS && !hasChanged)) {
      this.drop(record, message);
      return;
    }
    record.needsRetry = true;
    record.lastError = message;
    record.lastHttpStatus = known?.status ?? null;
    this.store();
    console.warn(`${LOG_TAG} Commit failed for ${chatId}:`, message);
    if (hasChanged) this.startTimer(chatId, 0);
  }

  private drop({ chatId, attemptCount }: PendingChatCommit, why: string): void {
    this.pending.delete(chatId);
    this.followUps.delete(chatId);
    this.store();
    console.warn(`${LOG_TAG} Dropping commit for ${chatId} after ${attemptCount} attempts:`, why);
  }

  private startTimer(chatId: string, delayMs: number): void {
    clearTimeout(this.timers.get(chatId));
    const flush = () => {
      this.timers.delete(chatId);
      void this.flushChatCommit(chatId);
    };
    this.timers.set(chatId, setTimeout(flush, delayMs));
  }

  private store(): void {
    storePendingCommits(this.options.storageKey ?? PENDING_COMMITS_KEY, this.pending);
  }
}
