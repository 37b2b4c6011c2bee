/*
 * Checks compiled globs against whole texts for each kind, then the cost of globs with many stars
 * or long retries.
 */
import { expect, test } from 'vitest';
import { compileGlob, type GlobKind } from './glob.ts';

test.each<[string, GlobKind, string, boolean]>([
  ['*.lua', 'segment', 'a.lua', true],
  ['*.lua', 'segment', 'a.luau', false],
  ['*', 'segment', 'a/b', false],
  ['*', 'value', 'a/b\nc', true],
  ['src/**/x?.lua', 'path', 'src/a/b/x1.lua', true],
  ['src/*.lua', 'path', 'src/a/b.lua', false],
  ['[ab]$', 'value', 'a$', true],
  ['[x', 'value', '[x', true],
  ['[z-a]', 'value', 'b', false],
  ['[^a-c]?\\', 'value', 'd🙂\\', true],
  ['**/*.lua', 'path', 'a/b/c.lua', true],
  ['a/**/b*/*c', 'path', 'a/x/b1/y/b2/zc', true],
  ['a/**/b*c', 'path', 'a/x/b/c', false],
  ['**', 'segment', 'a/b', false],
  ['a*a*b', 'value', 'aab-aab', true],
  ['a[*]b[[]', 'value', 'a*b[', true],
  ['*[^a]?b', 'value', '🙂🙂🙂b', true],
])('glob %s as a %s on %s: %s', (glob, kind, text, matches) => {
  expect(compileGlob(glob, kind)(text)).toBe(matches);
});

test('many wildcards do not run away', () => {
  // Only the latest star is retried, so the last one walks once over the remaining 19,980
  // characters.
  expect(compileGlob(`${'*a'.repeat(20)}*b`, 'value')('a'.repeat(20_000))).toBe(false);
  // Nearly a million starts each compare 1,000 letters before `b` fails, so this search has to
  // give up.
  const costly = compileGlob(`*${'a'.repeat(1_000)}b*`, 'value');
  expect(() => costly('a'.repeat(1_000_000))).toThrow('pattern too costly for this line');
});
