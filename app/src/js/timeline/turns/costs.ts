/** Which reply holds what its turn cost. Older chats may hold the cost on a reply that comes before a steer. */
import type { ReplyItem, TurnCost } from '../../core/records.ts';
import { isReplyItem, isSteerItem, type Timeline } from './turns.ts';

export const TURN_COST_FIELDS = [
  'actionCost',
  'actionCostLabel',
  'actionCostBalanceType',
  'actionDurationMs',
  'useQuorvexCredits',
] as const satisfies readonly (keyof TurnCost)[];

/** 0 when it holds none. */
export function costOf(reply: ReplyItem): number {
  const cost = Number(reply.actionCost ?? reply.actionCount ?? 0);
  return Number.isFinite(cost) && cost > 0 ? cost : 0;
}

/** The reply whose cost the footer of the reply at `index` shows. */
export function findTurnCostItem(timeline: Timeline, index: number): ReplyItem | null {
  const closing = timeline[index];
  if (!closing || !isReplyItem(closing)) return null;
  if (closing.turnCostSettled || costOf(closing) > 0) return closing;
  let crossedSteer = false;
  for (let before = index - 1; before >= 0; before -= 1) {
    const item = timeline[before];
    if (!item) break;
    if (isSteerItem(item)) crossedSteer = true;
    else if (item.type === 'user') break;
    else if (crossedSteer && isReplyItem(item) && costOf(item) > 0) return item;
  }
  return closing;
}

/** Moves a cost that an older chat holds elsewhere onto the closing reply, and gives what it now holds. */
export function settleTurnCostOnReply(timeline: Timeline, index: number): number {
  const closing = timeline[index];
  const source = findTurnCostItem(timeline, index);
  if (!closing || !source || !isReplyItem(closing)) return 0;
  if (source !== closing) moveCost(source, closing);
  closing.turnCostSettled = true;
  return costOf(closing);
}

function moveCost(from: ReplyItem, to: ReplyItem): void {
  const held = TURN_COST_FIELDS.filter((field) => from[field] !== undefined);
  Object.assign(to, Object.fromEntries(held.map((field) => [field, from[field]])));
  to.actionCost ??= from.actionCount;
  from.actionCost = 0;
  if (from.actionCount !== undefined) from.actionCount = 0;
}
