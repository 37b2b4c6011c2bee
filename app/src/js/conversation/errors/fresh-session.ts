/** Claude Code has lost the chat's conversation: the chat goes on in a new one, once by itself. */
import { ChatMap } from '../../core/chat-map.ts';
import type { ExecutionSelection, SentOperation } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, ErrorItem, TimelineItem } from '../../core/records.ts';
import { NOTE_TITLE } from '../../models/status-pages.ts';
import { saveChangedChat } from '../../timeline/list/saved-changes.ts';
import type { OwedResends } from './owed-resends.ts';
import { clearClaudeSessionState, getFreshSessionResendSelection } from './resend.ts';

const CLAUDE_MISSING_SESSION_TEXT = "Claude's saved conversation for this chat is missing or unreadable.";
const CLAUDE_MISSING_SESSION_NOTE =
  "Quorvex is continuing in a fresh Claude session and re-sending this chat's history.";
const CLAUDE_MISSING_SESSION_COMPACT_NOTE =
  "Nothing was lost from this chat. Your next message continues in a fresh Claude session with this chat's history re-sent.";

const claudeMissingSessionRetryDelayMs = 1500;

export function isFreshSessionCard(item: TimelineItem | undefined): item is ErrorItem {
  return item?.type === 'error' && item.cta === 'claude_fresh_session';
}

function findClaudeFreshSessionCard(timeline: readonly TimelineItem[], opId: string): ErrorItem | undefined {
  return timeline.filter(isFreshSessionCard).findLast(({ freshSessionOp }) => freshSessionOp?.id === opId);
}

/**
 * The card must exist, carry its request and not be stale; then nothing may have been sent since,
 * and a resend now must use the provider, model and payment of the failed request.
 */
export function isClaudeFreshSessionActionReady(hub: Hub, chat: Chat, opId: string): boolean {
  const timeline = chat.timeline ?? [];
  const card = findClaudeFreshSessionCard(timeline, opId);
  if (!card?.freshSessionOp || card.freshSessionStale) return false;
  // A known last request decides alone. Otherwise any user, assistant or emit item after the card
  // counts as the chat having moved on; the slice includes the card itself, but its type is
  // 'error'.
  const lastSent = hub.messageSender.getLastSentOp(chat.id);
  // After a reload only the timeline can tell.
  const isSuperseded = lastSent
    ? lastSent.id !== opId
    : timeline.slice(timeline.indexOf(card)).some(({ type }) => ['user', 'assistant', 'emit'].includes(type));
  const failed = card.freshSessionOp;
  // A failed request without a recorded model accepts any model, while a missing credit choice
  // counts as false.
  const isAsItFailed = ({ provider, model, useQuorvexCredits }: ExecutionSelection) =>
    provider === failed.provider &&
    (!failed.model || model === failed.model) &&
    useQuorvexCredits === (failed.useQuorvexCredits === true);
  return !isSuperseded && isAsItFailed(getFreshSessionResendSelection(hub, chat));
}

export function invalidateClaudeFreshSessionAction(hub: Hub, chatId: string): void {
  const cards = hub.store.getChatById(chatId)?.timeline?.filter(isFreshSessionCard) ?? [];
  // This also holds for an empty list, so an unknown chat or one without cards is not saved.
  if (cards.every(({ freshSessionStale }) => freshSessionStale)) return;
  for (const card of cards) card.freshSessionStale = true;
  saveChangedChat(hub, chatId, () => hub.messageRenderer.refreshClaudeFreshSessionButtons());
}

/**
 * The two maps are released at different times. Any ended turn drops the noted line, but only a
 * turn that ends with 'done' gives the chat its automatic resend back, so a resend that fails the
 * same way can't start another.
 */
export class FreshSessionRecovery {
  /** By the request in whose course Claude Code printed that the conversation is missing. */
  private readonly claudeMissingSessionStderrByChat: ChatMap<{ opId: string | undefined; text: string }>;
  /** Chats that have had their one resend since their last finished turn. */
  private readonly claudeMissingSessionRetryByChat: ChatMap<true>;

