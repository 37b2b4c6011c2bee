/** What a message has cost, and which item holds it. Older chats may hold it on a reply that comes before a steer. */
import type { ReplyItem, TurnCost, TurnCostMeta } from '../../core/records.ts';
import { readCostMeta } from '../../models/turn-cost-meta.ts';
import { isReplyItem, isSteerItem, type Timeline } from './turns.ts';

export const TURN_COST_FIELDS = [
  'actionCost',
  'actionCostLabel',
  'actionCostBalanceType',
  'actionDurationMs',
  'useQuorvexCredits',
  'otherCharge',
] as const satisfies readonly (keyof TurnCost)[];

/** The cost in the balance that is named first; 0 when the item holds none. */
export function costOf(item: TurnCost & { actionCount?: number }): number {
  const cost = Number(item.actionCost ?? item.actionCount ?? 0);
  return Number.isFinite(cost) && cost > 0 ? cost : 0;
}

/** What the message was charged, for each balance. */
export function chargesOf(item: TurnCost): TurnCost[] {
  return [item, item.otherCharge ?? {}].filter((charge) => costOf(charge) > 0);
}

function isSameBalance(cost: TurnCost, meta: TurnCostMeta): boolean {
  const known = readCostMeta(cost);
  return known === null || known === readCostMeta(meta);
}

/** Charges to one balance add up; two balances are never added to each other. */
export function addCharge(item: TurnCost, charge: number, meta: TurnCostMeta): void {
  const { otherCharge } = item;
  const isOther = otherCharge
    ? isSameBalance(otherCharge, meta)
    : costOf(item) > 0 && !isSameBalance(item, meta);
  const held = isOther ? (otherCharge ?? {}) : item;
  const charged = { ...meta, actionCost: Math.max(0, costOf(held) + charge) };
  if (isOther) item.otherCharge = charged;
  else Object.assign(item, charged);
}

/** What the next reply of a turn takes over: the message's cost so far, with the turn's own balance first. */
export function carryCost(from: TurnCost | null, meta: TurnCostMeta): TurnCost {
  const carried: TurnCost = { ...meta, actionCost: 0 };
  for (const charge of from ? chargesOf(from) : []) {
    if (isSameBalance(charge, meta)) carried.actionCost = costOf(charge);
    else carried.otherCharge = { ...readCostMeta(charge), actionCost: costOf(charge) };
  }
  return carried;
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
