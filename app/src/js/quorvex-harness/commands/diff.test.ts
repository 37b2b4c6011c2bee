import { expect, test } from 'vitest';
import { createTestShell, testCommands } from '../testing/test-kit.ts';

testCommands({ a: 'x\ny\n', b: 'x\nz\n', crlf: 'x\r\ny', empty: '', 'one.txt': '$&\n' }, [
  ['diff -q -U 10 a b', '--- a\n+++ b\n@@ -1,2 +1,2 @@\n x\n-y\n+z\n', '', 1],
  ['diff empty one.txt', '--- empty\n+++ one.txt\n@@ -0,0 +1,1 @@\n+$&\n', '', 1],
  ['diff -- one.txt empty', '--- one.txt\n+++ empty\n@@ -1,1 +0,0 @@\n-$&\n', '', 1],
  ['diff a crlf', '', 'diff: a and crlf differ in their line ends\n', 1],
  ["printf 'x' | diff - -", ''],
  ["printf 'x' | diff - a", '--- -\n+++ a\n@@ -1,1 +1,2 @@\n x\n+y\n', '', 1],
  ['diff a', '', 'diff: expected two file operands\n', 2],
  ['diff a nosuch', '', 'nosuch: No such file or directory\n', 1],
]);

const numbered = (count: number) => Array.from({ length: count }, (_, index) => `line ${index + 1}`);
const textOf = (lines: readonly string[]) => `${lines.join('\n')}\n`;

test.each([
  // unchanged lines between two changes, hunks
  [6, ['@@ -7,14 +7,14 @@']],
  [7, ['@@ -7,7 +7,7 @@', '@@ -15,7 +15,7 @@']],
])('changes %i lines apart', async (gap, hunks) => {
  const lines = numbered(40);
  const changed = lines.with(9, 'new').with(10 + gap, 'new');
  const { stdout } = await createTestShell({ a: textOf(lines), b: textOf(changed) }).run('diff a b');
  expect(stdout.split('\n').filter((line) => line.startsWith('@@'))).toEqual(hunks);
});

test('texts beyond the size of the table are only reported', async () => {
  const diff = (count: number) =>
    createTestShell({ a: textOf(numbered(count)), b: textOf([...numbered(count - 1), 'new']) }).run(
      'diff a b',
    );
  expect((await diff(1_999)).stdout).toContain('-line 1999\n+new\n');
  expect(await diff(2_000)).toMatchObject({
    stdout: '',
    stderr: 'diff: files a and b differ (too large for a line diff)\n',
    exitCode: 1,
  });
});
