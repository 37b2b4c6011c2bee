import type { ChatManagerApi } from '../../core/contracts/chats.ts';
import type { Hub } from '../../core/hub.ts';
import { randomId } from '../../core/random-id.ts';
import type { Chat } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { ChatActivation } from './activation.ts';
import { buildChat } from './new-chat.ts';

/** Chats as things that come and go: created, opened, renamed, deleted. */
export class ChatManager implements ChatManagerApi {
  private readonly activation: ChatActivation;

  constructor(private readonly app: Hub) {
    this.activation = new ChatActivation(app);
  }

  findById(chatId: string): Chat | null {
    return this.app.store.getChatById(chatId);
  }

  setActive(chatId: string, projectId?: string): Promise<void> {
    return this.activation.open(chatId, projectId);
  }

  closeActive(): void {
    this.activation.showNone();
  }

  create(): Chat | null {
    return this.createInProject(this.app.projectManager.getActive()?.id ?? '');
  }

  createInProject(projectId: string, seed: Partial<Chat> = {}): Chat | null {
    const { app } = this;
    const project = app.projects.find(({ id }) => id === projectId);
    if (!project) return null;
    const chat = this.build(seed);
    if (!app.store.addChat(projectId, chat)) {
      console.warn('[CHAT] Failed to add chat (may be duplicate):', chat.id);
      return null;
    }
    project.expanded = true;
    app.projectManager.markChatDirty(chat.id);
    app.saveProjects();
    app.chatSync.scheduleChatCommit({ chatId: chat.id, reason: 'chat_create' });
    app.activeProjectId = projectId;
    void this.setActive(chat.id, projectId);
    app.renderProjectList();
    app.prewarmCodexSession(chat);
    return chat;
  }

  startEditingName(chatId: string): void {
    this.app.editingChatId = chatId;
    this.app.renderProjectList();
  }

  finishEditingName(chatId: string, name: string): void {
    this.app.editingChatId = null;
    void this.renameById(chatId, name);
  }

  async renameById(chatId: string, name: string): Promise<void> {
    const { app } = this;
    const title = name.trim() || 'Untitled Chat';
    const chat = this.findById(chatId);
    if (chat) {
      chat.title = title;
      app.renderProjectList();
      await this.load(chat);
    }
    // Its file may have brought the old title back, or told that the chat was deleted.
    if (chat && this.findById(chatId)) {
      chat.title = title;
      app.projectManager.queueTitleUpdate(chatId, title);
      app.saveProjects();
      app.chatSync.scheduleChatCommit({ chatId, reason: 'chat_rename' });
    }
    app.renderProjectList();
  }

  async delete(chatId: string, projectId: string): Promise<void> {
    const { app } = this;
    const project = app.projects.find(({ id }) => id === projectId);
    const chat = project?.chats.find(({ id }) => id === chatId);
    if (!project || !chat) return;
    // The commit takes a copy of the whole timeline.
    await this.load(chat);
    app.chatSync.scheduleChatCommit({
      chatId,
      reason: 'chat_delete',
      deletedChat: structuredClone(chat),
      projectId,
      projectDir: project.workingDir,
    });
    const wasOpen = app.store.get('activeChatId') === chatId;
    app.projectManager.markChatDirty(chatId);
    app.store.removeChat(chatId);
    app.saveProjects();
    this.forget(chatId);
    if (wasOpen) {
      this.activation.close();
      this.activation.openNext(projectId);
    }
    app.renderComposerImagePreview();
    app.updateSendButton();
    app.renderProjectList();
  }

  private build(seed: Partial<Chat>): Chat {
    const { app } = this;
    const now = Date.now();
    const provider = app.normalizeModelProvider(seed.provider ?? app.modelProvider);
    const model = app.coerceModelForProvider(provider, seed.model ?? app.selectedModel ?? '');
    return buildChat(seed, { id: `chat-${now}-${randomId(6)}`, now, provider, model });
  }

  private async load(chat: Chat): Promise<void> {
    const project = this.app.projects.find(({ chats }) => chats.includes(chat));
    if (isUnwritableChat(chat) && project) {
      await this.app.projectManager.syncManager.ensureChatLoaded(chat, project.id);
    }
  }

  forget(chatId: string): void {
    const { app } = this;
    app.stashPromptDraft(chatId, '');
    app.composerImageStash.delete(chatId);
    app.wsManager.send({ type: 'delete_session', session_id: chatId });
    app.stopProcessingChat(chatId);
    app.setPendingMessage(chatId, '');
    app.messageQueues.delete(chatId);
  }
}
