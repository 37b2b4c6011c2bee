/**
 * A turn runs from a prompt to the next one. Text typed into a running turn is a `user` item too: a steer, which joins
 * that turn. Message indexes count all `user` items from 1, steers included.
 */
import { readTrimmedText } from '../../core/outside-values.ts';
import type { Chat, ReplyItem, TimelineItem } from '../../core/records.ts';

export type Timeline = readonly TimelineItem[];
export type ReplyTest = (item: TimelineItem) => item is ReplyItem;

export function isReplyItem(item: TimelineItem): item is ReplyItem {
  return item.type === 'assistant' || item.type === 'emit';
}

/** A steer that was sent as a request of its own looks like one too. */
export function looksLikeSteer(item: TimelineItem): boolean {
  return item.type === 'user' && item.bubbleVariant === 'steer';
}

/** A steer was typed into a running turn, which it joins. */
export function isSteerItem(item: TimelineItem): boolean {
  return item.type === 'user' && looksLikeSteer(item) && item.startedTurn !== true;
}

export function opensTurn(item: TimelineItem): boolean {
  return item.type === 'user' && !isSteerItem(item);
}

/** Where the items behind the newest prompt begin. What is open before them was left by a crash. */
export function findRunningTurnStart(timeline: Timeline): number {
  return timeline.findLastIndex(opensTurn) + 1;
}

export function itemsOfRunningTurn(timeline: Timeline): TimelineItem[] {
  return timeline.slice(findRunningTurnStart(timeline));
}

/** The message index of the newest turn; 0 without any. */
export function getLatestTurnMessageIndex(timeline: Timeline | null | undefined): number {
  let messages = 0;
  let latest = 0;
  for (const item of timeline ?? []) {
    if (item.type !== 'user') continue;
    messages += 1;
    if (opensTurn(item)) latest = messages;
  }
  return latest;
}

/** `end` is the index after the turn's last item. */
export interface TurnBounds {
  start: number;
  end: number;
}

export function getTurnBoundsByMessageIndex(timeline: Timeline, messageIndex: number): TurnBounds | null {
  if (!Number.isInteger(messageIndex) || messageIndex < 1) return null;
  let messages = 0;
  const start = timeline.findIndex((item) => item.type === 'user' && ++messages === messageIndex);
  if (start < 0) return null;
  const end = timeline.findIndex((item, index) => index > start && opensTurn(item));
  return { start, end: end < 0 ? timeline.length : end };
}

/** The timeline as it would be without the chat's open rewind. */
export function wholeTimeline(chat: Chat): TimelineItem[] {
  const { editBackup } = chat;
  const timeline = chat.timeline ?? [];
  const edited = editBackup && getTurnBoundsByMessageIndex(timeline, editBackup.messageIndex + 1);
  if (!edited) return timeline;
  const end = edited.start + 1;
  return [...timeline.slice(0, end), ...editBackup.deletedTimeline, ...timeline.slice(end)];
}

/** Searches from the end, where the items that anyone asks for stand. -1 without one. */
export function findTimelineIndexById(timeline: Timeline | null | undefined, id: string): number {
  return id ? (timeline ?? []).findLastIndex((item) => item.id === id) : -1;
}

/** The reply that closes each turn carries its footer. */
export function getTurnFooterItems(
  timeline: Timeline,
  isFooterText: ReplyTest = isReplyItem,
): Set<ReplyItem> {
  const closing = new Set<ReplyItem>();
  let candidate: ReplyItem | null = null;
  for (const item of timeline) {
    if (isFooterText(item)) candidate = item;
    else if (candidate && opensTurn(item)) {
      closing.add(candidate);
      candidate = null;
    }
  }
  if (candidate) closing.add(candidate);
  return closing;
}

/** The separator is drawn between work and answer; early versions stored it. */
const STORED_SEPARATOR = 'turn_separator';

/** What a reply's Copy takes: the run of replies up to this one, back to the turn's last piece of work. */
export function collectTurnReplyText(
  timeline: Timeline,
  itemId: string,
  isFooterText: ReplyTest = isReplyItem,
): string {
  const texts: string[] = [];
  for (let index = findTimelineIndexById(timeline, itemId); index >= 0; index -= 1) {
    const item = timeline[index];
    if (!item) break;
    const type: string = item.type;
    if (isReplyItem(item)) {
      const text = isFooterText(item) ? readTrimmedText(item.content) : '';
      if (text) texts.unshift(text);
    } else if (type !== STORED_SEPARATOR) break;
  }
  return texts.join('\n\n');
}
