import { expect, test, vi } from 'vitest';
import { createTestShell } from '../testing/test-kit.ts';

const FILES = { 'long.txt': 'ab '.repeat(300_000) };

test.each([
  ['many substitutions on one long line', `sed '${'s/a/c/g;s/c/a/g;'.repeat(500)}' long.txt`],
  ['many rules on one long line', `awk '${'/c/;'.repeat(20_000)}' long.txt`],
])('the deadline ends %s', async (_name, line) => {
  const { run } = createTestShell(FILES, { timeoutMs: 300 });
  expect(await run(line)).toMatchObject({ stdout: '', exitCode: 124, timedOut: true });
});

const SLOW_GLOB = `*${'a'.repeat(120)}b*`;

test.each([
  ['find', `find . -name '${SLOW_GLOB}'`],
  ['rg --files', `rg --files -g '${SLOW_GLOB}'`],
  ['file names', `echo ${SLOW_GLOB}`],
  ['case', `case a in ${'b) ;; '.repeat(100)} esac`],
  ['[[ ]]', `[[ ${'a == b || '.repeat(100)} a ]]`],
  ['test', `test ${'a =~ b -o '.repeat(100)} a`],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: a parameter of the shell
  ['trimmed variables', `x=a; echo ${'${x#b}'.repeat(100)}`],
])('the page has its turns between the patterns of %s', async (_name, line) => {
  const names = Array.from({ length: 1_000 }, (_, index) => 'a'.repeat(240) + index);
  const { run, shell } = createTestShell(Object.fromEntries(names.map((name) => [name, ''])));
  const turns = vi.spyOn(shell, 'yieldToUI');
  expect(await run(line)).toMatchObject({ stderr: '', exitCode: 0 });
  expect(turns.mock.calls.length).toBeGreaterThan(20);
});

test('a script that blows up its text leaves the file alone', async () => {
  const { run, files } = createTestShell(FILES);
  const result = await run(`sed -i 's/a/${'x'.repeat(10_000)}/g' long.txt`);
  expect(result).toMatchObject({
    stderr: 'sed: text too large; the run ended there, before any change\n',
    exitCode: 1,
  });
  expect(files.snapshot()).toEqual(FILES);
});
