/*
 * Checks how a health answer becomes a set of features, and that an unreadable one is asked for
 * again before the set is left empty.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { fetchHelperFeatures, parseHelperFeatures } from './helper-features.ts';

// Names are trimmed before blanks are dropped, and a string in place of the list counts as no
// list.
test.each([
  [{ features: [' skills_v1 ', '', 7, ' '] }, ['skills_v1']],
  [{ features: 'skills_v1' }, []],
  [null, []],
])('%j lists the features %j', (health, features) => {
  expect([...parseHelperFeatures(health)]).toEqual(features);
});

describe('a helper that gives no answer', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  // Once the answers run out, '<html>' fails to parse as JSON. The timers must run before the
  // result is awaited, or the pause between attempts would never end.
  async function ask(...answers: string[]) {
    const fetchImpl = async () => new Response(answers.shift() ?? '<html>');
    const features = fetchHelperFeatures('ws://localhost:1/ws', { fetchImpl });
    await vi.runAllTimersAsync();
    return [...(await features)];
  }

  test('is asked again: it may only be busy', async () => {
    expect(await ask('<html>', '{"features":["skills_v1"]}')).toEqual(['skills_v1']);
  });

  test('has no features in the end', async () => {
    expect(await ask()).toEqual([]);
  });
});
