/*
 * Checks that the names of one provider give the same mark whatever their case and outer spaces,
 * and that `gemini` gives an empty string.
 */
import { expect, test } from 'vitest';
import { getProviderMarkSvg } from './provider-marks.ts';

test('a provider is known by each of its names', () => {
  expect(getProviderMarkSvg(' Codex ')).toBe(getProviderMarkSvg('OPENAI'));
  expect(getProviderMarkSvg('claude')).toBe(getProviderMarkSvg('anthropic'));
  expect(new Set(['codex', 'claude', 'quorvex', 'gemini', '', undefined].map(getProviderMarkSvg)).size).toBe(
    4,
  );
  expect(getProviderMarkSvg('gemini')).toBe('');
});
