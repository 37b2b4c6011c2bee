/** Opening a chat, and what becomes of the one that is left. */
import type { Hub } from '../../core/hub.ts';
import { randomId } from '../../core/random-id.ts';
import type { Chat, Project } from '../../core/records.ts';
import { KEYS, remove, set } from '../../core/storage.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { byId } from '../../ui/dom.ts';
import { showChatScreen, showWelcomeScreen } from '../../ui/screens.ts';
import { ManagedCostRepair } from './managed-cost-repair.ts';
import { isUntouchedChat } from './new-chat.ts';

function messageInput(): HTMLTextAreaElement {
  return byId('input-message', HTMLTextAreaElement);
}

export class ChatActivation {
  /** Counts activations: one that waited for its chat's file stops when a newer one has begun. */
  private activationSequence = 0;

  private readonly costRepair: ManagedCostRepair;

  constructor(private readonly app: Hub) {
    this.costRepair = new ManagedCostRepair(app);
  }

  async open(chatId: string, projectId?: string): Promise<void> {
    const { app } = this;
    const project = this.findProject(chatId, projectId);
    const chat = project?.chats.find(({ id }) => id === chatId);
    if (!project || !chat) return;
    this.activationSequence += 1;
    const activation = this.activationSequence;

    const open = app.store.getActiveChat();
    if (open && open !== chat) app.messageHandler.cancelClaudeMissingSessionRetry(open.id);
    if (isUnwritableChat(chat)) {
      await app.projectManager.syncManager.ensureChatLoaded(chat, project.id);
      if (activation !== this.activationSequence) return;
      if (!app.store.getChatById(chatId)) {
        this.openNext(project.id);
        return;
      }
    }
    // Not before: what is written while the file is read still belongs to the chat on screen.
    this.leaveOpenChat(chat);
    this.show(chat, project);
  }

  /** For the place of a chat that is gone: another of its project, else the first there is, else the welcome. */
  openNext(projectId: string): void {
    const { app } = this;
    const project =
      app.projects.find(({ id, chats }) => id === projectId && chats.length > 0) ??
      app.projects.find(({ chats }) => chats.length > 0);
    const next = project?.chats[0];
    if (project && next) {
      void this.open(next.id, project.id);
      return;
    }
    this.showNone();
  }

  /** The welcome in place of a chat. */
  showNone(): void {
    this.close();
    showWelcomeScreen();
  }

  /** For an open chat that is gone, and with it what the composer held. */
  close(): void {
    const { app } = this;
    const input = messageInput();
    input.value = '';
    app.autoResizeTextarea(input);
    remove(KEYS.activeChat);
    app.activeChat = null;
    app.renderMessages();
  }

  private findProject(chatId: string, projectId: string | undefined): Project | undefined {
    const holdsChat = ({ chats }: Project) => chats.some(({ id }) => id === chatId);
    const { projects } = this.app;
    return (
      projects.find((project) => project.id === projectId && holdsChat(project)) ?? projects.find(holdsChat)
    );
  }

  private leaveOpenChat(next: Chat): void {
    const { app } = this;
    const open = app.store.getActiveChat();
    const text = messageInput().value;
    if (!open) {
      // Written before this one could open.
      if (text.trim() && !app.promptStash.has(next.id)) app.stashPromptDraft(next.id, text);
      return;
    }
    const imageCount = app.getComposerImages(open.id).length;
    if (open !== next && isUntouchedChat(open, { text, imageCount })) this.removeUntouched(open);
    else app.stashPromptDraft(open.id, text);
  }

  /** Nobody was told of it, so the tree's subscribers needn't hear of it either. */
  private removeUntouched(chat: Chat): void {
    const { app } = this;
    const project = app.projects.find(({ chats }) => chats.includes(chat));
    if (!project) return;
    console.log('[CHAT] Auto-deleting empty chat:', chat.id);
    app.projectManager.markChatDirty(chat.id);
    project.chats.splice(project.chats.indexOf(chat), 1);
    app.saveProjects();
    app.stashPromptDraft(chat.id, '');
    app.composerImageStash.delete(chat.id);
    app.renderProjectList();
  }

  private show(chat: Chat, project: Project): void {
    const { app } = this;
    const wasOpen = app.store.get('activeChatId') === chat.id;
    // A crash in the middle of one has left it running.
    if (!app.isChatProcessing(chat.id)) app.finalizeCompactionInChat(chat.id);
    this.takeOverSelection(chat);
    app.activeChat = chat;
    app.activeProjectId = project.id;
    set(KEYS.activeChat, chat.id);
    this.log(chat);

    app.projectDir = project.workingDir;
    app.updateProjectDirDisplay();
    app.renderProjectList();
    showChatScreen();
    if (wasOpen) app.renderMessages();
    // Its timeline was drawn while the chat view may still have been hidden.
    else scrollChatMessagesToEnd({ force: true });

    if (app.isChatProcessing(chat.id) && !document.querySelector('#messages .message-status.status-active')) {
      console.log('[SWITCH] Chat is processing but has no active status, recreating');
      app.showStatus('Working');
    }
    app.updateQueueIndicator();
    this.fillComposer(chat);
    void this.costRepair.repairLatestManagedCreditsTurn(chat);
  }

  /**
   * The composer takes the chat's provider and model. Both are worked out first and applied once, so that a chat that
   * needs no change is opened without one.
   */
  private takeOverSelection(chat: Chat): void {
    const { app } = this;
    const managed = app.isUseQuorvexCreditsEnabled();
    const migrated = managed && app.migrateLegacyQuorvexCreditsChat(chat) !== null;
    const ownProvider = app.getChatProvider(chat);
    const ownModel = chat.model || app.selectedModel || '';
    const model = managed
      ? app.coerceQuorvexCreditsModel(ownModel)
      : app.coerceModelForProvider(ownProvider, ownModel);
    const provider = (managed && app.getProviderForModel(model)) || ownProvider;

    app.selectModel(provider, model);
    if (!migrated && chat.provider === provider && chat.model === model) return;
    chat.provider = provider;
    chat.model = model;
    chat.updatedAt = Date.now();
    app.projectManager.markChatForFullUpdate(chat.id);
    app.saveProjects();
    app.chatSync.scheduleChatCommit({ chatId: chat.id, reason: 'provider_metadata_change' });
  }

  private log(chat: Chat): void {
    chat._debugId ??= randomId(6);
    const playtests = chat.timeline?.filter((item) => item.type === 'playtest') ?? [];
    console.log('[SWITCH] Switching to chat:', {
      id: chat.id,
      debugId: chat._debugId,
      items: chat.timeline?.length ?? 0,
      playtests: playtests.map(({ id, scripts }) => ({ id, scripts: scripts?.length ?? 0 })),
    });
  }

  private fillComposer(chat: Chat): void {
    const { app } = this;
    const input = messageInput();
    input.value = app.getRestorablePromptDraft(chat.id);
    app.autoResizeTextarea(input);
    app.slashCommandManager.updateForInput(input.value);
    app.renderComposerImagePreview();
    app.renderComposerContextUsage(chat);
    app.updateSendButton();
    // A name that is edited in the sidebar keeps the keyboard.
    if (!app.editingChatId && !app.editingProjectId) input.focus();
  }
}
