import type { HelperSettings, ProjectSyncManagerApi } from '../core/hub/chats.ts';
import type { Hub } from '../core/hub.ts';
import type { Chat } from '../core/records.ts';

/** The durable store of all projects and chats. */
export class ProjectSyncManager implements ProjectSyncManagerApi {
  localSaveFailureCount = 0;
  saveToStorageInProgress = false;
  private readonly locallyDirtyChatIds = new Set<string>();

  constructor(private readonly hub: Hub) {}

  async loadWithSync(): Promise<void> {
    this.hub._projects = [
      { id: 'default', name: 'Default', chats: [], expanded: true, createdAt: 0, workingDir: null },
    ];
  }

  saveToLocal(): void {}
  async retryLocalSave(): Promise<void> {}
  async initFilesystem(): Promise<void> {}

  async loadHelperSettings(): Promise<HelperSettings | null> {
    return null;
  }

  async saveHelperSettings(_settings: HelperSettings): Promise<boolean | null> {
    return null;
  }

  async ensureChatLoaded(chat: Chat, _projectId: string): Promise<boolean> {
    return !chat._storageState;
  }

  markChatLocallyDirty(chatId: string): void {
    if (chatId) this.locallyDirtyChatIds.add(chatId);
  }
}
