import { expect, test } from 'vitest';
import {
  type AccountChange,
  addChange,
  hasLapsed,
  shouldPreserveLocalAiModeChoice,
} from './account-changes.ts';

const NOW = 1_800_000_000_000;
const CREDITS = true;
const OWN = false;

const route = (useQuorvexCredits: boolean, madeAt = NOW): AccountChange => ({
  useQuorvexCredits,
  autoPlaytest: false,
  madeAt,
});
const playtest = (autoPlaytest: boolean): AccountChange => ({ autoPlaytest, madeAt: NOW });

test.each<[string, AccountChange[], AccountChange[]]>([
  ['only the last switch of Auto Playtest', [playtest(false), playtest(true)], [playtest(true)]],
  ['a route without what it has overtaken', [playtest(true), route(OWN), route(CREDITS)], [route(CREDITS)]],
  [
    'Auto Playtest after the route, which turns it off',
    [route(CREDITS), playtest(true)],
    [route(CREDITS), playtest(true)],
  ],
])('what is sent: %s', (_case, switches, sent) => {
  expect(switches.reduce(addChange, [] as AccountChange[])).toEqual(sent);
});

test.each([
  // the user's switch, how many seconds ago, whether the edge has taken it; what the edge tells then; who pays, and is it
  // still sent
  [CREDITS, 119, 'unsaved', OWN, CREDITS, 'sent'],
  [CREDITS, 120, 'unsaved', OWN, OWN, 'lapsed'], // another computer may have chosen since
  [CREDITS, 119, 'saved', OWN, CREDITS, ''], // the edge still tells what it held before
  [CREDITS, 120, 'saved', OWN, OWN, ''],
  [OWN, 119, 'unsaved', CREDITS, OWN, 'sent'],
  [OWN, 86_400, 'unsaved', CREDITS, OWN, 'sent'], // else credits go that nobody wants to spend
  [OWN, 119, 'saved', CREDITS, OWN, ''],
  [OWN, 120, 'saved', CREDITS, CREDITS, ''],
  [OWN, 86_400, 'unsaved', OWN, OWN, 'sent'],
] as const)(
  'chosen %s, %i s ago, %s; the edge tells %s: %s pays, %s',
  (chosen, seconds, state, told, payer, sending) => {
    const madeAt = NOW - seconds * 1000;
    const waiting = state === 'unsaved' ? [route(chosen, madeAt)] : [];
    const choice = { value: chosen, untilMs: madeAt + 120_000 };
    const isKept = shouldPreserveLocalAiModeChoice(told, choice, waiting, NOW);
    expect(isKept ? chosen : told).toBe(payer);
    expect(waiting.map((change) => (hasLapsed(change, NOW) ? 'lapsed' : 'sent')).join()).toBe(sending);
  },
);
