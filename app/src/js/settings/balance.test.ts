import { expect, test } from 'vitest';
import type { AccountBalance } from '../core/contracts/settings.ts';
import {
  describeCounter,
  getAccountPayloadManagedMode,
  normalizeAccountBalancePayload,
  readManagedAmount,
} from './balance.ts';

const own = { managedRoute: false, balance: null, limit: null };
const managed = { ...own, managedRoute: true };
const METERED: AccountBalance = {
  type: 'quorvex_actions',
  label: 'Quorvex Actions',
  remaining: 7,
  limit: 90,
  hasMeter: true,
};
const CREDITS: AccountBalance = {
  type: 'managed_ai_credits',
  label: 'Quorvex Credits',
  remaining: 3,
  limit: null,
  hasMeter: false,
};

test.each([
  [{ use_managed_ai_credits: false, ai_provider_mode: 'managed' }, false],
  [{ ai_provider_mode: ' managed ' }, true],
  [{ ai_provider_mode: 'bring_your_own', account_credits: { balance_type: 'managed_ai_credits' } }, false],
  [{ ai_provider_mode: 'trial', account_credits: { balance_type: 'managed_ai_credits' } }, true],
  [{ account_credits: { balance_type: ' ' } }, null],
  [[], null],
])('%j states the managed route: %s', (payload, stated) => {
  expect(getAccountPayloadManagedMode(payload)).toBe(stated);
});

test.each([
  [
    'the record of the route',
    own,
    { action_balance: { credits_remaining: 420, monthly_allocation: 500 } },
    { ...METERED, remaining: 420, limit: 500 },
  ],
  ['numbers as text', own, { usage: { remaining: '5', cap: '10' } }, { ...METERED, remaining: 5, limit: 10 }],
  [
    'a meter without an allocation',
    own,
    { action_balance: { remaining: 1.5 } },
    { ...METERED, remaining: 1.5, limit: null, hasMeter: false },
  ],
  [
    'no meter for credits',
    managed,
    { managed_ai_credits: { balance_type: 'managed_ai_credits', remaining: 2, cap: 9 } },
    { ...CREDITS, remaining: 2 },
  ],
  [
    'a managed record on the own route',
    own,
    { account_credits: { balance_type: 'managed_ai_credits', remaining: 2 } },
    null,
  ],
  ['what was known of the managed route', { ...managed, balance: CREDITS }, {}, CREDITS],
  ['nothing of the other route', { ...managed, balance: METERED }, {}, { ...CREDITS, remaining: 0 }],
  [
    'figures of older answers',
    { ...own, balance: METERED },
    { actionsRemaining: 4 },
    { ...METERED, remaining: 4 },
  ],
  ['the balance in force', { ...own, balance: METERED }, {}, METERED],
])('a balance is read from %s', (_case, context, payload, balance) => {
  expect(normalizeAccountBalancePayload(payload, context)).toEqual(balance);
});

test.each([
  [50, 'critical'],
  [125, 'warning'],
  [126, null],
])('%i of 500 left', (remaining, level) => {
  const view = describeCounter({ ...METERED, remaining, limit: 500 }, { remaining, limit: 500 }, false);
  expect(view).toMatchObject({ figure: `${remaining}/500 left`, meter: { share: remaining / 5, level } });
});

test('credits have cents and no meter', () => {
  const view = describeCounter({ ...CREDITS, remaining: 12.5 }, { remaining: 12.5, limit: null }, true);
  expect(view).toEqual({ label: 'Quorvex Credits', figure: '12.50', isManagedCredits: true, meter: null });
});

test('an answer without an amount is none', () => {
  expect(readManagedAmount({ balance: 3 })).toBeNull();
});