  constructor(
    private readonly hub: Hub,
    private readonly owedResends: OwedResends,
  ) {
    this.claudeMissingSessionStderrByChat = new ChatMap(hub);
    this.claudeMissingSessionRetryByChat = new ChatMap(hub);
    hub.store.turns.onEnded(({ chatId, reason }) => {
      this.claudeMissingSessionStderrByChat.delete(chatId);
      if (reason !== 'done') return;
      this.claudeMissingSessionRetryByChat.delete(chatId);
      invalidateClaudeFreshSessionAction(hub, chatId);
    });
  }

  noteEarlyLine(chatId: string, text: string): void {
    console.log('[CLAUDE] Missing-conversation stderr before the terminal error; waiting for it:', chatId);
    // The request in flight is recorded with the line, so that a later failure of another request
    // doesn't pick it up. A newer line replaces the older one.
    this.claudeMissingSessionStderrByChat.set(chatId, {
      opId: this.hub.messageSender.getInFlightOp(chatId)?.id,
      text,
    });
  }

  findEarlyLine(chatId: string, request: SentOperation | null): string | null {
    const line = this.claudeMissingSessionStderrByChat.get(chatId);
    // A line noted with no request in flight fits any request, even null. One noted under request
    // "a" fits only "a". Reading doesn't remove it; the end of the turn does.
    return line && (line.opId === undefined || line.opId === request?.id) ? line.text : null;
  }

  /** `nothingRan`: the helper vouches that the request changed nothing, so that it may be sent again unasked. */
  handleClaudeMissingSession(chat: Chat, request: SentOperation | null, nothingRan: boolean): void {
    const { hub } = this;
    // The session is dropped here and on the helper's side before the check for a second report,
    // so this happens for every report.
    clearClaudeSessionState(hub, chat);
    hub.wsManager.send({ type: 'delete_session', session_id: chat.id });
    const last = chat.timeline?.at(-1);
    // A failure that is reported twice gets one card; its second report finds no request in flight.
    if (isFreshSessionCard(last) && (!request || last.freshSessionOp?.id === request.id)) return;
    // Older cards must go stale before the new one is added, or the new card would be marked along
    // with them.
    invalidateClaudeFreshSessionAction(hub, chat.id);

    const onScreen = isOnScreen(hub, chat.id);
    // A failed compaction gets a plain error without the resend action, and nothing is scheduled;
    // the user's next message starts the fresh session.
    if (request?.kind === 'compact') {
      hub.addErrorMessageToChat(CLAUDE_MISSING_SESSION_TEXT, chat, onScreen, {
        noteTitle: NOTE_TITLE,
        noteMessage: CLAUDE_MISSING_SESSION_COMPACT_NOTE,
      });
      return;
    }
    // The scheduling call stands last because it has an effect: it runs only for a known request
    // that changed nothing. It comes before the card because its result decides whether the note
    // announces a resend.
    const isAutomatic =
      request !== null && nothingRan && this.scheduleClaudeMissingSessionRetry(chat.id, request.id);
    // The card carries its action even when a resend is scheduled. Without a request there is no
    // id to look it up by, so the action never becomes ready.
    hub.addErrorMessageToChat(CLAUDE_MISSING_SESSION_TEXT, chat, onScreen, {
      cta: 'claude_fresh_session',
      noteTitle: NOTE_TITLE,
      noteMessage: isAutomatic ? CLAUDE_MISSING_SESSION_NOTE : undefined,
      freshSessionOp: request
        ? {
            id: request.id,
            provider: request.provider,
            model: request.model,
            useQuorvexCredits: request.useQuorvexCredits,
          }
        : undefined,
    });
  }

  /** False when the user has to ask for it. */
  private scheduleClaudeMissingSessionRetry(chatId: string, opId: string): boolean {
    const { hub } = this;
    if (this.claudeMissingSessionRetryByChat.has(chatId)) return false;
    const isOwed = this.owedResends.owe(chatId, {
      reason: 'missing_session',
      delayMs: claudeMissingSessionRetryDelayMs,
      // The connection is looked at when the delay is over, not when the resend is scheduled.
      // Returning null ends the wait, so there is no further attempt.
      send() {
        if (hub.wsManager.state === 'open') hub.continueClaudeInFreshSession({ chatId, opId });
        return null;
      },
    });
    // Marked only once the resend is accepted, so a refusal, for instance because another chat is
    // open, doesn't use up the one retry. A resend cancelled later still counts as used.
    if (isOwed) this.claudeMissingSessionRetryByChat.set(chatId, true);
    return isOwed;
  }
}
