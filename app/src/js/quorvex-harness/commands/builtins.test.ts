import { expect, test } from 'vitest';
import { createTestShell, testCommands } from '../testing/test-kit.ts';

const FILES = {
  'folder/a.txt': 'x',
};

/** The answers of Bash and the GNU tools over the same files. */
testCommands(FILES, [
  ['echo -n hi', 'hi'],
  ["echo -e 'a\\tb'", 'a\tb\n'],
  ["echo -e 'a\\\\nb'", 'a\\nb\n'],
  ["echo -e -E 'a\\tb'", 'a\\tb\n'],
  ["echo '$&' constructor", '$& constructor\n'],
  ["printf '%s-%s\\n' a b", 'a-b\n'],
  ["printf '%d%%' 50", '50%'],
  ["printf 'a\\tb\\n'", 'a\tb\n'],
  ["printf '%s\\n' '$&'", '$&\n'],
  ['cd folder && cat a.txt', 'x'],
  ['printenv NOSUCH', '', '', 1],
  ['export A=1 B; printenv A', '1\n'],
  ['unset HOME; printenv HOME', '', '', 1],
  ['printf \'a b c\\nd\\n\' | { read x y; echo "$y"; }', 'b c\n'],
  ['printf \'one two\\nthree\\n\' | while read a b; do echo "$b,$a"; done', 'two,one\n,three\n'],
  [
    'printf \'a\\n  b   c\' | while IFS= read -r line || [ -n "$line" ]; do echo "[$line]"; done',
    '[a]\n[  b   c]\n',
  ],
  ['sleep 0.01 && echo woke', 'woke\n'],
]);

/** Ours, where they differ from Bash. */
testCommands({}, [
  ['cd nosuch; pwd', '/work\n', 'cd: nosuch: No such directory\n'],
  ['cd; pwd', '/work\n', 'cd without a folder: not supported, left out\n'],
  ['which -a ls nosuch', 'ls\n'],
  ['which nosuch', '', '', 1],
  ['printenv HOME', '\n'],
  ['set', 'HOME=\nPWD=/work\nTEMP=/tmp\nTMP=/tmp\nTMPDIR=/tmp\n'],
  ['set -euxo pipefail; set a=b; echo $a', 'b\n'],
  ['command export -p A=1=2; printenv A', '1=2\n'],
  ['constructor=1; unset constructor; printenv constructor', '', '', 1],
  ['f() { echo hi; }; unset f; f', '', 'f: command not supported\n', 127],
  ["echo -e '\\\\x\\0'", '\\x\0\n'],
  ["printf '%5s|%s|%d' 3.7", '  3.7||0'],
  ['read < /dev/null; read a < /dev/null || echo "[$a]"', '[]\n'],
  ['echo \'  x  y\' | { read a b; echo "[$a][$b]"; }', '[x][y]\n'],
  ["printf '%s\\n' 'C:\\a\\b a\\ b\\' c | { read f g; read h; echo $f $g $h; }", 'C:\\a\\b a\\ b\\ c\n'],
  ['sleep abc', '', '', 1],
  ['sleep -1', '', '', 1],
]);

test('a sleep that uses up the time keeps what was written before it', async () => {
  const { run, shell } = createTestShell();
  shell.wait = async (milliseconds) => milliseconds === 500;
  const expected = { stdout: 'a\n', stderr: '', exitCode: 124, timedOut: true };
  expect(await run('sleep 0.5; echo a; sleep 60; echo b')).toMatchObject(expected);
});
