/** The reasoning items of a timeline: read from frames, merged part by part, named. */

import type { ThinkingUpdate } from '../../core/contracts/timeline.ts';
import { cutText } from '../../core/cut-text.ts';
import { replaceHtmlComments } from '../../core/html-comments.ts';
import { isRecord } from '../../core/outside-values.ts';
import type { Chat, NewTimelineItem, ThinkingItem } from '../../core/records.ts';
import { formatDuration } from '../../core/text.ts';
import { opensTurn, type Timeline } from '../turns/turns.ts';

/** Items are serialised with every save of their chat. */
export const THINKING_TEXT_CAP = 20_000;
export const THINKING_MAX_PARTS = 64;

const MIN_TITLED_DURATION_MS = 1000;
const PREVIEW_LENGTH = 240;

/** Null for a payload that is none of ours; it is dropped. */
export function normalizeThinkingContent(content: unknown): ThinkingUpdate | null {
  if (!isRecord(content) || typeof content.item_id !== 'string' || typeof content.text !== 'string')
    return null;
  const itemId = content.item_id.trim();
  const summaryIndex = Math.max(0, Math.trunc(Number(content.summary_index ?? 0)));
  // Summaries use empty comments as section breaks.
  const text = cutText(replaceHtmlComments(content.text, ' ').trim(), THINKING_TEXT_CAP);
  if (!itemId || !Number.isFinite(summaryIndex) || !text) return null;
  return { itemId, summaryIndex, text, completed: content.completed === true };
}

/** Only the running turn is searched: an id never reaches back into an earlier one. */
function findInRunningTurn(
  timeline: Timeline,
  matches: (item: ThinkingItem) => boolean,
): ThinkingItem | null {
  for (let index = timeline.length - 1; index >= 0; index -= 1) {
    const item = timeline[index];
    if (!item || opensTurn(item)) return null;
    if (item.type === 'thinking' && matches(item)) return item;
  }
  return null;
}

type NewThinkingItem = Extract<NewTimelineItem, { type: 'thinking' }>;

interface ThinkingChange {
  createdPart: boolean;
  changed: boolean;
}

/** A created item isn't in the timeline yet: appending it is the caller's. */
export type ThinkingUpsert =
  | (ThinkingChange & { createdItem: true; item: NewThinkingItem })
  | (ThinkingChange & { createdItem: false; item: ThinkingItem });

export function upsertThinkingTimelineItem(
  chat: Pick<Chat, 'timeline'>,
  update: ThinkingUpdate,
  now = Date.now(),
): ThinkingUpsert | null {
  if (!chat.timeline) return null;
  const known = findInRunningTurn(chat.timeline, ({ itemId }) => itemId === update.itemId);
  if (known) return { createdItem: false, item: known, ...applyUpdate(known, update, now) };
  const item: NewThinkingItem = {
    type: 'thinking',
    itemId: update.itemId,
    parts: [],
    collapsed: true,
    startedAt: now,
  };
  return { createdItem: true, item, ...applyUpdate(item, update, now), changed: true };
}

/** Each update brings the whole text so far of one part. */
function applyUpdate(
  item: ThinkingItem | NewThinkingItem,
  update: ThinkingUpdate,
  now: number,
): ThinkingChange {
  if (!Array.isArray(item.parts)) item.parts = [];
  const known = item.parts.find(({ index }) => index === update.summaryIndex);
  const isTooMany = !known && item.parts.length >= THINKING_MAX_PARTS;
  const isLate = known?.completed && !update.completed;
  if (isTooMany || isLate) return { createdPart: false, changed: false };
  const part = known ?? { index: update.summaryIndex, text: '', completed: false };
  if (!known) {
    item.parts.push(part);
    item.parts.sort((a, b) => a.index - b.index);
    // A thought that goes on has no end yet.
    delete item.endedAt;
  }
  const changed = part.text !== update.text || part.completed !== update.completed;
  part.text = update.text;
  part.completed = update.completed;
  if (update.completed && !isThinkingItemStreaming(item)) markThinkingItemEnded(item, now);
  return { createdPart: !known, changed: changed || !known };
}

export function markThinkingItemEnded(
  item: Pick<ThinkingItem, 'startedAt' | 'endedAt'>,
  now = Date.now(),
): boolean {
  if (item.endedAt || !item.startedAt) return false;
  item.endedAt = now;
  return true;
}

export function isThinkingItemStreaming(item: Pick<ThinkingItem, 'parts'>): boolean {
  return Array.isArray(item.parts) && item.parts.some(({ completed }) => completed !== true);
}

/** Whether the running turn's newest thought still grows. */
export function hasStreamingThinkingItem(chat: Pick<Chat, 'timeline'>): boolean {
  const newest = findInRunningTurn(chat.timeline ?? [], () => true);
  return newest !== null && isThinkingItemStreaming(newest);
}

export function isThinkingItemCollapsed(item: Pick<ThinkingItem, 'collapsed'>): boolean {
  return item.collapsed !== false;
}

export function getThinkingTitle(
  item: Pick<ThinkingItem, 'startedAt' | 'endedAt'>,
  streaming: boolean,
): string {
  if (streaming) return 'Thinking';
  const duration = item.startedAt && item.endedAt ? item.endedAt - item.startedAt : 0;
  return duration >= MIN_TITLED_DURATION_MS ? `Thought for ${formatDuration(duration)}` : 'Thought';
}

const LINE_MARKER = /^\s{0,3}(?:#{1,6}\s+|>\s?|[-+*]\s+|\d+[.)]\s+)/gm;

/** The latest thought in one line of plain words. */
export function getThinkingPreviewText(item: Pick<ThinkingItem, 'parts'>): string {
  const text = item.parts?.findLast((part) => typeof part.text === 'string' && part.text.trim())?.text ?? '';
  const paragraph = text
    .split(/\n\s*\n/)
    .map((piece) => piece.trim())
    .findLast(Boolean);
  const words = (paragraph ?? '')
    .replace(LINE_MARKER, '')
    .replace(/[*_`~]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  return cutText(words, PREVIEW_LENGTH);
}
