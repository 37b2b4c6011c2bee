/**
 * Tells a screen reader how a turn on screen has ended. Its steps and notes pass in silence, and its errors are read out
 * as they come.
 */
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { TimelineItem } from '../../core/records.ts';
import type { TurnEnded } from '../../core/turn-events.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { speak } from '../../ui/speak.ts';
import { formatMessage } from '../message-formatter.ts';
import { itemsOfRunningTurn } from '../turns/turns.ts';
import { COMPACTION_DONE_TEXT } from './constants.ts';
import { isFooterReplyItem } from './item-rules.ts';

const BLOCKS = 'p, li, pre, tr, td, th, br, h1, h2, h3, h4, h5, h6';

/** The text of a reply without the signs of its Markdown. */
function readAloud(text: string): string {
  const answer = el('div', {}, fromMarkup(formatMessage(text)));
  for (const block of answer.querySelectorAll(BLOCKS)) block.after('\n');
  return answer.textContent.trim();
}

export function describeTurnEnd(
  timeline: readonly TimelineItem[],
  { reason, request }: Pick<TurnEnded, 'reason' | 'request'>,
): string {
  if (reason === 'stopped') return 'Quorvex has stopped.';
  if (reason !== 'done') return '';
  if (request?.kind === 'compact') return COMPACTION_DONE_TEXT;
  const answer = itemsOfRunningTurn(timeline).findLast(isFooterReplyItem);
  return answer ? `Quorvex has answered: ${readAloud(answer.content)}` : 'Quorvex has finished.';
}

export function speakTurnEnds(hub: Hub): void {
  hub.store.turns.onEnded((end) => {
    const chat = isOnScreen(hub, end.chatId) ? hub.store.getActiveChat() : null;
    const text = describeTurnEnd(chat?.timeline ?? [], end);
    if (chat && text) speak(text);
  });
}
