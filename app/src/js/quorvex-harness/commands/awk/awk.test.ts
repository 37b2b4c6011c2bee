/*
 * Runs awk command lines against two small files, once for programs that must give output and once
 * for those that must be refused. An answer row pairs a command with its expected output; a
 * refusal row adds the error text and the exit code.
 */
import { describe } from 'vitest';
import { testCommands } from '../../testing/test-kit.ts';

/**
 * The blank third lines give a record with no fields, and the leading spaces must not create an
 * empty first field. `$&` has a special meaning in JavaScript replacement strings, so it must come
 * through unchanged.
 */
const FILES = {
  'people.txt': '  ann 30  york\nbob 25 rome\n\nadam 41 oslo\n',
  'rows.csv': 'id,name\n1,$&\n\n2,b;c\n',
};

describe('answers', () => {
  // A comma prints a space and mere adjacency joins, so the blank record 3 gives ` 3-`, a tab and
  // `"0`. With `NR==2`, `{}` prints nothing while a missing action prints the line, hence bob
  // twice rather than three times.
  testCommands(FILES, [
    ["awk '{print $1}' people.txt", 'ann\nbob\n\nadam\n'],
    [
      'gawk \'{print $2,$1 NR "-\\t\\"" NF}\' people.txt',
      '30 ann1-\t"3\n25 bob2-\t"3\n 3-\t"0\n41 adam4-\t"3\n',
    ],
    ['awk \'NR==1{print 1.50, $0, $9, "a}b",}\' people.txt', '1.5   ann 30  york  a}b \n'],
    ["awk 'NR>1 && NF>0' people.txt", 'bob 25 rome\nadam 41 oslo\n'],
    ["awk '/^b/ || /os[l]o$/ {print $1}; NF != 3 {print NR}' people.txt", 'bob\n3\nadam\n'],
    ["awk '/[{;]/' rows.csv", '2,b;c\n'],
    ["awk 'NR==2 {}; NR==2 {print}; NR==2' people.txt", 'bob 25 rome\nbob 25 rome\n'],
    ["awk -F, '{print NF, $2}' rows.csv", '2 name\n2 $&\n0 \n2 b;c\n'],
    ["awk -F '(,|;)' '{print NF $2}' rows.csv", '2name\n2$&\n0\n3b\n'],
    ["printf 'a  b|c' | awk -F ' ' '{print NF}'", '2\n'],
    ["printf 'a.b|c' | awk -F'|' '{print $2}' - people.txt", 'c\n\n\n\n\n'],
    ["awk '' nosuch.txt", ''],
  ]);
});

describe('refusals', () => {
  // Program errors exit with 2, a missing file with 1.
  testCommands(FILES, [
    ['awk -v x=1 p', '', 'awk: -v variables are not supported\n', 2],
    ['awk -f p.awk', '', 'awk: -f program files are not supported\n', 2],
    ['awk -F,', '', 'awk: missing program\n', 2],
    ["awk 'BEGIN {print 1}'", '', 'awk: BEGIN/END blocks are not supported\n', 2],
    ["awk '$1 == 2'", '', 'awk: unsupported pattern: $1 == 2\n', 2],
    ["awk '!/a/'", '', 'awk: unsupported pattern: !/a/\n', 2],
    ["awk '/bob/,/adam/'", '', 'awk: unsupported pattern: /bob/,/adam/\n', 2],
    ['awk \'{printf "a"}\'', '', 'awk: unsupported action: printf\n', 2],
    ["awk '{print $NF}'", '', 'awk: unsupported field reference\n', 2],
    ["awk '{print $1; print $2}'", '', 'awk: unsupported print argument near: ; print $2\n', 2],
    ['awk \'{print $1 > "a long name"}\'', '', 'awk: unsupported print argument near: > "a long na\n', 2],
    ["awk '/[[:cntrl:]]/'", '', 'awk: unsupported character class: [:cntrl:]\n', 2],
    ["awk '{print}' nosuch.txt", '', 'nosuch.txt: No such file or directory\n', 1],
  ]);
});
