/*
 * Runs the storage helpers against a Map that takes the place of `localStorage` and can be told to
 * refuse writes. The helpers look the global up at each call, so stubbing it after their import is
 * enough.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { getBool, getJSON, getRaw, reasoningLevelKey, remove, set, setJSON } from './storage.ts';

const entries = new Map<string, string>();
const full = new Error('quota');
let refuses: boolean;

beforeEach(() => {
  entries.clear();
  refuses = false;
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem(key: string, value: string) {
      if (refuses) throw full;
      entries.set(key, value);
    },
    removeItem: (key: string) => entries.delete(key),
  });
});

test('values keep the encodings that direct readers expect', () => {
  set('on', true);
  set('flag', '1');
  setJSON('list', [1]);
  expect(Object.fromEntries(entries)).toEqual({ on: 'true', flag: '1', list: '[1]' });
  // Only the text "true" counts as true, so a one-way flag stored as "1" reads as false here.
  expect([getBool('on'), getBool('flag'), getBool('absent')]).toEqual([true, false, false]);
  expect([getJSON('list', []), getJSON('absent', 'none')]).toEqual([[1], 'none']);
  // Text cut off in the middle isn't JSON, so the next read gives the fallback.
  set('list', '[1');
  expect(getJSON('list', [])).toEqual([]);
  remove('on');
  expect(getRaw('on')).toBeNull();
});

test('a refused choice is no failure, a refused record is', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  refuses = true;
  set('on', true);
  expect(warn).toHaveBeenCalledOnce();
  // Unlike `set`, `setJSON` lets the error through to its caller.
  expect(() => setJSON('tree', [])).toThrow(full);
});

test('the two routes keep their levels apart', () => {
  expect(reasoningLevelKey('m-1')).toBe('quorvex_reasoning_level_m-1');
  expect(reasoningLevelKey('m-1', { credits: true })).toBe('quorvex_reasoning_level_credits_m-1');
});
