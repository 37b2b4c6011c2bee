/**
 * The user's switch between the managed route and the own subscription reaches the edge in the background, and the edge
 * may give the old value for a while. So a recent choice outranks what the edge says, also after a reload. A
 * choice that never reached the edge outranks it until one does: the old value may be the route that costs money.
 */
import type { RouteChoice } from '../../core/accounts.ts';

const CHOICE_HOLDS_MS = 120_000;

export function chooseRouteNow(managed: boolean): RouteChoice {
  return { value: managed, untilMs: Date.now() + CHOICE_HOLDS_MS, isUnsaved: false };
}

/** Whether a value from this source is older than the user's choice for the same account. */
export function isOlderThanChoice(
  choice: RouteChoice | null | undefined,
  source: string,
  incoming: boolean,
): boolean {
  if (!choice || incoming === choice.value || !source.trim().toLowerCase().startsWith('edge')) return false;
  return choice.isUnsaved || Date.now() < choice.untilMs;
}
