import { expect, test } from 'vitest';
import { MAX_TABS, moveTab, readTabs, refreshTabs } from './tab-list.ts';

const many = Array.from({ length: MAX_TABS }, (_, index) => `c${index}`);
const settled = { exists: () => true, closingId: null };

test('a stored list keeps its ids, each once, up to the limit', () => {
  expect(readTabs(['a', 1, null, 'b', 'a'])).toEqual(['a', 'b']);
  expect(readTabs({ a: 1 })).toEqual([]);
  expect(readTabs([...many, 'x', 'y'])).toEqual(many);
});

test.each([
  ['a chat opened gets a tab at the right', ['a'], { ...settled, activeId: 'b' }, ['a', 'b']],
  [
    'a chat that is gone loses it',
    ['a', 'b'],
    { ...settled, exists: (id: string) => id === 'a', activeId: 'b' },
    ['a'],
  ],
  ['a tab just closed stays closed', ['a'], { ...settled, activeId: 'b', closingId: 'b' }, ['a']],
  ['a full strip drops the leftmost', many, { ...settled, activeId: 'new' }, [...many.slice(1), 'new']],
])('%s', (_, tabs, chats, expected) => {
  expect(refreshTabs(tabs, chats)).toEqual(expected);
});

test.each([
  ['a', 'c', true, 'bcad'],
  ['d', 'b', false, 'adbc'],
  ['a', 'a', true, 'abcd'],
  ['a', 'x', true, 'abcd'],
])('%s dropped on %s, after it: %s', (dragged, target, after, expected) => {
  expect(moveTab([...'abcd'], dragged, target, after).join('')).toBe(expected);
});
