import { expect, test } from 'vitest';
import { diffOf } from './diff.ts';

const SIGNS = { added: '+', removed: '-', context: ' ', separator: '~' };

function draw(before: string, after: string): string[] {
  return diffOf(before, after).map(
    ({ type, lineNum = '', content = '' }) => `${SIGNS[type]}${lineNum} ${content}`,
  );
}

test('shows each change with its surroundings and its numbers', () => {
  const before = 'a\nb\nc\nd\ne\nf\ng\nh\ni\nj\nk\nl\n';
  const after = 'a\nB\nc\nd\ne\nf\ng\nh\ni\nj\nk\nnew\nl\n';
  expect(draw(before, after)).toEqual([
    ' 1 a',
    '-2 b',
    '+2 B',
    ' 3 c',
    ' 4 d',
    ' 5 e',
    '~ ',
    ' 9 i',
    ' 10 j',
    ' 11 k',
    '+12 new',
    ' 13 l',
  ]);
});

test.each([
  ['', 'a\nb\n', ['+1 a', '+2 b']],
  ['a\nb\n', '', ['-1 a', '-2 b']],
  ['a\n', 'a\n', []],
  ['x\nx\n', 'x\nx\nx\n', [' 1 x', ' 2 x', '+3 x']],
  ['a\nb\nc\nb\nd\n', 'a\nc\nb\nb\nd\n', [' 1 a', '-2 b', ' 2 c', '+3 b', ' 4 b', ' 5 d']],
])('%j to %j', (before, after, lines) => {
  expect(draw(before, after)).toEqual(lines);
});
