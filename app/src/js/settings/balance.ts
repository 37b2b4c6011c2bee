/** What the account has left on the route in force, read from the payloads of edge and site. */
import type { AccountBalance } from '../core/contracts/settings.ts';
import { isRecord, readTrimmedText } from '../core/outside-values.ts';

export const MANAGED = 'managed_ai_credits';
const METERED = 'quorvex_actions';
const MANAGED_LABEL = 'Quorvex Credits';
const METERED_LABEL = 'Quorvex Actions';

/** For accounts whose allocation is not told. */
const DEFAULT_LIMIT = 500;

/** At these shares of the allocation, in percent, the meter changes its colour. */
const CRITICAL_SHARE = 10;
const WARNING_SHARE = 25;

/** What is known of the account when a balance comes. */
export interface BalanceContext {
  managedRoute: boolean;
  balance: AccountBalance | null;
  limit: number | null;
}

/** The first value that is there, as a number. These payloads hold numbers as text now and then; blank text is 0. */
function firstNumber(...values: unknown[]): number | null {
  const present = values.find((value) => value !== undefined && value !== null);
  if (!['number', 'string', 'boolean'].includes(typeof present)) return null;
  const number = Number(present);
  return Number.isFinite(number) ? number : null;
}

/** The route that an account payload states, true for the managed one; null when it says nothing. */
export function getAccountPayloadManagedMode(payload: unknown): boolean | null {
  if (!isRecord(payload)) return null;
  const { use_managed_ai_credits: flag, ai_provider_mode: mode, account_credits: credits } = payload;
  if (typeof flag === 'boolean') return flag;
  if (readTrimmedText(mode) === 'managed' || readTrimmedText(mode) === MANAGED) return true;
  if (readTrimmedText(mode) === 'bring_your_own') return false;
  const type = isRecord(credits) ? readTrimmedText(credits.balance_type) : '';
  return type ? type === MANAGED : null;
}

/** Null when the payload tells nothing and there is nothing to keep. */
export function normalizeAccountBalancePayload(
  payload: unknown,
  context: BalanceContext,
): AccountBalance | null {
  if (!isRecord(payload)) return null;
  const { managed_ai_credits: managed, action_balance: actions, account_credits: account, usage } = payload;
  const isManagedAccount = isRecord(account) && readTrimmedText(account.balance_type) === MANAGED;
  const accountOfRoute = isManagedAccount === context.managedRoute ? account : null;
  const candidates = [context.managedRoute ? managed : actions, accountOfRoute, usage];
  const source = candidates.find(isRecord);
  if (source) return readBalanceRecord(source, payload);
  return context.managedRoute ? unknownManagedBalance(context) : readTopLevelFigures(payload, context);
}

function readBalanceRecord(
  source: Readonly<Record<string, unknown>>,
  payload: Readonly<Record<string, unknown>>,
): AccountBalance {
  const type = readTrimmedText(source.balance_type) || METERED;
  const limit = firstNumber(source.monthly_allocation, source.cap, payload.actionsLimit, payload.creditsMax);
  const hasMeter = type !== MANAGED && limit !== null && limit > 0;
  return {
    type,
    label: readTrimmedText(source.label) || (type === MANAGED ? MANAGED_LABEL : METERED_LABEL),
    remaining: firstNumber(source.credits_remaining, source.remaining, payload.actionsRemaining) ?? 0,
    limit: hasMeter ? limit : null,
    hasMeter,
  };
}

/** The site tells the amount later. */
function unknownManagedBalance({ balance }: BalanceContext): AccountBalance {
  return managedBalance(balance?.type === MANAGED ? balance.remaining : 0);
}

function managedBalance(remaining: number): AccountBalance {
  return { type: MANAGED, label: MANAGED_LABEL, remaining, limit: null, hasMeter: false };
}

function readTopLevelFigures(
  payload: Readonly<Record<string, unknown>>,
  { balance, limit: knownLimit }: BalanceContext,
): AccountBalance | null {
  const before = balance?.type === MANAGED ? null : balance;
  const remaining = firstNumber(payload.actionsRemaining);
  const limit = firstNumber(payload.actionsLimit, payload.creditsMax);
  if (remaining === null && limit === null) return before;
  return {
    type: METERED,
    label: METERED_LABEL,
    remaining: remaining ?? before?.remaining ?? 0,
    limit: limit ?? before?.limit ?? knownLimit ?? DEFAULT_LIMIT,
    hasMeter: true,
  };
}

/** The amount in the site's answer for the managed route. */
export function readManagedAmount(payload: unknown): number | null {
  return isRecord(payload) ? firstNumber(payload.credits_remaining, payload.remaining) : null;
}

export function readCharge(cost: unknown): number {
  return Math.max(0, firstNumber(cost) ?? 0);
}

export interface CounterView {
  label: string;
  figure: string;
  isManagedCredits: boolean;
  /** Null without a meter. */
  meter: { share: number; level: 'critical' | 'warning' | null } | null;
}

export function describeCounter(
  balance: AccountBalance | null,
  figures: { remaining: number | null; limit: number | null },
  managedRoute: boolean,
): CounterView {
  const { type = METERED, label = METERED_LABEL, hasMeter = true } = balance ?? {};
  const remaining = balance ? balance.remaining : (figures.remaining ?? 0);
  const isManagedCredits = type === MANAGED && managedRoute;
  if (isManagedCredits || !hasMeter) {
    const cents = { minimumFractionDigits: 2, maximumFractionDigits: 2 };
    return { label, figure: remaining.toLocaleString(undefined, cents), isManagedCredits, meter: null };
  }
  const limit = balance?.limit || figures.limit || DEFAULT_LIMIT;
  const share = Math.min(100, (remaining / limit) * 100);
  const level = share <= CRITICAL_SHARE ? 'critical' : share <= WARNING_SHARE ? 'warning' : null;
  const whole = (amount: number) => amount.toLocaleString(undefined, { maximumFractionDigits: 0 });
  return {
    label,
    figure: `${whole(remaining)}/${whole(limit)} left`,
    isManagedCredits,
    meter: { share, level },
  };
}
