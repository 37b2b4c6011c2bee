/** The way of a prompt into its chat's timeline and onto the helper's socket. */

import { isNewChatTitle } from '../../chats/lifecycle/new-chat.ts';
import { findSlashCommand } from '../../composer/slash-commands.ts';
import { accountOfChat, isKnown, type KnownAccount } from '../../core/accounts.ts';
import type {
  ExecutionSelection,
  SendOptions,
  SentOperation,
  UnsentTurn,
} from '../../core/contracts/conversation.ts';
import { cutText } from '../../core/cut-text.ts';
import { errorMessageOr } from '../../core/errors.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, ImageAttachment, TimelineItem, UserItem } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { describeImageOnlyPrompt } from '../../core/text.ts';
import { isKeyRefused } from '../../setup/sign-in/api-validation.ts';
import { saveChangedChat } from '../../timeline/list/saved-changes.ts';
import { settleLeftovers } from '../../timeline/turns/leftovers.ts';
import { isSteerItem } from '../../timeline/turns/turns.ts';
import { isChatScrollPinnedToBottom, scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { measureTimeToFirstWrite, reportTurnStart } from '../telemetry/sent-turns.ts';
import { closeStatus, endTurnHere } from '../turn-closing.ts';
import { describeExecution, findChoice, getExecutionSelection, getShownProvider } from './execution.ts';
import { KEY_REFUSED } from './key-check.ts';
import type { ManagedRuntime } from './managed-runtime.ts';
import { returnPromptToComposer } from './return-prompt.ts';
import { dropOutdatedSessions } from './session-resume.ts';
import { buildMessageForChat, instructionsFor } from './turn-frame.ts';
import type { TurnRecords } from './turn-records.ts';

export const NOT_CONNECTED = 'Not connected to server';

const NO_KEY = 'Please add your Studio API key in Settings, then send your message again.';
const KEY_CHANGED =
  'Your API key changed while this message was waiting, so it was not sent. Please send it again.';
const CHOICES_UNKNOWN =
  "Quorvex could not load this account's settings, so it doesn't know who pays for this message. Choose Quorvex Credits or My subscription in the model menu, then send it again.";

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
function moveBelowEarlierTurn(chat: Chat, steer: UserItem): boolean {
  const timeline = chat.timeline ?? [];
  const start = timeline.indexOf(steer);
  const waiting = timeline.slice(start).filter(isPrompt);
  const isMovable = waiting.every(({ isQueued }) => isQueued);
  if (!isMovable || timeline.length - start === waiting.length) return false;
  const boundary = chat.codexCompactedTimelineIndex;
  chat.codexCompactedTimelineIndex -= timeline
    .slice(start, Math.max(start, boundary))
    .filter(isPrompt).length;
  timeline.splice(
    start,
    timeline.length,
    ...timeline.slice(start).filter((item) => !isPrompt(item)),
    ...waiting,
  );
  return true;
}

function readSetupFailure(error: unknown): string {
  return errorMessageOr(error, 'Quorvex runtime setup failed. Please try again.');
}

/** What the user has asked for, before it is known on what it runs. */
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

/** A request that is ready to be written. */
interface PreparedTurn {
  request: RequestedTurn;
  chat: Chat;
  kind: SentOperation['kind'];
  frame: UnsentTurn;
  selection: ExecutionSelection;
  providerChanged: boolean;
}

function resumesCodexThread(frame: UnsentTurn): boolean {
  return Boolean(frame.codex_thread_id) && frame.has_history && !frame.rewind;
}

/** The user may switch the route while a turn waits for what the other one needs. */
function isAsChosen(frame: UnsentTurn, { choices }: KnownAccount): boolean {
  return (
    frame.use_quorvex_credits === choices.useQuorvexCredits && frame.auto_playtest === choices.autoPlaytest
  );
}

export class TurnStart {
  constructor(
    private readonly hub: Hub,
    private readonly turns: TurnRecords,
    private readonly runtime: ManagedRuntime,
  ) {}

  /** True when the turn runs: its chat is marked processing, and its frame is written or waits for the runtime. */
  start(
    content: string,
    target: Chat,
    isInTimeline: boolean,
    images: ImageAttachment[],
    options: SendOptions,
  ): boolean {
    const { hub } = this;
    const prompt = options.transportContent?.trim() || content.trim();
    if (!prompt && images.length === 0) return false;
    const chat = this.findWritableChat(target.id);
    if (!chat || hub.messageEditor.isWritingScripts(chat.id)) return false;
    hub.messageEditor.endEditForTurn(chat);
    hub.messageHandler.cancelClaudeMissingSessionRetry(chat.id);

    const kind = images.length === 0 && findSlashCommand(prompt)?.id === 'compact' ? 'compact' : 'turn';
    this.clearStalePlaytest(chat);
    hub.ensureTimelineForChat(chat);
    const titleBefore = chat.title;
    if (kind === 'compact' || isInTimeline) settleLeftovers(hub, chat);
    let item: UserItem | null = null;
    if (kind === 'turn') {
      item = isInTimeline
        ? this.openTurn(chat, options.promptId)
        : this.showPrompt(content, chat, images, options);
    }
    const account = accountOfChat(hub, chat.id);
    const { provider, model } = findChoice(hub, chat);
    const choice = {
      provider: options.executionProvider ?? provider,
      model: options.executionModel ?? model,
    };
    const request = { chat, kind, item, prompt, images, options, choice } as const;
    if (isKnown(account)) return this.sendUnder(account, request);
    this.markRunning(chat, options.submittedAt);
    if (!account.key) {
      // A retry or a queued prompt: the key may have been removed since the composer asked for it.
      endTurnHere(hub, chat.id, 'unsent', NO_KEY);
      return false;
    }
    const isReturnable = kind === 'turn' && !isInTimeline;
    void this.sendOnceKnown(account.key, request, isReturnable ? titleBefore : null);
    return true;
  }

  private sendUnder(account: KnownAccount, request: RequestedTurn): boolean {
    const { hub } = this;
    const { chat, kind, item, prompt, images, options, choice } = request;
    const { useQuorvexCredits } = account.choices;
    if (useQuorvexCredits && hub.migrateLegacyQuorvexCreditsChat(chat)) this.noteProviderChange(chat);
    const selection = getExecutionSelection(hub, useQuorvexCredits, choice.provider, choice.model);
    const execution = describeExecution(hub, chat, selection);
    const prompts = chat.timeline?.filter(isPrompt) ?? [];
    const frame = buildMessageForChat(hub, chat, {
      account,
      prompt: kind === 'compact' ? '/compact' : prompt,
      messageIndex: (item && prompts.indexOf(item) + 1) || prompts.length,
      images,
      execution,
      rewind: this.turns.of(chat.id).rewindWanted,
    });
    if (options.contentWhenResumed && resumesCodexThread(frame)) {
      frame.prompt = options.contentWhenResumed;
      frame.images = undefined;
    }
    const turn: PreparedTurn = {
      request,
      chat,
      kind,
      frame,
      selection,
      providerChanged: execution.providerChanged ?? false,
    };
    hub.projectManager.markChatDirty(chat.id);
    this.markRunning(chat, options.submittedAt);
    hub.beginTurnActionCost(chat.id, useQuorvexCredits);
    reportTurnStart(hub, frame);
    if (!useQuorvexCredits) return this.write(turn);
    hub.quorvexHarness.warmParser();
    void this.writeWhenReady(turn);
    return true;
  }

  /**
   * An account that was never seen may have turned the managed route off, or on. The chat counts as running meanwhile.
   * `titleBefore` is that of a chat whose prompt goes back to the composer when the edge doesn't answer.
   */
  private async sendOnceKnown(
    key: string,
    request: RequestedTurn,
    titleBefore: string | null,
  ): Promise<void> {
    const { hub } = this;
    const { chat, images } = request;
    if (isOnScreen(hub, chat.id)) hub.showStatus('Thinking');
    const record = this.turns.of(chat.id);
    const wait = new AbortController();
    record.runtimeWait = wait;
    await hub.settings.learnChoices(key, wait.signal);
    if (wait.signal.aborted || !hub.store.getChatById(chat.id)) return;
    record.runtimeWait = null;

    const account = accountOfChat(hub, chat.id);
    if (account.key === key && isKnown(account)) {
      this.sendUnder(account, request);
      return;
    }
    const prompt = chat.timeline?.findLast(isPrompt);
    const whyUnknown = isKeyRefused(key) ? KEY_REFUSED : CHOICES_UNKNOWN;
    endTurnHere(hub, chat.id, 'unsent', account.key === key ? whyUnknown : KEY_CHANGED);
    // An edit that is open again has the prompt.
    if (titleBefore === null || !prompt || hub.messageEditor.isEditing(chat)) return;
    const timeline = chat.timeline ?? [];
    // Of the turn only the reason stays.
    const start = timeline.indexOf(prompt);
    chat.timeline = timeline.filter(({ type }, index) => index < start || type === 'error');
    // The user may have named the chat meanwhile.
    if (chat.title === titleFromPrompt(prompt)) chat.title = titleBefore;
    saveChangedChat(hub, chat.id, () => hub.messageRenderer.render({ resetChunk: true }));
    hub.renderProjectList();
    returnPromptToComposer(hub, chat, request.prompt, images);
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
    // What the application has worded itself is no loss.
    if (item && !options.displayContent) chat.waitingPromptId = item.id;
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
  }

  /** A steer that the helper turned away is sent as a request of its own: from now on it opens a turn. */
  private openTurn(chat: Chat, promptId: string | undefined): UserItem | null {
    const prompts = chat.timeline?.filter(isPrompt) ?? [];
    const prompt = prompts.find(({ id }) => id === promptId) ?? prompts.at(-1) ?? null;
    if (prompt && isSteerItem(prompt)) {
      const { hub } = this;
      prompt.startedTurn = true;
      const hasMoved = moveBelowEarlierTurn(chat, prompt);
      delete prompt.isQueued;
      saveChangedChat(hub, chat.id, () => {
        if (hasMoved) hub.messageRenderer.render({ scrollToBottom: isChatScrollPinnedToBottom() });
      });
    }
    return prompt;
  }

  /** Called only once the request has left: a turn that never leaves must not cost the chat its session. */
  private noteExecution({ chat, selection, providerChanged }: PreparedTurn): void {
    const { provider, model } = selection;
    const shownProvider = getShownProvider(this.hub, selection);
    dropOutdatedSessions(chat, provider, providerChanged);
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
  private async writeWhenReady(turn: PreparedTurn): Promise<void> {
    const { chat, selection } = turn;
    const record = this.turns.of(chat.id);
    const wait = new AbortController();
    record.runtimeWait = wait;
    const { starting } = this.hub.wsManager;
    if (starting && isOnScreen(this.hub, chat.id)) this.hub.showStatus('Thinking');
    const runtime = selection.useQuorvexCredits
      ? this.runtime.ensureManagedCodexRuntimeReady(chat, wait.signal)
      : null;
    const failure = await Promise.all([starting, runtime]).then(() => null, readSetupFailure);
    if (wait.signal.aborted || !this.hub.store.getChatById(chat.id)) return;
    record.runtimeWait = null;
    // The old key is no longer the user's to spend, and the new one may lead into another game.
    const account = accountOfChat(this.hub, chat.id);
    const hasOtherKey = account.key !== turn.frame.api_key;
    if (failure || hasOtherKey) endTurnHere(this.hub, chat.id, 'unsent', failure ?? KEY_CHANGED);
    else if (isKnown(account) && !isAsChosen(turn.frame, account)) this.sendUnder(account, turn.request);
    // Only a connected helper tells in which form it takes skills.
    else this.write({ ...turn, frame: { ...turn.frame, ...instructionsFor(this.hub, chat) } });
  }

  private write(turn: PreparedTurn): boolean {
    const { hub } = this;
    const { chat, kind, frame } = turn;
    if (hub.wsManager.starting) {
      void this.writeWhenReady(turn);
      return true;
    }
    const record = this.turns.of(chat.id);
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
    delete chat.waitingPromptId;
    chat.hasOpenTurn = true;
    measureTimeToFirstWrite(hub, frame, clientSentAtMs);
    const operation: SentOperation = {
      id: `${chat.id}:${clientSentAtMs}`,
      kind,
      provider: frame.provider,
      model: frame.model,
      useQuorvexCredits: frame.use_quorvex_credits,
      clientSentAtMs,
    };
    record.inFlight = operation;
    record.lastSent = operation;
    record.compactsCodex = kind === 'compact' && frame.provider === 'codex';
    record.rewindWanted = false;
    this.noteExecution(turn);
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
