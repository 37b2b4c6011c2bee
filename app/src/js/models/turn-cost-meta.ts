/** Which balance a turn is charged to, on each of the two routes. */
import type { TurnCostMeta } from '../core/records.ts';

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
