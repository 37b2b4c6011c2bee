/*
 * Holds `LinearPattern` to the results of the built-in `RegExp`, then checks that costly searches
 * end. The first table calls the matcher directly; the later tests go through `compilePattern`,
 * which callers use. Costly searches must either answer quickly or throw, and the clock is mocked
 * where the time limit itself is tested.
 */
import { expect, test, vi } from 'vitest';
import { LinearPattern } from './linear-pattern.ts';
import { readPattern } from './pattern-tree.ts';
import { compilePattern } from './regex.ts';
import { isPatternWorkDue } from './work.ts';

test.each([
  ['(a|ab)(c|bcd)?(d*)', '', 'xabcdd'],
  ['(?:(a)|(b)|c)+', '', 'abc'],
  ['(a*)*b|(a+?)(a*)', '', 'aaa'],
  ['^(\\w+)\\s*=\\s*"([^"]*)"$', '', 'name = "value"'],
  ['(x{2,3}){2}', '', 'xxxxxxx'],
  ['\\bÉT|[à-ï]+\\B', 'i', 'un été'],
  ['(?<mark>.)\\W??$', 'u', 'ok 😀!'],
  ['(\\w*?)+', '', 'abc def'],
  ['((a*)*b?)*?c', '', 'aabac'],
  ['(\\w+) \\1\\b', 'i', 'a the The end'],
  ['(?=(a+))a*b\\1', '', 'baaabac'],
  ['(?<!\\w)(?<=[ -] ?)x+(?!y)', '', 'ax xy - xx'],
  ['a]{,2}{', '', 'a]{,2}{'],
  ['[^b]+(.*)b.*?😀', 'u', 'a😀b😀😀b😀b'],
])('finds with %s what the engine finds', (source, flags, text) => {
  // Both sides must agree on groups as well as on the range: `(x{2,3}){2}` on seven `x` ends at 6,
  // with `xxx` as its group.
  const pattern = readPattern(source);
  const found = new LinearPattern(pattern, flags).exec(text, 0);
  const expected = new RegExp(source, flags).exec(text);
  expect(found).toEqual({
    index: expected?.index,
    end: (expected?.index ?? 0) + (expected?.[0].length ?? 0),
    groups: [...(expected ?? [])],
  });
});

test.each([
  // The engine itself would take years for these, and minutes for the last.
  ['^(a+)+$', 'a'.repeat(60)],
  ['^((\\w*\\s*)*,?)*;', 'local a, b, c = 1 '],
  ['(a|a)*b', 'a'.repeat(60)],
  ['a.*b.*c.*d.*e', 'abcd'.repeat(2_000)],
  ['(?:(?:){99999}){99999}(a|aa)*b', 'a'.repeat(60)],
])('%s does not run away', (source, text) => {
  // No text holds the character that its pattern needs at the end, so every way through has to be
  // ruled out.
  expect(compilePattern(source).test(`${text}!`)).toBe(false);
});

test.each([
  ['counts inside each other', '((\\w{10}){10}){10};', 1_000_000, 'too costly for this line'],
  ['seven levels of them', `${'('.repeat(7)}\\w${'){10}'.repeat(7)};`, 1_000_000, 'too large'],
  ['a long list of words', 'word|'.repeat(20_000), 10, 'too large'],
])('%s: fails instead of holding the page', (_name, source, length, message) => {
  expect(() => compilePattern(source).test('a'.repeat(length))).toThrow(message);
});

test('a search also ends by the clock, since some steps take long', () => {
  const search = () => compilePattern('(a|aa)+$').exec('a'.repeat(100_000))?.end;
  // While the clock stands still, only the count of steps could stop the search, and it finishes.
  // Afterwards each reading is a second later, so the same search must throw.
  let now = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now);
  expect(search()).toBe(100_000);
  clock.mockImplementation(() => (now += 1_000));
  expect(search).toThrow('too costly for this line');
  clock.mockRestore();
});

test('words of any alphabet take no more work than plain ones', () => {
  const line = '\u4e00\u58eb'.repeat(2_200);
  // This first answer is dropped; the one after the match is what counts.
  isPatternWorkDue();
  expect(compilePattern('\\w+;').test(line)).toBe(false);
  expect(isPatternWorkDue()).toBe(false);
});

test('many words of any alphabet in a row are compiled at once', () => {
  const started = performance.now();
  // The text has seven characters, too few for nine in a row, so the answer is false whatever `\W`
  // takes in.
  expect(compilePattern('\\W'.repeat(9)).test('gr\u00f6\u00dfe \u2192')).toBe(false);
  // The engine alone takes several seconds.
  expect(performance.now() - started).toBeLessThan(1_000);
});
