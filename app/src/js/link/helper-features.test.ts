import { expect, test } from 'vitest';
import { fetchHelperFeatures, parseHelperFeatures } from './helper-features.ts';

test.each([
  [{ features: [' skills_v1 ', '', 7, ' '] }, ['skills_v1']],
  [{ features: 'skills_v1' }, []],
  [null, []],
])('%j lists the features %j', (health, features) => {
  expect([...parseHelperFeatures(health)]).toEqual(features);
});

test('a helper that can’t be asked has none', async () => {
  const fetchImpl = async () => new Response('<html>');
  expect(await fetchHelperFeatures('ws://localhost:1/ws', { fetchImpl })).toEqual(new Set());
});
