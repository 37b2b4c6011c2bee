/** Guards against items that arrive twice. */
import type { ImageAttachment, NewTimelineItem, UserItem } from '../../core/records.ts';
import type { Timeline } from '../turns/turns.ts';
import { isPlanModeStatus } from './item-rules.ts';

const DUPLICATE_PROMPT_MS = 5000;
const DUPLICATE_PLAN_STATUS_MS = 4000;

/** This many characters of a picture's data tell it from another of its size. */
const COMPARED_IMAGE_DATA = 64;

type Images = readonly ImageAttachment[] | undefined;
type NewUserItem = Omit<UserItem, 'id' | 'timestamp'>;

function imageKey(image: ImageAttachment | undefined): string {
  const data = typeof image?.data === 'string' ? image.data : '';
  return `${image?.mime_type ?? ''} ${data.length} ${data.slice(0, COMPARED_IMAGE_DATA)}`;
}

export function userImagesMatch(images: Images, others: Images): boolean {
  const some = Array.isArray(images) ? images : [];
  const rest = Array.isArray(others) ? others : [];
  return (
    some.length === rest.length && some.every((image, index) => imageKey(image) === imageKey(rest[index]))
  );
}

/** Neither another prompt nor the rows of work under way answer a prompt. Everything else does. */
const NO_ANSWER_TYPES: ReadonlySet<string> = new Set(['user', 'status', 'thinking']);

/** One prompt that is added twice. Once it is answered or its turn is over, the same words are another prompt. */
export function isDuplicatePrompt(
  timeline: Timeline,
  item: NewUserItem,
  now: number,
  lastTurnEnd = 0,
): boolean {
  const answer = timeline.findLastIndex(({ type }) => !NO_ANSWER_TYPES.has(type));
  return timeline
    .slice(answer + 1)
    .some(
      (earlier) =>
        earlier.type === 'user' &&
        earlier.timestamp > lastTurnEnd &&
        now - earlier.timestamp < DUPLICATE_PROMPT_MS &&
        earlier.content === item.content &&
        userImagesMatch(earlier.images, item.images),
    );
}

export function isRepeatedPlanStatus(timeline: Timeline, item: NewTimelineItem, now: number): boolean {
  if (item.type !== 'assistant' || !isPlanModeStatus(item.content)) return false;
  const text = item.content.trim();
  return timeline.some(
    (earlier) =>
      earlier.type === 'assistant' &&
      now - earlier.timestamp < DUPLICATE_PLAN_STATUS_MS &&
      earlier.content.trim() === text,
  );
}
