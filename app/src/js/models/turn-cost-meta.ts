/** Which balance a turn is charged to, on each of the two routes. */
import type { TurnCost, TurnCostMeta } from '../core/records.ts';

export const MANAGED_TURN_COST: TurnCostMeta = Object.freeze({
  actionCostLabel: 'Quorvex Credits',
  actionCostBalanceType: 'managed_ai_credits',
  useQuorvexCredits: true,
});

export const OWN_TURN_COST: TurnCostMeta = Object.freeze({
  actionCostLabel: 'Quorvex Actions',
  actionCostBalanceType: 'quorvex_actions',
  useQuorvexCredits: false,
});

export const turnCostOf = (useQuorvexCredits: boolean): TurnCostMeta =>
  useQuorvexCredits ? MANAGED_TURN_COST : OWN_TURN_COST;

/** The balance of a stored cost; null for an old one that doesn't tell. */
export function readCostMeta(cost: TurnCost & { use_quorvex_credits?: boolean }): TurnCostMeta | null {
  const isManaged = cost.useQuorvexCredits ?? cost.use_quorvex_credits;
  const names = [cost.actionCostBalanceType?.trim(), cost.actionCostLabel?.trim()];
  const isOf = (meta: TurnCostMeta) =>
    isManaged === meta.useQuorvexCredits ||
    names.includes(meta.actionCostBalanceType) ||
    names.includes(meta.actionCostLabel);
  return [MANAGED_TURN_COST, OWN_TURN_COST].find(isOf) ?? null;
}
