/*
 * Passes each call on to one or both of two services that it is given, and keeps no state of its
 * own. Pending state has to be loaded before the older changes are flushed, since that queue is
 * filled only by loading.
 */
import type { ChatCommitRequest, ChatSyncApi } from '../../core/contracts/chats.ts';
import type { ChatSyncService } from './chat-sync.ts';
import type { ChatSyncCommitService } from './chat-sync-commit.ts';

/** The one door to what the cloud gets of chats: their commits, and the changes that earlier versions left queued. */
export class FrontendChatSync implements ChatSyncApi {
  readonly cloudSync: ChatSyncService;
  readonly commitSync: ChatSyncCommitService;

  constructor(services: Pick<FrontendChatSync, 'cloudSync' | 'commitSync'>) {
    this.cloudSync = services.cloudSync;
    this.commitSync = services.commitSync;
  }

  loadPendingState(): void {
    this.cloudSync.loadPendingChanges();
    this.commitSync.loadPendingCommits();
  }

  /**
   * The commits start only after the older changes have each been tried, whether or not they got
   * through.
   */
  async flushPendingWork(): Promise<void> {
    await this.cloudSync.flushPendingChanges();
    await this.commitSync.flushAllPendingCommits();
  }

  handleApiKeyChange(options?: { isAcceptedAgain?: boolean }): void {
    this.commitSync.handleApiKeyChange(options);
  }

  scheduleChatCommit(request: ChatCommitRequest): boolean {
    return this.commitSync.scheduleChatCommit(request);
  }
}
