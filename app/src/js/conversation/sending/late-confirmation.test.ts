import { expect, test } from 'vitest';
import { isLateConfirmation } from './late-confirmation.ts';

const MINUTE = 60_000;

test.each([
  // type, echoed stamp, stopping again, minutes since, late
  ['done', 5, false, 60, true],
  ['error', 5, true, 1, true],
  ['stopped', 6, false, 1, false], // it names the newer turn
  ['done', undefined, false, 1, false],
  ['stopped', undefined, false, 9, true],
  ['stopped', undefined, false, 11, false],
  ['stopped', undefined, true, 1, false],
] as const)('%s with stamp %s, stopping again %s, after %i min: %s', (type, stamp, again, minutes, late) => {
  const finish = { at: 0, clientSentAtMs: 5 };
  const end = { type, client_sent_at_ms: stamp };
  expect(isLateConfirmation(finish, end, again, minutes * MINUTE)).toBe(late);
});
