/*
 * An idle chat starts a turn even in queue mode; a busy one steers unless queue mode or a pending
 * stop queues it.
 */
import { expect, test } from 'vitest';
import { routePrompt } from './prompt-route.ts';

test.each([
  // running, stopping, queue mode, route
  [false, false, true, 'start'],
  [true, false, false, 'steer'],
  [true, false, true, 'queue'],
  [true, true, false, 'queue'],
] as const)('running %s, stopping %s, queue mode %s: %s', (running, stopping, queueMode, route) => {
  expect(routePrompt({ running, stopping }, queueMode)).toBe(route);
});
