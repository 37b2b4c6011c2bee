import type { ChatManagerApi, OpeningOptions } from '../../core/contracts/chats.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import { randomId } from '../../core/random-id.ts';
import type { Chat } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { ChatActivation } from './activation.ts';
import { buildChat } from './new-chat.ts';

/** Chats as things that come and go: created, opened, renamed, deleted. */
export class ChatManager implements ChatManagerApi {
  private readonly activation: ChatActivation;

  constructor(private readonly hub: Hub) {
    this.activation = new ChatActivation(hub);
  }

  findById(chatId: string): Chat | null {
    return this.hub.store.getChatById(chatId);
  }

  setActive(chatId: string, projectId?: string, { isAsked = true }: OpeningOptions = {}): Promise<void> {
    if (isAsked) this.hub.settings.leave();
    return this.activation.open(chatId, projectId);
  }

  takeOverSelection(): void {
    const chat = this.hub.store.getActiveChat();
    if (chat) this.activation.takeOverSelection(chat);
  }

  closeActive(): void {
    this.activation.showNone();
  }

  create(): Chat | null {
    return this.createInProject(this.hub.projectManager.getActive()?.id ?? '');
  }

  createInProject(
    projectId: string,
    seed: Partial<Chat> = {},
    { isBehind = false, isAsked = true } = {},
  ): Chat | null {
    const { hub } = this;
    const project = hub.projects.find(({ id }) => id === projectId);
    if (!project) return null;
    const chat = this.build(seed);
    if (!hub.store.addChat(projectId, chat)) {
      console.warn('[CHAT] Failed to add chat (may be duplicate):', chat.id);
      return null;
    }
    project.expanded = true;
    hub.projectManager.markChatDirty(chat.id);
    hub.projectManager.syncManager.keepNew(chat);
    hub.chatSync.scheduleChatCommit({ chatId: chat.id, reason: 'chat_create' });
    if (!isBehind) void this.setActive(chat.id, projectId, { isAsked });
    hub.renderProjectList();
    if (!isBehind) hub.prewarmCodexSession(chat);
    return chat;
  }

  startEditingName(chatId: string): void {
    this.hub.editingChatId = chatId;
    this.hub.renderProjectList();
  }

  finishEditingName(chatId: string, name: string): void {
    this.hub.editingChatId = null;
    void this.renameById(chatId, name);
  }

  async renameById(chatId: string, name: string): Promise<void> {
    const { hub } = this;
    const title = name.trim() || 'Untitled Chat';
    const chat = this.hub.store.getChatById(chatId);
    if (chat) {
      chat.title = title;
      hub.renderProjectList();
      if (isUnwritableChat(chat)) {
        // Noted at once: the application may end before a helper that hangs gives the file.
        chat.isRenamed = true;
        hub.saveProjects();
        await this.load(chat);
      }
    }
    // The chat's file may have told that the chat was deleted.
    if (chat && this.hub.store.getChatById(chatId)) {
      hub.projectManager.markChatDirty(chatId);
      hub.chatSync.scheduleChatCommit({ chatId, reason: 'chat_rename' });
    }
    hub.renderProjectList();
  }

  async delete(chatId: string, projectId: string): Promise<void> {
    const { hub } = this;
    const project = hub.projects.find(({ id }) => id === projectId);
    const chat = project?.chats.find(({ id }) => id === chatId);
    if (!project || !chat) return;
    // The commit takes the whole timeline.
    await this.load(chat);
    this.endSession(chatId);
    hub.chatSync.scheduleChatCommit({
      chatId,
      reason: 'chat_delete',
      // Nothing writes to a chat that has left the tree, and a deep copy of a large one would hold the page.
      deletedChat: { ...chat },
      projectId,
      projectDir: project.workingDir,
    });
    const wasOpen = isOnScreen(hub, chatId);
    hub.store.removeChat(chatId);
    hub.saveProjects();
    if (wasOpen) {
      this.activation.close();
      this.activation.openNext(projectId);
    }
    hub.renderComposerImagePreview();
    hub.updateSendButton();
    hub.renderProjectList();
  }

  private build(seed: Partial<Chat>): Chat {
    const { hub } = this;
    const now = Date.now();
    const provider = hub.normalizeModelProvider(seed.provider ?? hub.modelProvider);
    const model = hub.coerceModelForProvider(provider, seed.model ?? hub.selectedModel ?? '');
    return buildChat(seed, { id: `chat-${now}-${randomId(6)}`, now, provider, model });
  }

  private async load(chat: Chat): Promise<void> {
    const project = findProjectOfChat(this.hub.projects, chat);
    if (isUnwritableChat(chat) && project) {
      await this.hub.projectManager.syncManager.ensureChatLoaded(chat, project.id);
    }
  }

  endSession(chatId: string): void {
    const { hub } = this;
    // Without a stop the agent would go on changing the game, with nobody to see it.
    if (hub.isChatProcessing(chatId)) hub.wsManager.send({ type: 'stop', session_id: chatId });
    hub.messageSender.abandonTurn(chatId, 'deleted');
    hub.wsManager.send({ type: 'delete_session', session_id: chatId });
  }
}
