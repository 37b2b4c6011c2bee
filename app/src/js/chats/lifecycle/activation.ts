/** Opening a chat, and what becomes of the one that is left. */
import { joinPrompts } from '../../composer/prompt-drafts.ts';
import { keepPickedModel, takeUpPickedModel } from '../../composer/selection/picked-model.ts';
import { accountOfChat } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import { randomId } from '../../core/random-id.ts';
import type { Chat, Project } from '../../core/records.ts';
import { getRaw, KEYS, remove, set } from '../../core/storage.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { afterPaint } from '../../ui/after-paint.ts';
import { isChatScrollPinnedToBottom } from '../../ui/chat-scroll.ts';
import { byId } from '../../ui/dom.ts';
import { showChatScreen, showWelcomeScreen } from '../../ui/screens.ts';
import { enterProject } from '../projects/active-project.ts';
import { ManagedCostRepair } from './managed-cost-repair.ts';
import { isNewChatTitle, isUntouchedChat } from './new-chat.ts';

function messageInput(): HTMLTextAreaElement {
  return byId('input-message', HTMLTextAreaElement);
}

/** The host keeps the page's log, and a line for it can take as long as drawing a chat. Nobody who opens one waits for it. */
function logOnceShown(describe: () => unknown[]): void {
  afterPaint(() => console.log(...describe()));
}

function describeOpening(chat: Chat): unknown[] {
  chat._debugId ??= randomId(6);
  const playtests = chat.timeline?.filter((item) => item.type === 'playtest') ?? [];
  const about = {
    id: chat.id,
    debugId: chat._debugId,
    items: chat.timeline?.length ?? 0,
    playtests: playtests.map(({ id, scripts }) => ({ id, scripts: scripts?.length ?? 0 })),
  };
  return ['[SWITCH] Switching to chat:', about];
}

export class ChatActivation {
  /** Counts activations: one that waited for its chat's file stops when a newer one has begun. */
  private activationSequence = 0;

  private readonly costRepair: ManagedCostRepair;

  constructor(private readonly hub: Hub) {
    this.costRepair = new ManagedCostRepair(hub);
  }

  async open(chatId: string, projectId?: string): Promise<void> {
    const { hub } = this;
    const project = this.findProject(chatId, projectId);
    const chat = project?.chats.find(({ id }) => id === chatId);
    if (!project || !chat) return;
    this.activationSequence += 1;
    const activation = this.activationSequence;

    const open = hub.store.getActiveChat();
    if (open && open !== chat) hub.messageHandler.cancelClaudeMissingSessionRetry(open.id);
    if (isUnwritableChat(chat)) {
      const isRead = hub.projectManager.syncManager.ensureChatLoaded(chat, project.id);
      if (open && open !== chat) this.giveWayToTyping(open, chat, isRead);
      await isRead;
      if (activation !== this.activationSequence) return;
      if (!hub.store.getChatById(chatId)) {
        this.openNext(project.id);
        return;
      }
    }
    // The open chat is left only now: until its reader goes on, a text may still come back to its composer.
    this.leaveOpenChat(chat);
    const unopenedId = hub.store.getActiveChat() ? null : getRaw(KEYS.activeChat);
    this.show(chat, project);
    if (unopenedId && unopenedId !== chatId) void this.leaveUnopenedChat(unopenedId);
  }

  /**
   * Whoever writes on before the next chat's file has been read means that chat: the text goes along, as it does from the
   * place of a deleted one.
   */
  private giveWayToTyping(open: Chat, next: Chat, isRead: Promise<unknown>): void {
    const input = messageInput();
    const reading = new AbortController();
    void isRead.finally(() => reading.abort());
    const leave = () => {
      reading.abort();
      if (this.hub.store.getActiveChat() !== open) return;
      this.leaveOpenChat(next);
      this.close();
    };
    const options = { capture: true, signal: reading.signal };
    input.addEventListener('beforeinput', leave, options);
    input.addEventListener('compositionstart', leave, options);
    // The open chat's draft isn't what this Enter is to send.
    input.addEventListener('keydown', ({ key }) => key === 'Enter' && leave(), options);
  }

