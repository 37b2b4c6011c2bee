import { expect, test } from 'vitest';
import { routePrompt } from './prompt-route.ts';

test.each([
  // running, stopping, compacting, queue mode, route
  [false, false, false, true, 'start'],
  [true, false, false, false, 'steer'],
  [true, false, false, true, 'queue'],
  [true, true, false, false, 'queue'],
  [true, false, true, false, 'queue'],
] as const)(
  'running %s, stopping %s, compacting %s, queue mode %s: %s',
  (running, stopping, compacting, queueMode, route) => {
    expect(routePrompt({ running, stopping, compacting }, queueMode)).toBe(route);
  },
);
