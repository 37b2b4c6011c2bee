/**
 * Keeps what each message costs with the message: on the reply that closes its turn, and until there is one on the
 * prompt. So nothing that ends, repeats or continues a turn can lose a charge.
 */
import type { Hub } from '../../core/hub.ts';
import type { Chat, ReplyItem, TimelineItem, TurnCost, TurnCostMeta } from '../../core/records.ts';
import { isFooterReplyItem } from '../list/item-rules.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { addCharge, carryCost, chargesOf, findTurnCostItem, settleTurnCostOnReply } from './costs.ts';
import { syncAssistantActionInfoInDom } from './footers.ts';
import {
  getTurnBoundsByMessageIndex,
  opensTurn,
  type Timeline,
  type TurnBounds,
  wholeTimeline,
} from './turns.ts';

/** -1 without one. */
function findClosingReply(timeline: Timeline, { start, end }: TurnBounds): number {
  const index = timeline.slice(start + 1, end).findLastIndex(isFooterReplyItem);
  return index < 0 ? -1 : start + 1 + index;
}

/** `start` is -1 in a chat without a prompt. */
function latestTurn(timeline: Timeline): TurnBounds {
  return { start: timeline.findLastIndex(opensTurn), end: timeline.length };
}

const isReply = (item: TimelineItem | null | undefined): item is ReplyItem =>
  Boolean(item && isFooterReplyItem(item));

/** What the running turn's message has cost so far, for a reply that is about to be appended. */
export function costOfRunningTurn(chat: Chat, meta: TurnCostMeta): TurnCost {
  const timeline = chat.timeline ?? [];
  const turn = latestTurn(timeline);
  const prompt = timeline[turn.start];
  const holder = findTurnCostItem(timeline, findClosingReply(timeline, turn));
  return carryCost(holder ?? (prompt?.type === 'user' ? prompt : null), meta);
}

/** A charge of the chat's latest turn, whether it still runs or has been stopped, has failed or is being compacted. */
export function addTurnActionCost(hub: Hub, chatId: string, charge: number, meta: TurnCostMeta): void {
  const chat = hub.store.getChatById(chatId);
  if (chat) chargeTurn(hub, chat, latestTurn(wholeTimeline(chat)), charge, meta);
}

/** A charge that arrives after the next turn has begun. False when no reply could take it. */
export function addCompletedTurnActionCost(
  hub: Hub,
  chatId: string,
  messageIndex: number,
  delta: number,
  meta: TurnCostMeta,
): boolean {
  const chat = hub.store.getChatById(chatId);
  const charge = Number(delta);
  const timeline = chat ? wholeTimeline(chat) : [];
  const turn = getTurnBoundsByMessageIndex(timeline, Number(messageIndex));
  if (!chat || !turn || !Number.isFinite(charge) || charge === 0) return false;
  if (findClosingReply(timeline, turn) < 0) return false;
  chargeTurn(hub, chat, turn, charge, meta);
  return true;
}

function chargeTurn(hub: Hub, chat: Chat, turn: TurnBounds, charge: number, meta: TurnCostMeta): void {
  const timeline = wholeTimeline(chat);
  const index = findClosingReply(timeline, turn);
  const holder = timeline[index] ?? timeline[turn.start];
  if (holder?.type === 'user') {
    addCharge(holder, charge, meta);
    saveChangedChat(hub, chat.id);
  } else if (isReply(holder)) {
    settleTurnCostOnReply(timeline, index);
    addCharge(holder, charge, meta);
    saveChangedChat(hub, chat.id, () => syncAssistantActionInfoInDom(hub, holder));
  }
}

/** Writes a turn's cost with its own time, without that of a compaction after it. */
export function syncLatestTurnActionCost(hub: Hub, chatId: string, durationMs: number): void {
  const timeline = hub.store.getChatById(chatId)?.timeline ?? [];
  const reply = timeline[findClosingReply(timeline, latestTurn(timeline))];
  if (!isReply(reply) || chargesOf(reply).length === 0 || durationMs <= 0) return;
  reply.actionDurationMs = Math.round(durationMs);
  saveChangedChat(hub, chatId, () => syncAssistantActionInfoInDom(hub, reply));
}
