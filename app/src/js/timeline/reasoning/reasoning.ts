/**
 * Reasoning of a running turn. A thought shows in one place: as the text of the live activity row while it is one short
 * headline, as a block of its own otherwise, or nowhere while the user hides thoughts.
 */
import type { ThinkingUpdate } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, StatusItem, ThinkingItem, TimelineItem } from '../../core/records.ts';
import { isChatScrollPinnedToBottom } from '../../ui/chat-scroll.ts';
import { isChatTurnRunning } from '../activity/activity-rows.ts';
import { removeStatusRow } from '../activity/row-element.ts';
import { isBareThinking } from '../activity/steps.ts';
import { joinSteps } from '../folds/search-group.ts';
import { appendLive, findTagged, messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { addToTimeline, ensureTimelineForChat } from '../list/timeline-writer.ts';
import { findRunningTurnStart, itemsOfRunningTurn } from '../turns/turns.ts';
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

export function upsertThinking(hub: Hub, chatId: string, update: ThinkingUpdate): boolean {
  const chat = hub.store.getChatById(chatId);
  if (!chat) return false;
  ensureTimelineForChat(chat);
  const result = upsertThinkingTimelineItem(chat, update);
  if (!result || (result.createdItem && !isChatTurnRunning(hub, chatId))) return false;
  const item = result.createdItem ? addToTimeline(hub, result.item, chat) : result.item;
  if (item?.type !== 'thinking') return false;
  // A thought that still grows is written with the chat's next save.
  if (!result.createdItem && result.changed && update.completed) saveChangedChat(hub, chatId);
  show(hub, chat, item, { isNew: result.createdItem, isFinal: update.completed });
  return true;
}

function show(hub: Hub, chat: Chat, item: ThinkingItem, { isNew = false, isFinal = false }): void {
  const { statusManager } = hub;
  if (isHideThinkingEnabled()) {
    if (isNew) statusManager.settleForNewReasoning(chat.id, { showThinking: true });
    return;
  }
  const headline = getThinkingStatusHeadline(item);
  if (headline !== null) {
    // A late or repeated update would say it a second time, and end the step that runs meanwhile.
    if (hasFinishedRow(chat, item.id, headline)) return;
    const isWaiting = hub.playtestPanel.isRunningIn(chat.id);
    if (isWaiting || statusManager.showThinkingHeadline(chat.id, item.id, headline, { final: isFinal })) {
      item.statusHeadline = headline;
      removeThinkingBlockElement(hub, item.id, chat.id);
      return;
    }
  }
  if (item.statusHeadline) {
    delete item.statusHeadline;
    // The thought has outgrown its headline; its block takes over.
    removeFromTurn(hub, chat, ({ thinkingItemId }) => thinkingItemId === item.id);
    if (chat.timeline?.at(-1) !== item && isOnScreen(hub, chat.id)) {
      // Its place is above the items that have come since.
      hub.messageRenderer.render({ scrollToBottom: isChatScrollPinnedToBottom() });
      return;
    }
  } else if (isNew) {
    statusManager.finalizePendingThinkingHeadlineInChat(chat.id);
    // The block says already what a bare "Thinking" row would.
    removeFromTurn(hub, chat, (step) => !step.finalized && isBareThinking(step));
    statusManager.settleForNewReasoning(chat.id);
  }
  if (isOnScreen(hub, chat.id)) showBlock(hub, chat, item);
}

/** While a playtest runs, its card says what goes on, and a headline waits. */
export function showWaitingHeadline(hub: Hub, chatId: string): void {
  const chat = hub.store.getChatById(chatId);
  const newest = itemsOfRunningTurn(chat?.timeline ?? []).findLast((item) => item.type === 'thinking');
  if (chat && newest?.statusHeadline) show(hub, chat, newest, { isFinal: true });
}

function hasFinishedRow(chat: Chat, itemId: string, headline: string): boolean {
  return itemsOfRunningTurn(chat.timeline ?? []).some(
    (row) =>
      row.type === 'status' &&
      row.finalized &&
      row.thinkingItemId === itemId &&
      row.thinkingHeadline === headline,
  );
}

function showBlock(hub: Hub, chat: Chat, item: ThinkingItem): void {
  const list = messageList();
  if (!list) return;
  const streaming = isStreaming(hub, chat, item);
  // Once the thought is complete, nothing else may show that the turn goes on.
  if (!streaming) hub.statusManager.scheduleProcessingFallback();
  const block = findTagged(list, 'data-thinking-id', item.id);
  if (!block) {
    appendLive(hub, createThinkingElement(item, { streaming }));
    return;
  }
  syncThinkingElement(block, item, { streaming });
}

export function isStreaming(hub: Hub, chat: Chat, item: ThinkingItem): boolean {
  if (!hub.store.isChatProcessing(chat.id) || !isThinkingItemStreaming(item)) return false;
  return itemsOfRunningTurn(chat.timeline ?? []).includes(item);
}

function removeThinkingBlockElement(hub: Hub, itemId: string, chatId: string): void {
  const list = messageList();
  const block = list && itemId && isOnScreen(hub, chatId) && findTagged(list, 'data-thinking-id', itemId);
  if (!block) return;
  const { previousElementSibling: above, nextElementSibling: below } = block;
  block.remove();
  joinSteps(above, below);
}

/** Takes steps of the running turn out of the timeline. */
function removeFromTurn(hub: Hub, chat: Chat, matches: (item: StatusItem) => boolean): void {
  const timeline = ensureTimelineForChat(chat);
  const start = findRunningTurnStart(timeline);
  const removed = timeline
    .slice(start)
    .filter((item): item is StatusItem => item.type === 'status' && matches(item));
  if (removed.length === 0) return;
  const gone = new Set<TimelineItem>(removed);
  timeline.splice(start, timeline.length, ...timeline.slice(start).filter((item) => !gone.has(item)));
  saveChangedChat(hub, chat.id, () => {
    for (const item of removed) removeStatusRow(item);
  });
}

export function hasStreamingThinking(hub: Hub, chatId: string): boolean {
  const chat = hub.store.getChatById(chatId);
  // A hidden block is no duplicate of the bare row.
  return chat !== null && !isHideThinkingEnabled() && hasStreamingThinkingItem(chat);
}

/** Ends the thoughts of a turn that is over. What the user opened stays open. */
export function finalizeThinking(hub: Hub, chatId: string): boolean {
  const timeline = hub.store.getChatById(chatId)?.timeline;
  if (!timeline) return false;
  const thoughts = timeline.filter((item) => item.type === 'thinking');
  const running = new Set(itemsOfRunningTurn(timeline));
  const changed = thoughts.filter((item) => finishThought(item, running.has(item))).length > 0;
  if (changed) saveChangedChat(hub, chatId);
  const list = messageList();
  if (!list || !isOnScreen(hub, chatId)) return changed;
  const byId = new Map(thoughts.map((item) => [item.id, item]));
  for (const block of list.querySelectorAll<HTMLElement>('.message-thinking')) {
    const item = byId.get(block.dataset.thinkingId ?? '');
    if (item) syncThinkingElement(block, item);
  }
  return changed;
}

function finishThought(item: ThinkingItem, isOfRunningTurn: boolean): boolean {
  const open = (item.parts ?? []).filter((part) => !part.completed);
  for (const part of open) part.completed = true;
  // Nobody knows when a thought ended that a crash left open.
  const ended = isOfRunningTurn && markThinkingItemEnded(item);
  const folds = !item.userToggled && item.collapsed === false;
  if (folds) item.collapsed = true;
  return open.length > 0 || ended || folds;
}
