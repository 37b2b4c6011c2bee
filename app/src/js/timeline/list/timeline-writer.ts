/** The way of new items into a chat's timeline, and from there into its file. */
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { isRecord, parseJson } from '../../core/outside-values.ts';
import type { Chat, NewTimelineItem, ReplyItem, TimelineItem } from '../../core/records.ts';
import { costOfRunningTurn } from '../turns/turn-costs.ts';
import { isDuplicatePrompt, isRepeatedPlanStatus } from './duplicates.ts';
import { isContent } from './item-rules.ts';
import { fadeOutChatWelcome } from './welcome.ts';

export function ensureTimelineForChat(chat: Chat): TimelineItem[] {
  chat.timeline ??= [];
  return chat.timeline;
}

function createItemId(type: string, now: number): string {
  return `${type}-${now}-${Math.random().toString(36).slice(2, 11)}`;
}

/** Null when there is no chat, or when the item stands there already. */
export function addToTimeline(
  hub: Hub,
  item: NewTimelineItem,
  chat: Chat | null,
  lastTurnEnd = 0,
): TimelineItem | null {
  if (!chat) return null;
  const timeline = ensureTimelineForChat(chat);
  const now = Date.now();
  const stored = completeItem(item, now);
  if (stored.type === 'user') {
    if (isDuplicatePrompt(timeline, stored, now, lastTurnEnd)) {
      console.log('[TIMELINE] Blocked duplicate user message:', stored.content.slice(0, 50));
      return null;
    }
  } else if (isRepeatedPlanStatus(timeline, stored, now)) {
    console.log('[TIMELINE] Blocked duplicate plan-mode status:', 'content' in stored ? stored.content : '');
    return null;
  }
  timeline.push(stored);
  if (stored.type === 'playtest') {
    console.log('[TIMELINE] Added playtest to chat:', chat.id, timeline.length);
  }
  if (isOnScreen(hub, chat.id) && isContent(stored)) fadeOutChatWelcome();
  hub.saveChat(chat);
  return stored;
}

/** Completes the item itself, not a copy: its writer may go on changing it. */
function completeItem(item: NewTimelineItem, now: number): TimelineItem {
  const isReply = item.type === 'assistant' || item.type === 'emit';
  return Object.assign(
    item,
    { id: item.id || createItemId(item.type, now), timestamp: now },
    // A reply of this version owns its turn's cost.
    isReply && { turnCostSettled: true },
  );
}

/** Appends a reply with what its turn has cost so far. */
export function addReply(hub: Hub, type: ReplyItem['type'], content: string, chat: Chat): ReplyItem | null {
  const meta = hub.messageRenderer.getCurrentActionCostMeta(chat.id);
  const item = addToTimeline(hub, { type, content, ...costOfRunningTurn(chat, meta) }, chat);
  return item?.type === 'assistant' || item?.type === 'emit' ? item : null;
}

/** The helper's fallback reply comes as a record, or as the JSON text of one. */
export function readEmitText(content: unknown): string {
  const value = typeof content === 'string' ? parseJson(content, content) : content;
  if (!isRecord(value)) return typeof content === 'string' ? content : (JSON.stringify(content) ?? '');
  const text = [value.message, value.text].find((field) => typeof field === 'string' && field);
  return typeof text === 'string' ? text : typeof content === 'string' ? content : JSON.stringify(value);
}
