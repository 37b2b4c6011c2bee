import { expect, test } from 'vitest';
import * as catalog from './model-catalog.ts';

test.each([
  [' GPT-6-SOL ', 'gpt-6.1-sol'],
  ['sonnet', 'claude-opus-5-5[1m]'],
  ['claude-sonnet-5.5[1m]', 'claude-sonnet-5-5'],
  ['claude-opus-4.7', 'claude-opus-5-5[1m]'],
  ['gemini', 'quorvex-glint'],
  ['gpt-5.1-codex', 'claude-opus-5-5[1m]'],
  [undefined, 'claude-opus-5-5[1m]'],
])('a saved model %s is %s', (saved, model) => {
  expect(catalog.normalizeSelectedModel(saved)).toBe(model);
});

test('every catalog model resolves to itself', () => {
  for (const { value } of catalog.MODEL_CATALOG) expect(catalog.normalizeSelectedModel(value)).toBe(value);
});

test.each([
  // model, managed route, free plan, highest level, default
  ['claude-opus-5-5[1m]', false, false, 'xhigh', 'high'],
  ['gpt-6.1-sol', false, false, 'ultra', 'low'],
  ['gpt-6.1-sol', false, true, 'max', 'low'],
  ['gpt-6-luna', false, false, 'max', 'medium'],
  ['gpt-6-luna', true, false, 'xhigh', 'medium'],
  ['gpt-5.3-codex-spark', false, false, 'high', 'low'],
  ['quorvex-glint', false, false, 'high', 'high'],
  ['gpt-6-astra', true, false, 'xhigh', 'low'],
] as const)(
  '%s, managed %s, free plan %s: up to %s, default %s',
  (model, managed, free, highest, standard) => {
    expect(catalog.getSupportedReasoningLevelsForModel(model, managed, free).at(-1)).toBe(highest);
    expect(catalog.getDefaultReasoningLevelForModel(model, managed)).toBe(standard);
  },
);

test.each([
  ['gpt-5.5', 'xhigh', 'xhigh'],
  ['gpt-5.5', 'max', 'low'],
  ['quorvex-glint', 'high', 'low'],
])('the managed default takes over from %s at %s the level %s', (source, level, taken) => {
  expect(catalog.getMigratedQuorvexCreditsReasoningLevel(source, level)).toBe(taken);
});

test('the two fast modes never stand in for each other', () => {
  expect(catalog.supportsFastModeForModel('gpt-6-luna')).toBe(true);
  expect(catalog.supportsFastModeForModel('gpt-6-luna', true)).toBe(false);
  expect(catalog.supportsQuorvexCreditsFastModeForModel('gpt-6-luna')).toBe(false);
  expect(catalog.supportsQuorvexCreditsFastModeForModel('gpt-6-astra')).toBe(true);
});
