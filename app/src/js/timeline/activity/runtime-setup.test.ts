/*
 * Checks the text made from a progress report, and that the percent can be read back out of that
 * text.
 */
import { expect, test } from 'vitest';
import { formatManagedRuntimeSetupProgress, parseManagedRuntimeSetupPercent } from './runtime-setup.ts';

/**
 * Divided by 1,048,576 these are exactly 12 and 30, so the expected text needs no rounding.
 */
const sizes = { downloadedBytes: 12_582_912, totalBytes: 31_457_280 };

test.each([
  [{ percent: 37.6, ...sizes }, '38% · 12 of 30 MB', 38],
  [{ percent: 140 }, '100%', 100],
  [{ percent: -1, ...sizes, totalBytes: 0 }, '0%', 0],
  [{ percent: '5', status: 'validating' }, 'verifying...', null],
  [{ status: 'complete' }, '100%', 100],
  [{ status: 'constructor' }, 'starting...', null],
  [null, 'starting...', null],
])('%o reads "%s"', (progress, detail, percent) => {
  expect(formatManagedRuntimeSetupProgress(progress)).toBe(detail);
  expect(parseManagedRuntimeSetupPercent(detail)).toBe(percent);
});
