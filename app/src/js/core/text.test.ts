/*
 * Tables of inputs and expected texts for the small formatting helpers, chosen around their limits
 * and fallbacks.
 */
import { expect, test } from 'vitest';
import { escapeHtml } from './markup.ts';
import { formatDuration, isTempPath, lastNameOf, toPastTense, truncateMiddle } from './text.ts';

test.each([
  [undefined, ''],
  [null, ''],
  [42, '42'],
  [`<a href="x" title='y'>&amp;</a>`, '&lt;a href=&quot;x&quot; title=&#39;y&#39;&gt;&amp;amp;&lt;/a&gt;'],
])('%j is escaped', (value, expected) => {
  expect(escapeHtml(value)).toBe(expected);
});

// Seconds are rounded down, and minutes never turn into hours: 4,500,000 ms is 4,500 s, or 75m 0s.
test.each([
  [999, '999ms'],
  [1000, '1s'],
  [59_999, '59s'],
  [60_000, '1m 0s'],
  [4_500_000, '75m 0s'],
])('%i ms lasts %s', (milliseconds, expected) => {
  expect(formatDuration(milliseconds)).toBe(expected);
});

// A trailing separator leaves an empty last part, which is skipped; a path with no other parts
// comes back whole.
test.each([
  ['C:\\Games\\Obby\\', 'Obby'],
  ['/home/ann/obby/a.png', 'a.png'],
  ['/', '/'],
  ['', ''],
])('of %j the last name is %j', (path, name) => {
  expect(lastNameOf(path)).toBe(name);
});

test('a long text loses its middle', () => {
  // 41 units, one over the default limit of 40. Each end keeps floor((40 - 3) / 2) = 18, which
  // gives 39 with the dots.
  const text = `${'a'.repeat(20)}-${'b'.repeat(20)}`;
  expect(truncateMiddle(text)).toBe(`${'a'.repeat(18)}...${'b'.repeat(18)}`);
  expect(truncateMiddle(text.slice(1))).toBe(text.slice(1));
  expect(truncateMiddle(text, 3)).toBe('...');
});

// The whole label is looked up before its first word, and case counts. A leading space makes that
// word empty, so nothing matches.
test.each([
  ['Looking closer at', 'Looked closer at'],
  ['Searching the place', 'Searched the place'],
  ['searching the place', 'searching the place'],
  ['Pondering', 'Pondering'],
  ['constructor of Door', 'constructor of Door'],
  [' Reading', ' Reading'],
])('%s becomes %s', (label, expected) => {
  expect(toPastTense(label)).toBe(expected);
});

test.each([
  ['C:\\Users\\Ann\\AppData\\Local\\Temp\\a.lua', true],
  ['/var/folders/x1/a.lua', true],
  ['/home/ann/temperature/a.lua', false],
  ['', false],
])('%s is temporary: %s', (path, expected) => {
  expect(isTempPath(path)).toBe(expected);
});