  /** Fills the place of a chat that is gone: with another of its project, else the first there is, else the welcome. */
  openNext(projectId: string): void {
    const { hub } = this;
    const project =
      hub.projects.find(({ id, chats }) => id === projectId && chats.length > 0) ??
      hub.projects.find(({ chats }) => chats.length > 0);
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

  /** The open chat is gone: the composer is emptied with it. */
  close(): void {
    const { hub } = this;
    messageInput().value = '';
    remove(KEYS.activeChat);
    hub.activeChat = null;
    hub.renderMessages();
  }

  private findProject(chatId: string, projectId: string | undefined): Project | undefined {
    const holdsChat = ({ chats }: Project) => chats.some(({ id }) => id === chatId);
    const { projects } = this.hub;
    return (
      projects.find((project) => project.id === projectId && holdsChat(project)) ?? projects.find(holdsChat)
    );
  }

  private leaveOpenChat(next: Chat): void {
    const { hub } = this;
    const open = hub.store.getActiveChat();
    const text = messageInput().value;
    if (!open) {
      // The text was written before the new chat could open, so it goes along.
      const draft = hub.promptStash.get(next.id) ?? '';
      if (text.trim() && text !== draft) hub.stashPromptDraft(next.id, joinPrompts(draft, text));
      return;
    }
    const imageCount = hub.getComposerImages(open.id).length;
    const isUnused = isUntouchedChat(open, { text, imageCount }) && !this.isAtWork(open.id);
    if (open !== next && isUnused) this.removeUntouched(open);
    else {
      hub.stashPromptDraft(open.id, text);
      if (open !== next) keepPickedModel(hub, open);
    }
  }

  /** What was sent may have left no trace in the timeline yet: it waits for its pictures, or behind a compaction. */
  private isAtWork(chatId: string): boolean {
    const { hub } = this;
    const isWaiting = (hub.messageQueues.get(chatId)?.length ?? 0) > 0;
    return isWaiting || hub.isChatProcessing(chatId) || hub.messageSender.isPreparingPrompt(chatId);
  }

  /** The page before had this chat open, and the user has opened another one before it was there again. */
  private async leaveUnopenedChat(chatId: string): Promise<void> {
    const { hub } = this;
    const chat = hub.store.getChatById(chatId);
    const project = chat && findProjectOfChat(hub.projects, chat);
    // A chat with a name of its own was used, so nobody needs to read it.
    if (!project || !isNewChatTitle(chat.title)) return;
    await hub.projectManager.syncManager.ensureChatLoaded(chat, project.id);
    if (isOnScreen(hub, chatId) || !hub.store.getChatById(chatId) || this.isAtWork(chatId)) return;
    const text = hub.getRestorablePromptDraft(chatId);
    if (!isUntouchedChat(chat, { text, imageCount: hub.getComposerImages(chatId).length })) return;
    this.removeUntouched(chat);
    hub.renderProjectList();
  }

  /**
   * Nobody was told of an untouched chat, so the tree's subscribers needn't hear of its end either. The sidebar is drawn with
   * the next chat.
   */
  private removeUntouched(chat: Chat): void {
    const { hub } = this;
    const project = findProjectOfChat(hub.projects, chat);
    if (!project) return;
    logOnceShown(() => ['[CHAT] Auto-deleting empty chat:', chat.id]);
    project.chats.splice(project.chats.indexOf(chat), 1);
    hub.saveProjects();
    hub.store.endChatLifetime(chat.id);
  }

  private show(chat: Chat, project: Project): void {
    const { hub } = this;
    const wasOpen = isOnScreen(hub, chat.id);
    // A compaction that a crash or an exit has cut off would show as running.
    if (!hub.isChatProcessing(chat.id)) hub.finalizeCompactionInChat(chat.id, false);
    // The account first: what the chat runs on depends on its route.
    hub.settings.showAccount(accountOfChat(hub, chat.id).key);
    this.takeOverSelection(chat);
    hub.activeChat = chat;
    set(KEYS.activeChat, chat.id);
    logOnceShown(() => describeOpening(chat));

    enterProject(hub, project.id);
    showChatScreen();
    hub.updateQueueIndicator();
    this.fillComposer(chat);
    // The messages come after all else, so that one layout does for everything. Who reads the open chat stays in place.
    hub.messageRenderer.render({ scrollToBottom: !wasOpen || isChatScrollPinnedToBottom() });
    // A name that is edited in the sidebar keeps the keyboard.
    if (!hub.editingChatId && !hub.editingProjectId) messageInput().focus();
    void this.costRepair.repairLatestManagedCreditsTurn(chat);
  }

  /**
   * The composer takes the chat's provider and model, or keeps those that the user has picked for it. Both are worked out
   * first and applied once, so that a chat that needs no change is opened without one.
   */
  takeOverSelection(chat: Chat): void {
    const { hub } = this;
    const { choices } = accountOfChat(hub, chat.id);
    const picked = takeUpPickedModel(hub, chat);
    const ownProvider = picked?.provider ?? hub.getChatProvider(chat);
    const ownModel = (picked ?? chat).model || hub.selectedModel || '';
    if (!choices) {
      // A guess can't say whether provider and model fit the route.
      hub.selectModel(ownProvider, ownModel);
      return;
    }
    const managed = choices.useQuorvexCredits;
    const migrated = managed && !picked && hub.migrateLegacyQuorvexCreditsChat(chat) !== null;
    const model = managed
      ? hub.coerceQuorvexCreditsModel(ownModel)
      : hub.coerceModelForProvider(ownProvider, ownModel);
    const provider = (managed && hub.getProviderForModel(model)) || ownProvider;

    hub.selectModel(provider, model);
    // What stands in for an unreadable chat has nothing to save or commit, and a pick becomes the chat's with its next turn.
    if (picked || isUnwritableChat(chat)) return;
    if (!migrated && chat.provider === provider && chat.model === model) return;
    chat.provider = provider;
    chat.model = model;
    chat.updatedAt = Date.now();
    hub.projectManager.markChatDirty(chat.id);
    hub.chatSync.scheduleChatCommit({ chatId: chat.id, reason: 'provider_metadata_change' });
  }

  private fillComposer(chat: Chat): void {
    const { hub } = this;
    const input = messageInput();
    const draft = hub.getRestorablePromptDraft(chat.id);
    // Writing the same text would still take the styles of the whole page.
    if (input.value !== draft) input.value = draft;
    hub.slashCommandManager.updateForInput(input.value);
    hub.renderComposerImagePreview();
    hub.renderComposerContextUsage(chat);
    hub.updateSendButton();
  }
}
