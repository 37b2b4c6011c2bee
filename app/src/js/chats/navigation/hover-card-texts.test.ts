import { expect, test } from 'vitest';
import { abbreviateHomePath, formatRelativeTime } from './hover-card-texts.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

test.each([
  [-5, 'now'],
  [MINUTE - 1, 'now'],
  [59 * MINUTE, '59m'],
  [DAY - MINUTE, '23h'],
  [6 * DAY, '6d'],
  [29 * DAY, '4w'],
  [364 * DAY, '12mo'],
  [800 * DAY, '2y'],
])('a chat changed %i ms ago: %s', (elapsed, age) => {
  const now = 1000 * DAY;
  expect(formatRelativeTime(now - elapsed, now)).toBe(age);
});

test('no time, no age', () => {
  expect([0, -1, Number.NaN].map((time) => formatRelativeTime(time))).toEqual(['', '', '']);
});

test.each([
  ['C:\\Users\\ana\\Games\\obby', '~\\Games\\obby'],
  ['/home/ana/work', '~/work'],
  ['/Users/ana', '~'],
  ['/homework/x', '/homework/x'],
  ['D:\\Games\\obby', 'D:\\Games\\obby'],
])('%s is shown as %s', (path, shown) => {
  expect(abbreviateHomePath(path)).toBe(shown);
});
