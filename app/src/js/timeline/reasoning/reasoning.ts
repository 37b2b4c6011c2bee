/**
 * Reasoning of a running turn. A thought shows in one place: as the text of the live activity row while it is one short
 * headline, as a block of its own otherwise, or nowhere while the user hides thoughts.
 */
import type { ThinkingUpdate } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, ThinkingItem, TimelineItem } from '../../core/records.ts';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { appendLive, findTagged, isOnScreen, messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { addToTimeline, ensureTimelineForChat } from '../list/timeline-writer.ts';
import { looksLikeSteer } from '../turns/turns.ts';
import {
  createThinkingElement,
  getThinkingStatusHeadline,
  hasStreamingThinkingItem,
  isHideThinkingEnabled,
  isThinkingItemStreaming,
  markThinkingItemEnded,
  syncThinkingElement,
  upsertThinkingTimelineItem,
} from './thinking-block.ts';

export function upsertThinking(app: Hub, chatId: string, update: ThinkingUpdate): boolean {
  const chat = app.store.getChatById(chatId);
  if (!chat) return false;
  ensureTimelineForChat(chat);
  const result = upsertThinkingTimelineItem(chat, update);
  if (!result) return false;
  const item = result.createdItem ? addToTimeline(app, result.item, chat) : result.item;
  if (item?.type !== 'thinking') return false;
  // A thought that still grows is written with the chat's next save.
  if (!result.createdItem && result.changed && update.completed) saveChangedChat(app, chatId);
  show(app, chat, item, { isNew: result.createdItem, isFinal: update.completed });
  return true;
}

function show(app: Hub, chat: Chat, item: ThinkingItem, { isNew = false, isFinal = false }): void {
  const { statusManager } = app;
  if (isHideThinkingEnabled()) {
    if (isNew) statusManager.settleForNewReasoning(chat.id, { showThinking: true });
    return;
  }
  const headline = getThinkingStatusHeadline(item);
  if (headline !== null) {
    item.statusHeadline = headline;
    removeThinkingBlock(app, item.id, chat.id);
    statusManager.showThinkingHeadline(chat.id, item.id, headline, { final: isFinal });
    return;
  }
  if (item.statusHeadline) {
    delete item.statusHeadline;
    dismissThinkingHeadlineStatus(app, chat, item.id);
  } else if (isNew) {
    dismissThinkingStatusHint(app, chat);
    statusManager.settleForNewReasoning(chat.id);
  }
  if (isOnScreen(app, chat.id)) showBlock(app, chat, item);
}

function showBlock(app: Hub, chat: Chat, item: ThinkingItem): void {
  const list = messageList();
  if (!list) return;
  const streaming = isStreaming(app, chat, item);
  const block = findTagged(list, 'data-thinking-id', item.id);
  if (!block) {
    appendLive(app, createThinkingElement(item, { streaming }));
    return;
  }
  syncThinkingElement(block, item, { streaming });
  scrollChatMessagesToEnd();
}

export function isStreaming(app: Hub, chat: Chat, item: ThinkingItem): boolean {
  return app.store.isChatProcessing(chat.id) && isThinkingItemStreaming(item);
}

export function removeThinkingBlock(app: Hub, itemId: string, chatId: string): void {
  const list = messageList();
  if (list && itemId && isOnScreen(app, chatId)) findTagged(list, 'data-thinking-id', itemId)?.remove();
}

/** Takes items of the running turn out of the timeline. */
function removeFromTurn(app: Hub, chat: Chat, matches: (item: TimelineItem) => boolean): TimelineItem[] {
  const timeline = ensureTimelineForChat(chat);
  const start = timeline.findLastIndex((item) => item.type === 'user' && !looksLikeSteer(item)) + 1;
  const removed = timeline.slice(start).filter(matches);
  if (removed.length === 0) return removed;
  const gone = new Set(removed);
  timeline.splice(start, timeline.length, ...timeline.slice(start).filter((item) => !gone.has(item)));
  saveChangedChat(app, chat.id);
  return removed;
}

/** The thought has outgrown its headline; its block takes over. */
function dismissThinkingHeadlineStatus(app: Hub, chat: Chat, itemId: string): void {
  app.statusManager.clearThinkingHeadline(chat.id);
  removeFromTurn(app, chat, (item) => item.type === 'status' && item.thinkingItemId === itemId);
  const rows = isOnScreen(app, chat.id) ? messageList()?.querySelectorAll('.status-thinking-headline') : null;
  for (const row of rows ?? []) {
    if (row instanceof HTMLElement && row.dataset.thinkingItemId === itemId) row.remove();
  }
}

/** The block says it already. */
function dismissThinkingStatusHint(app: Hub, chat: Chat): void {
  const isBare = (item: TimelineItem) =>
    item.type === 'status' && !item.finalized && !item.thinkingHeadline && item.text.trim() === 'Thinking';
  removeFromTurn(app, chat, isBare);
  if (!isOnScreen(app, chat.id)) return;
  const rows = messageList()?.querySelectorAll('.status-active:not(.message-compaction)');
  for (const row of rows ?? []) {
    if (row instanceof HTMLElement && row.dataset.label === 'Thinking' && !row.dataset.detail) row.remove();
  }
}

export function hasStreamingThinking(app: Hub, chatId: string): boolean {
  const chat = app.store.getChatById(chatId);
  // A hidden block is no duplicate of the bare row.
  return chat !== null && !isHideThinkingEnabled() && hasStreamingThinkingItem(chat);
}

/** At a turn's end. What the user opened stays open. */
export function finalizeThinking(app: Hub, chatId: string): boolean {
  const timeline = app.store.getChatById(chatId)?.timeline;
  if (!timeline) return false;
  const thoughts = timeline.filter((item) => item.type === 'thinking');
  const changed = thoughts.filter(finishThought).length > 0;
  if (changed) saveChangedChat(app, chatId);
  app.statusManager.clearThinkingHeadline(chatId);
  const list = messageList();
  if (!list || !isOnScreen(app, chatId)) return changed;
  const byId = new Map(thoughts.map((item) => [item.id, item]));
  for (const block of list.querySelectorAll<HTMLElement>('.message-thinking')) {
    const item = byId.get(block.dataset.thinkingId ?? '');
    if (item) syncThinkingElement(block, item);
  }
  return changed;
}

function finishThought(item: ThinkingItem): boolean {
  const open = (item.parts ?? []).filter((part) => !part.completed);
  for (const part of open) part.completed = true;
  const ended = markThinkingItemEnded(item);
  const folds = !item.userToggled && item.collapsed === false;
  if (folds) item.collapsed = true;
  return open.length > 0 || ended || folds;
}
