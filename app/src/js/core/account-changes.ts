/**
 * What the user has switched for an account, until its edge holds it. The switches are sent in their order, and as long as
 * one waits, what the edge tells is older.
 */
import { asRecord } from './outside-values.ts';

/**
 * For so long the edge may tell the old route after a switch. A switch to the route that costs money isn't sent any later:
 * by then another computer may have chosen anew.
 */
export const CHOICE_HOLDS_MS = 120_000;

export interface AccountChange {
  /** True for the managed route. Left out where only Auto Playtest was switched; a switch of the route turns that off. */
  useQuorvexCredits?: boolean;
  autoPlaytest: boolean;
  madeAt: number;
}

/** The user's last switch of the route. */
export interface AiModeUserChoice {
  value: boolean;
  untilMs: number;
}

/** Only the last switch of each setting has to be sent. */
export function addChange(waiting: readonly AccountChange[], change: AccountChange): AccountChange[] {
  const isRoute = (one: AccountChange) => one.useQuorvexCredits !== undefined;
  return isRoute(change) ? [change] : [...waiting.filter(isRoute), change];
}

export function hasLapsed({ useQuorvexCredits, madeAt }: AccountChange, now: number): boolean {
  return useQuorvexCredits === true && now >= madeAt + CHOICE_HOLDS_MS;
}

/** Whether the user's own choice of the route outranks the one that the edge tells. */
export function shouldPreserveLocalAiModeChoice(
  told: boolean,
  choice: AiModeUserChoice | null,
  waiting: readonly AccountChange[],
  now: number,
): boolean {
  if (!choice || told === choice.value) return false;
  return now < choice.untilMs || waiting.some(({ useQuorvexCredits }) => useQuorvexCredits === false);
}

export function readAiModeUserChoice(stored: unknown): AiModeUserChoice | null {
  const { value, untilMs } = asRecord(stored);
  return typeof value === 'boolean' && typeof untilMs === 'number' ? { value, untilMs } : null;
}

export function readAccountChanges(stored: unknown): AccountChange[] {
  if (!Array.isArray(stored)) return [];
  return stored.map(asRecord).flatMap(({ useQuorvexCredits: route, autoPlaytest, madeAt }) => {
    if (typeof autoPlaytest !== 'boolean' || typeof madeAt !== 'number') return [];
    return [{ ...(typeof route === 'boolean' && { useQuorvexCredits: route }), autoPlaytest, madeAt }];
  });
}
