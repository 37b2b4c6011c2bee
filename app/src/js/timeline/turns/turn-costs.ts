/** Keeps what a turn cost on the reply that closes it. */
import type { Hub } from '../../core/hub.ts';
import type { ReplyItem, TurnCostMeta } from '../../core/records.ts';
import { isChatScrollPinnedToBottom } from '../../ui/chat-scroll.ts';
import { isFooterReplyItem } from '../list/item-rules.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { settleTurnCostOnReply } from './costs.ts';
import { getCurrentActionCostMeta, syncAssistantActionInfoInDom } from './footers.ts';
import { getTurnBoundsByMessageIndex, opensTurn, type Timeline, wholeTimeline } from './turns.ts';

/** -1 when a prompt stands before any reply. */
function findClosingReply(timeline: Timeline, end: number): number {
  for (let index = end - 1; index >= 0; index -= 1) {
    const item = timeline[index];
    if (!item || opensTurn(item)) return -1;
    if (isFooterReplyItem(item)) return index;
  }
  return -1;
}

function readReply(timeline: Timeline, index: number): ReplyItem | null {
  const item = timeline[index];
  return item && isFooterReplyItem(item) ? item : null;
}

function showCost(hub: Hub, reply: ReplyItem): void {
  if (syncAssistantActionInfoInDom(hub, reply)) return;
  // Outside the drawn part, or folded away.
  hub.messageRenderer.render({ scrollToBottom: isChatScrollPinnedToBottom() });
}

/** Writes the running turn's sum onto its newest reply. */
export function syncLatestTurnActionCost(hub: Hub, chatId: string, durationMs: number | null): void {
  const timeline = hub.store.getChatById(chatId)?.timeline;
  const cost = Number(hub.getTurnActionCost(chatId));
  if (!timeline || !Number.isFinite(cost) || cost <= 0) return;
  // Without a reply yet, the next one is written with the sum of that moment.
  const reply = readReply(timeline, findClosingReply(timeline, timeline.length));
  if (!reply) return;
  Object.assign(reply, getCurrentActionCostMeta(hub, chatId), { actionCost: cost, turnCostSettled: true });
  if (durationMs && durationMs > 0) reply.actionDurationMs = Math.round(durationMs);
  saveChangedChat(hub, chatId, () => showCost(hub, reply));
}

/** A charge that arrives after its turn has ended. False when no reply could take it. */
export function addCompletedTurnActionCost(
  hub: Hub,
  chatId: string,
  messageIndex: number,
  delta: number,
  meta: TurnCostMeta,
): boolean {
  const chat = hub.store.getChatById(chatId);
  const timeline = chat && wholeTimeline(chat);
  const charge = Number(delta);
  const bounds = timeline && getTurnBoundsByMessageIndex(timeline, Number(messageIndex));
  if (!timeline || !bounds || !Number.isFinite(charge) || charge === 0) return false;
  const index = findClosingReplyWithin(timeline, bounds.start, bounds.end);
  const reply = readReply(timeline, index);
  if (!reply) return false;
  const total = Math.max(0, settleTurnCostOnReply(timeline, index) + charge);
  Object.assign(reply, meta, { actionCost: total });
  saveChangedChat(hub, chatId, () => showCost(hub, reply));
  return true;
}

function findClosingReplyWithin(timeline: Timeline, start: number, end: number): number {
  const index = timeline.slice(start + 1, end).findLastIndex(isFooterReplyItem);
  return index < 0 ? -1 : start + 1 + index;
}
