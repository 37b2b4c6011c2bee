/**
 * Tells a screen reader which chat has come up, and how turns have ended. The steps and notes of a turn pass in silence,
 * and its errors are read out as they come.
 */
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { TimelineItem } from '../../core/records.ts';
import type { TurnEnded, TurnEndReason } from '../../core/turn-events.ts';
import { afterPaint } from '../../ui/after-paint.ts';
import { readAloud, speak } from '../../ui/speak.ts';
import { formatMessage } from '../message-formatter.ts';
import { itemsOfRunningTurn } from '../turns/turns.ts';
import { COMPACTION_DONE_TEXT } from './constants.ts';
import { isFooterReplyItem, isTurnSeparatorWorkItem } from './item-rules.ts';

/** The text of a reply without the signs of its Markdown. */
const readReply = (text: string) =>
  readAloud(new DOMParser().parseFromString(formatMessage(text), 'text/html').body);

const isOutcome = (item: TimelineItem) =>
  item.type === 'error' || isFooterReplyItem(item) || isTurnSeparatorWorkItem(item);

/** Empty for an end that needs no words of its own. */
export function describeTurnEnd(
  turn: readonly TimelineItem[],
  { reason, request }: Pick<TurnEnded, 'reason' | 'request'>,
): string {
  // The turn of an approval makes way for the one that carries out the plan.
  const isApproval = turn.some((item) => item.type === 'plan_review' && item.status === 'approved');
  if (reason === 'stopped') return isApproval ? '' : 'Quorvex has stopped.';
  if (reason !== 'done') return '';
  if (request?.kind === 'compact') return COMPACTION_DONE_TEXT;
  // Some agents report a failure in words and then end as usual. The error has been read out.
  if (turn.findLast(isOutcome)?.type === 'error') return '';
  const answer = turn.findLast(isFooterReplyItem);
  return answer ? `Quorvex has answered: ${readReply(answer.content)}` : 'Quorvex has finished.';
}

/** For the ends that need the user, in a chat that isn't on screen. Others see the marks in the sidebar. */
const ENDS_ELSEWHERE: Partial<Record<TurnEndReason, string>> = {
  done: 'Quorvex has finished.',
  error: 'Quorvex has met an error.',
  disconnected: 'The connection was lost.',
};

export function speakTurnEnds(hub: Hub): void {
  hub.store.turns.onEnded((end) => {
    const chat = hub.store.getChatById(end.chatId);
    if (!chat) return;
    if (!isOnScreen(hub, end.chatId)) {
      const text = ENDS_ELSEWHERE[end.reason];
      if (text) speak(`${chat.title}: ${text}`);
      return;
    }
    // The next prompt may leave at once.
    const turn = itemsOfRunningTurn(chat.timeline ?? []);
    // Who sees the end needn't wait until a long answer is ready to be read out.
    afterPaint(() => {
      const text = describeTurnEnd(turn, end);
      if (text) speak(text);
    });
  });
}

/** A shortcut opens another chat behind the keyboard's back. The name of a row or tab was read before it was pressed. */
export function speakOpenedChats(hub: Hub): void {
  hub.store.subscribe('activeChatId', () => {
    const chat = hub.store.getActiveChat();
    if (chat && !document.activeElement?.closest('.chat-item, .tab')) speak(chat.title);
  });
}
