/** The way of a prompt into its chat's timeline and onto the helper's socket. */

import { isNewChatTitle } from '../../chats/lifecycle/new-chat.ts';
import { findSlashCommand } from '../../composer/slash-commands.ts';
import { accountIdForApiKey } from '../../core/account-key.ts';
import { payerOfChat } from '../../core/accounts.ts';
import type {
  ExecutionSelection,
  SendOptions,
  SentOperation,
  TurnExecution,
  UnsentTurn,
} from '../../core/contracts/conversation.ts';
import { cutText } from '../../core/cut-text.ts';
import { errorMessageOr } from '../../core/errors.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, ImageAttachment, TimelineItem, UserItem } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { describeImageOnlyPrompt } from '../../core/text.ts';
import { saveChangedChat } from '../../timeline/list/saved-changes.ts';
import { settleLeftovers } from '../../timeline/turns/leftovers.ts';
import { isSteerItem, opensTurn } from '../../timeline/turns/turns.ts';
import { isChatScrollPinnedToBottom, scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { measureTimeToFirstWrite, reportTurnStart } from '../telemetry/sent-turns.ts';
import { closeStatus, endTurnHere } from '../turn-closing.ts';
import { describeExecution, findChoice, getExecutionSelection, getShownProvider } from './execution.ts';
import { KEY_CHANGED } from './key-check.ts';
import type { ManagedRuntime } from './managed-runtime.ts';
import type { PromptQueue } from './prompt-queue.ts';
import { dropOutdatedSessions } from './session-resume.ts';
import { buildMessageForChat } from './turn-frame.ts';
import type { TurnRecords } from './turn-records.ts';

export const NOT_CONNECTED = 'Not connected to server';

const NO_KEY = 'Please add your Studio API key in Settings, then send your message again.';

const MAX_TITLE_LENGTH = 50;

function isPrompt(item: TimelineItem): item is UserItem {
  return item.type === 'user';
}

/** A chat that the user hasn't named is named after its first prompt. */
export function titleFromPrompt({ content, images = [] }: Pick<UserItem, 'content' | 'images'>): string {
  const label = content || describeImageOnlyPrompt(images.length);
  const title = cutText(label, MAX_TITLE_LENGTH);
  return title === label ? label : `${title}...`;
}

/**
 * A steer that opens a turn of its own goes below what the turn before had still to say, or that would pass for its answer.
 * Those that wait behind it go along: a late charge names its turn by the index of a message, so none may change.
 */
function moveBelowEarlierTurn(chat: Chat, steer: UserItem): void {
  const timeline = chat.timeline ?? [];
  const start = timeline.indexOf(steer);
  const since = timeline.slice(start);
  const waiting = since.filter((item) => isPrompt(item) && item.isQueued);
  if (!waiting.includes(steer) || since.some((item) => !waiting.includes(item) && opensTurn(item))) return;
  // What is still to be sent is no part of what was compacted.
  const compacted = timeline.slice(start, Math.max(start, chat.codexCompactedTimelineIndex));
  chat.codexCompactedTimelineIndex -= compacted.filter((item) => waiting.includes(item)).length;
  timeline.splice(start, since.length, ...since.filter((item) => !waiting.includes(item)), ...waiting);
}

function readSetupFailure(error: unknown): string {
  return errorMessageOr(error, 'Quorvex runtime setup failed. Please try again.');
}

/** What the user has asked for. Its frame is built as it leaves. */
interface RequestedTurn {
  chat: Chat;
  kind: SentOperation['kind'];
  /** The prompt in the timeline. */
  item: UserItem | null;
  prompt: string;
  images: ImageAttachment[];
  options: SendOptions;
  /** As chosen when the prompt was sent: by the time it leaves, the composer may show another choice. */
  choice: { provider: string; model: string };
}

function resumesCodexThread(frame: UnsentTurn): boolean {
  return Boolean(frame.codex_thread_id) && frame.has_history && !frame.rewind;
}

export class TurnStart {
  constructor(
    private readonly hub: Hub,
    private readonly turns: TurnRecords,
    private readonly queue: PromptQueue,
    private readonly runtime: ManagedRuntime,
  ) {}

  /** True when the prompt is on its way: it was written, or waits for the runtime or for the helper that is coming up. */
  start(
    content: string,
    targetChat: Chat,
    skipAddMessage: boolean,
    images: ImageAttachment[],
    options: SendOptions,
  ): boolean {
    const { hub } = this;
    const prompt = content.trim();
    if (!prompt && images.length === 0) return false;
    const chat = this.findWritableChat(targetChat.id);
    if (!chat || hub.messageEditor.isWritingScripts(chat.id)) return false;
    if (hub.wsManager.isStarting) {
      const isQueued = this.queue.add(chat.id, { ...options, content, images, skipAddMessage });
      this.queue.resume(chat.id);
      return isQueued;
    }
    const { key, choices } = payerOfChat(hub, chat.id);
    if (!key) {
      // A retry: the key may have been removed since the prompt was first sent.
      hub.addErrorMessageToChat(NO_KEY, chat, isOnScreen(hub, chat.id));
      return false;
    }
    // Its rewind becomes final only for a prompt that leaves.
    if (hub.wsManager.takesPrompts) hub.messageEditor.endEditForTurn(chat);
    hub.messageHandler.cancelClaudeMissingSessionRetry(chat.id);

    const kind = images.length === 0 && findSlashCommand(prompt)?.id === 'compact' ? 'compact' : 'turn';
    this.clearStalePlaytest(chat);
    hub.ensureTimelineForChat(chat);
    if (kind === 'compact' || skipAddMessage) settleLeftovers(hub, chat);
    let item: UserItem | null = null;
    if (kind === 'turn') {
      item = skipAddMessage
        ? this.openTurn(chat, options.promptId)
        : this.showPrompt(content, chat, images, options);
    }
    const { provider, model } = findChoice(hub, chat);
    const choice = {
      provider: options.executionProvider ?? provider,
      model: options.executionModel ?? model,
    };
    const request = { chat, kind, item, prompt, images, options, choice } as const;
    this.markRunning(chat, options.submittedAt);
    if (!choices.useQuorvexCredits || !hub.wsManager.takesPrompts) return this.write(request);
    hub.quorvexHarness.warmParser();
    void this.writeWhenReady(request, key);
    return true;
  }

  private findWritableChat(chatId: string): Chat | null {
    const chat = this.hub.store.getChatById(chatId);
    if (!chat) {
      console.warn('[SEND] Target chat no longer exists:', chatId);
      return null;
    }
    if (isUnwritableChat(chat)) {
      // Storage never writes such a chat, so the prompt and its answer would be lost.
      console.warn(`[SEND] ${chatId} can't take a prompt (${chat._storageState})`);
      return null;
    }
    return chat;
  }

  /** No turn runs here, so a playtest of this chat is one whose end was never reported. */
  private clearStalePlaytest(chat: Chat): void {
    const { hub } = this;
    if (!hub.isPlaytestActive() || hub.store.get('activePlaytestChatId') !== chat.id) return;
    console.log('[SEND] Clearing stale playtestActive flag');
    hub.clearPlaytestState('stale panel in send');
  }

  private showPrompt(
    content: string,
    chat: Chat,
    images: ImageAttachment[],
    options: SendOptions,
  ): UserItem | null {
    const { hub } = this;
    const text = options.displayContent?.trim() || content;
    const bubbleVariant = options.userBubbleVariant?.trim() || undefined;
    const added = hub.messageRenderer.addToTimeline(
      {
        id: options.promptId,
        type: 'user',
        content: text,
        images,
        ...(bubbleVariant && { bubbleVariant }),
        ...(bubbleVariant === 'steer' && { startedTurn: true }),
      },
      chat,
    );
    const item = added?.type === 'user' ? added : null;
    const isFirst = chat.timeline?.filter(isPrompt).length === 1;
    if (isFirst && isNewChatTitle(chat.title)) chat.title = titleFromPrompt({ content: text, images });
    if (!item || !isOnScreen(hub, chat.id)) return item;
    hub.messageRenderer.appendPromptElement(item);
    if (!options.startsByItself) scrollChatMessagesToEnd({ force: true });
    return item;
  }

  private markRunning(chat: Chat, submittedAt = 0): void {
    const { hub } = this;
    hub.startProcessingChat(chat.id);
    if (submittedAt > 0) hub.processingStartedAt.set(chat.id, submittedAt);
    chat.hasOpenTurn = true;
    hub.projectManager.markChatDirty(chat.id);
  }

  /** A steer that the helper turned away is sent as a request of its own: from now on it opens a turn. */
  private openTurn(chat: Chat, promptId: string | undefined): UserItem | null {
    const prompts = chat.timeline?.filter(isPrompt) ?? [];
    const prompt = prompts.find(({ id }) => id === promptId) ?? prompts.at(-1) ?? null;
    if (prompt && isSteerItem(prompt)) {
      const { hub } = this;
      prompt.startedTurn = true;
      moveBelowEarlierTurn(chat, prompt);
      delete prompt.isQueued;
      // The turn before ends above it, and folds its steps.
      saveChangedChat(hub, chat.id, () =>
        hub.messageRenderer.render({ scrollToBottom: isChatScrollPinnedToBottom() }),
      );
    }
    return prompt;
  }

  /** Called only once the request has left: a turn that never leaves must not cost the chat its session. */
  private noteExecution(chat: Chat, selection: ExecutionSelection, { providerChanged }: TurnExecution): void {
    const { provider, model } = selection;
    const shownProvider = getShownProvider(this.hub, selection);
    dropOutdatedSessions(chat, provider, providerChanged ?? false);
    if (chat.provider !== shownProvider || chat.model !== model) {
      chat.provider = shownProvider;
      chat.model = model;
      this.noteProviderChange(chat);
    }
    this.hub.projectManager.markChatDirty(chat.id);
  }

  private noteProviderChange(chat: Chat): void {
    chat.updatedAt = Date.now();
    this.hub.chatSync.scheduleChatCommit({ chatId: chat.id, reason: 'provider_metadata_change' });
    if (isOnScreen(this.hub, chat.id)) this.hub.renderProjectList();
  }

  /** The chat counts as running meanwhile. Whatever ends its turn ends the wait, and nothing is sent. */
  private async writeWhenReady(request: RequestedTurn, key: string): Promise<void> {
    const { hub } = this;
    const { chat } = request;
    const record = this.turns.of(chat.id);
    const wait = new AbortController();
    record.runtimeWait = wait;
    const failure = await this.runtime
      .ensureManagedCodexRuntimeReady(chat, wait.signal)
      .then(() => null, readSetupFailure);
    if (wait.signal.aborted || !hub.store.getChatById(chat.id)) return;
    record.runtimeWait = null;
    // The old key is no longer the user's to spend, and the new one may lead into another game.
    const hasOtherKey = payerOfChat(hub, chat.id).key !== key;
    if (failure !== null || hasOtherKey) endTurnHere(hub, chat.id, 'unsent', failure ?? KEY_CHANGED);
    else this.write(request);
  }

  private write(request: RequestedTurn): boolean {
    const { hub } = this;
    const { chat, kind, item, prompt, images, options, choice } = request;
    const account = payerOfChat(hub, chat.id);
    const { useQuorvexCredits } = account.choices;
    if (useQuorvexCredits && hub.migrateLegacyQuorvexCreditsChat(chat)) this.noteProviderChange(chat);
    const selection = getExecutionSelection(hub, useQuorvexCredits, choice.provider, choice.model);
    const execution = describeExecution(hub, chat, selection);
    const prompts = chat.timeline?.filter(isPrompt) ?? [];
    const record = this.turns.of(chat.id);
    const frame = buildMessageForChat(hub, chat, {
      account,
      prompt: kind === 'compact' ? '/compact' : prompt,
      messageIndex: (item && prompts.indexOf(item) + 1) || prompts.length,
      images,
      execution,
      rewind: record.pendingRewind,
    });
    if (options.contentWhenResumed && resumesCodexThread(frame)) {
      frame.prompt = options.contentWhenResumed;
      frame.images = undefined;
    }
    hub.beginTurnActionCost(chat.id, useQuorvexCredits);
    reportTurnStart(hub, frame);

    const clientSentAtMs = this.turns.nextStamp();
    const stamped = { ...frame, client_sent_at_ms: clientSentAtMs };
    const sent = hub.wsManager.send(
      kind === 'compact' ? { ...stamped, type: 'compact', prompt: '/compact' } : stamped,
    );
    if (!sent) {
      // The prompt stays in the timeline, with the reason why nobody answers it.
      endTurnHere(hub, chat.id, 'unsent', NOT_CONNECTED);
      return false;
    }
    measureTimeToFirstWrite(hub, frame, clientSentAtMs);
    const operation: SentOperation = {
      id: `${chat.id}:${clientSentAtMs}`,
      kind,
      provider: frame.provider,
      model: frame.model,
      useQuorvexCredits: frame.use_quorvex_credits,
      clientSentAtMs,
      accountId: accountIdForApiKey(frame.api_key),
    };
    record.inFlightOp = operation;
    record.lastSentOp = operation;
    record.pendingCodexCompact = kind === 'compact' && frame.provider === 'codex';
    record.pendingRewind = false;
    this.noteExecution(chat, selection, execution);
    hub.messageHandler.invalidateClaudeFreshSessionAction(chat.id);
    this.showActivity(chat, kind);
    return true;
  }

  private showActivity(chat: Chat, kind: SentOperation['kind']): void {
    if (kind === 'compact') {
      closeStatus(this.hub, chat.id);
      this.hub.beginCompactionInChat(chat.id);
    } else this.hub.saveStatusToChat(chat.id, 'Thinking');
  }
}
