/*
 * Checks that seeding carries a stored model and its reasoning level over to the model's current
 * name. Storage is filled under former names, then the seeds are read.
 */
import { afterEach, expect, test } from 'vitest';
import { seedModel, seedReasoningLevels } from './seed.ts';

afterEach(() => localStorage.clear());

test.each([
  ['the name before', { 'gpt-6-sol': 'xhigh' }, 'xhigh'],
  ['the latest of its names', { 'gpt-5.6-sol': 'medium', 'gpt-6-sol': 'xhigh', codex: 'high' }, 'xhigh'],
  ['today’s name', { 'gpt-6-sol': 'xhigh', 'gpt-6.1-sol': 'medium' }, 'medium'],
])('a renamed model keeps the effort that was chosen under %s', (_name, stored, level) => {
  for (const [name, chosen] of Object.entries(stored)) {
    // Both routes get the same stored levels, so one expected level serves for the two tables.
    for (const route of ['', 'credits_'])
      localStorage.setItem(`quorvex_reasoning_level_${route}${name}`, chosen);
  }
  const { own, managed } = seedReasoningLevels(null);
  expect([own['gpt-6.1-sol'], managed['gpt-6.1-sol']]).toEqual([level, level]);
});

test('a profile that was saved under a model’s former name keeps the model', () => {
  localStorage.setItem('quorvex_selected_model', 'gpt-5.6-luna');
  expect(seedModel('codex')).toBe('gpt-6-luna');
  // The current name must also be written back to storage.
  expect(localStorage.getItem('quorvex_selected_model')).toBe('gpt-6-luna');
});
