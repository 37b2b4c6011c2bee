import { expect, test } from 'vitest';
import { LinearPattern } from './linear-pattern.ts';
import { readPattern } from './pattern-tree.ts';
import { compilePattern } from './regex.ts';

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
])('%s does not run away', (source, text) => {
  expect(compilePattern(source).test(`${text}!`)).toBe(false);
});
