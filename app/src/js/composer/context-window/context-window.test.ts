import { describe, expect, test } from 'vitest';
import { createTestChat } from '../../testing/test-hub.ts';
import {
  appendContextWindowActivity,
  clearContextWindowActivities,
  deriveLatestContextWindowSnapshot,
  formatContextWindowTokens,
  migrateLegacyContextWindowActivities,
} from './context-window.ts';
import { normalizeContextWindowUsage } from './reading.ts';
import { describeContextUsage, getContextUsageModelLabel, ringColour } from './ring-texts.ts';

describe('a reading', () => {
  test.each([
    ['past the window by less than a turn stays', { usedTokens: 418_000, maxTokens: 380_000 }, 418_000, null],
    [
      'that is the session’s total gives way to the latest request',
      { used_tokens: 420_000, max_tokens: 380_000, last_used_tokens: 150_000 },
      150_000,
      420_000,
    ],
    [
      'keeps the larger total',
      { usedTokens: 420_000, maxTokens: 380_000, lastUsedTokens: 150_000, totalProcessedTokens: 900_000 },
      150_000,
      900_000,
    ],
    ['takes numbers written as text', { usedTokens: ' 1200 ' }, 1200, null],
  ])('%s', (_, payload, usedTokens, totalProcessedTokens) => {
    expect(normalizeContextWindowUsage(payload)).toMatchObject({ usedTokens, totalProcessedTokens });
  });

  test.each([
    ['no object', 'full'],
    ['no tokens', { usedTokens: 0 }],
    ['a blank that hides its twin', { usedTokens: '', used_tokens: 5 }],
    ['a total without the latest request', { usedTokens: 3_000_000, maxTokens: 380_000 }],
    ['a total twice', { usedTokens: 3_000_000, maxTokens: 380_000, lastUsedTokens: 3_000_000 }],
  ])('%s is none', (_, payload) => {
    expect(normalizeContextWindowUsage(payload)).toBeNull();
  });
});

test('a chat keeps each new reading once, shows the newest usable one, and forgets them all together', () => {
  const other = { kind: 'note' };
  const chat = createTestChat({ activities: [other] });
  const reading = { provider: 'Codex ', used_tokens: 150_000, context_window: 200_000, updated_at: 8.64e20 };
  expect(appendContextWindowActivity(chat, reading)).toMatchObject({ changed: true });
  expect(appendContextWindowActivity(chat, { ...reading, last_output_tokens: 7 })).toMatchObject({
    changed: false,
  });
  chat.activities?.push({ kind: 'context-window.updated', payload: { usedTokens: 0 } });
  expect(deriveLatestContextWindowSnapshot(chat.activities)).toMatchObject({
    provider: 'codex',
    usedPercentage: 75,
  });
  expect(clearContextWindowActivities(chat)).toBe(true);
  expect(clearContextWindowActivities(chat)).toBe(false);
  expect(chat.activities).toEqual([other]);
});

test('a chat of an earlier version brings its reading along', () => {
  const chat = createTestChat({ activities: null, contextUsage: { usedTokens: 10, updatedAt: 1000 } });
  expect(migrateLegacyContextWindowActivities(chat, { fallbackModel: 'gpt-7' })).toBe(true);
  expect(chat).toMatchObject({
    contextUsage: null,
    activities: [{ createdAt: '1970-01-01T00:00:01.000Z', payload: { model: 'gpt-7' } }],
  });
});

test.each([
  [undefined, '0'],
  [950, '950'],
  [1000, '1k'],
  [1250, '1.3k'],
  [9999, '10k'],
  [999_600, '1000k'],
  [1_500_000, '1.5m'],
])('%s tokens: %s', (tokens, text) => {
  expect(formatContextWindowTokens(tokens)).toBe(text);
});

test.each([
  ['opus', 'claude', 'Claude Opus 5.5'],
  ['gpt-7', 'codex', 'gpt-7'],
  ['claude-fable-5-1-preview[1M]', 'claude', 'Claude Fable 5.1 [1M]'],
  ['claude-haiku-4-5', 'claude', 'Claude Haiku'],
])('the model %s is called %s: %s', (model, provider, label) => {
  expect(getContextUsageModelLabel(model, provider)).toBe(label);
});

test('the ring tells shares where the window is known, and turns amber and red', () => {
  const usage = { provider: 'codex', model: 'gpt-6.1-sol', usedTokens: 150_000 } as const;
  expect(
    describeContextUsage({
      ...usage,
      maxTokens: 200_000,
      totalProcessedTokens: 420_000,
      usedPercentage: 75,
      compactsAutomatically: true,
    }),
  ).toEqual({
    label: 'Context window 75% used',
    primary: '75% • 150k/200k context used',
    secondary:
      'Total processed: 420k tokens • Codex • GPT 6.1 Sol • Codex compacts context automatically when needed.',
  });
  expect(describeContextUsage({ ...usage, usedPercentage: null }).primary).toBe('150k tokens used so far');
  const colours = [null, 74.9995, 75, 90].map(ringColour);
  expect(new Set(colours).size).toBe(4);
});
