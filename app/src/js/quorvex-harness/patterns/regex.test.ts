/*
 * Sends sed patterns through conversion, compilation and the search for all matches, then checks
 * how faulty patterns are refused.
 */
import { expect, test } from 'vitest';
import { compilePattern, matchAll, PatternError, sedRegexToPattern } from './regex.ts';

// `[[:digit:]_]*` on `a12_b` finds nothing at 0, `12_` from 1 to 4, and nothing at 5; the empty
// match at 4 touches the previous end and is dropped.
test.each([
  // pattern, extended, text, matches
  ['a\\+', false, 'aa+', ['aa']],
  ['a+', false, 'aa+', ['a+']],
  ['a+', true, 'aa+', ['aa']],
  ['\\(a\\|b\\)\\{2\\}', false, 'abc(a|b)', ['ab']],
  ['[]x]', false, 'a]x', [']', 'x']],
  ['[^]x]', true, 'a]x', ['a']],
  ['[[:digit:]_]*', false, 'a12_b', ['', '12_', '']],
  ['a*', false, 'baac', ['', 'aa', '']],
  ['(^|x)a', true, 'aaxa', ['a', 'xa']],
  ['^a$b^c\\|\\(^a\\)$', false, 'a$b^c', ['a$b^c']],
  // Characters of two units are matched whole, also by patterns that Unicode mode is strict about.
  ['.', true, '🙂a', ['🙂', 'a']],
  ['x*', true, '🙂', ['', '']],
  ['[^a\\-]\\ \\"{', true, '-🙂 "{', ['🙂 "{']],
])('sed pattern %s, extended %s, on %s', (source, extended, text, found) => {
  const pattern = compilePattern(sedRegexToPattern(source, extended));
  expect([...matchAll(pattern, text)].map((match) => match.groups[0])).toEqual(found);
});

test('a pattern that does not compile says why', () => {
  expect(() => compilePattern('(')).toThrow(PatternError);
  // Conversion throws here before anything is compiled, because a class name is still there after
  // the known ones are replaced.
  expect(() => sedRegexToPattern('[[:cntrl:]]', true)).toThrow('unsupported character class: [:cntrl:]');
});
