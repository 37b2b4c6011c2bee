/** Which of a chat's requests a retry would send again: always its newest, a turn's or a compact's. */
import type { ErrorItem, TimelineItem, UserItem } from '../../core/records.ts';
import { isReplyItem, opensTurn, type Timeline } from './turns.ts';

interface NewestRequest {
  prompt: UserItem | null;
  /** A compact leaves no prompt of its own. */
  isFailedCompact: boolean;
  /** The items below the prompt. */
  since: Timeline;
}

function isPrompt(item: TimelineItem | undefined): item is UserItem {
  return item?.type === 'user';
}

export function findNewestRequest(timeline: Timeline): NewestRequest {
  const index = timeline.findLastIndex(opensTurn);
  const since = timeline.slice(index + 1);
  const lastCompact = since.findLast(
    (item) => item.type === 'compaction' || (item.type === 'error' && item.failedCompact),
  );
  const prompt = timeline[index];
  return { prompt: isPrompt(prompt) ? prompt : null, isFailedCompact: lastCompact?.type === 'error', since };
}

/** Whether a retry would send again the request that this card tells of, and that request still needs one. */
export function canRetry(card: ErrorItem, timeline: Timeline): boolean {
  const { prompt, isFailedCompact } = findNewestRequest(timeline);
  const cardIndex = timeline.indexOf(card);
  // Earlier versions noted no prompt.
  const failedId = card.promptId ?? timeline.slice(0, cardIndex).findLast(opensTurn)?.id;
  const outcome = timeline
    .slice(cardIndex + 1)
    .findLast((item) => item.type === 'error' || isReplyItem(item));
  const wasAnswered = outcome !== undefined && outcome.type !== 'error';
  return failedId === prompt?.id && Boolean(card.failedCompact) === isFailedCompact && !wasAnswered;
}
