/*
 * Checks how an answer is matched to its steer and when a steer is forgotten. Every test starts
 * from three steers of chat 'a', two of which share a stamp. Times are small plain numbers, passed
 * in as the current time, so no clock is needed.
 */
import { beforeEach, expect, test } from 'vitest';
import { STALE_STEER_ATTEMPT_MS, type SteerAttempt, SteerAttempts } from './steer-attempts.ts';

let attempts: SteerAttempts;

function attempt(requestId: string, clientSentAtMs: number): SteerAttempt {
  return {
    chatId: 'a',
    requestId,
    clientSentAtMs,
    content: requestId,
    images: [],
    executionProvider: 'claude',
    executionModel: 'm',
    state: 'pending',
  };
}

beforeEach(() => {
  attempts = new SteerAttempts();
  for (const [id, stamp] of [
    ['steer-1', 1],
    ['steer-2', 2],
    ['steer-3', 2],
  ] as const) {
    attempts.add(attempt(id, stamp));
  }
});

test.each([
  [{ session_id: ' a ', request_id: ' steer-2 ' }, 'steer-2'],
  [{ session_id: 'b', request_id: 'steer-2' }, undefined],
  [{ session_id: 'a', client_sent_at_ms: '1' }, 'steer-1'],
  [{ session_id: 'a', client_sent_at_ms: 2 }, undefined], // two steers share it
  [{ session_id: 'a', request_id: 'steer-9', client_sent_at_ms: 1 }, undefined],
])('%o finds %s', (answer, requestId) => {
  expect(attempts.findPendingSteerAttempt(answer, 3)?.requestId).toBe(requestId);
});

test('a steer is forgotten after ten minutes, or when too many follow it', () => {
  const first = { session_id: 'a', request_id: 'steer-1' };
  // Its age is 600000 - 1 = 599999 ms, just under the limit.
  expect(attempts.findPendingSteerAttempt(first, STALE_STEER_ATTEMPT_MS)).not.toBeNull();
  // With the three from the setup that makes 201. Adding prunes before it appends, so the next
  // lookup cuts the list to 200 and drops steer-1.
  for (let n = 0; n < 198; n++) attempts.add(attempt(`later-${n}`, 3));
  expect(attempts.findPendingSteerAttempt(first, 3)).toBeNull();
  expect(attempts.findPendingSteerAttempt({ session_id: 'a', request_id: 'steer-2' }, 3)).not.toBeNull();
  // An age of exactly ten minutes is already too old.
  expect(
    attempts.findPendingSteerAttempt({ session_id: 'a', request_id: 'steer-2' }, 2 + STALE_STEER_ATTEMPT_MS),
  ).toBeNull();
});
