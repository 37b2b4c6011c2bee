import { expect, test } from 'vitest';
import { createTestShell } from '../testing/test-kit.ts';

const FILES = { 'long.txt': 'ab '.repeat(300_000) };

test.each([
  ['many substitutions on one long line', `sed '${'s/a/c/g;s/c/a/g;'.repeat(500)}' long.txt`],
  ['many rules on one long line', `awk '${'/c/;'.repeat(20_000)}' long.txt`],
])('the deadline ends %s', async (_name, line) => {
  const { run } = createTestShell(FILES, { timeoutMs: 300 });
  expect(await run(line)).toMatchObject({ stdout: '', exitCode: 124, timedOut: true });
});

test('a script that blows up its text leaves the file alone', async () => {
  const { run, files } = createTestShell(FILES);
  const result = await run(`sed -i 's/a/${'x'.repeat(10_000)}/g' long.txt`);
  expect(result).toMatchObject({ stderr: 'sed: text too large\n', exitCode: 1 });
  expect(files.snapshot()).toEqual(FILES);
});
