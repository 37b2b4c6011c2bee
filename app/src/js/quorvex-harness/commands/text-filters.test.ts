import { describe, expect, test } from 'vitest';
import { createTestShell, testCommands } from '../testing/test-kit.ts';
import { joinLines } from '../text.ts';

const FILES = {
  'fruit.txt': 'pear\napple\nfig\napple\nbanana\n\nfig\nfig\n',
  'table.csv': 'id,name,size\n3,part,10\n1,model,2\n20,tool,10\n',
  'numbers.txt': '10\n9\n-2\n0.5\nx\n100\n',
  'open.txt': 'one two\n  three   four\nlast',
};

/** The answers of Bash and the GNU tools over the same files. */
testCommands(FILES, [
  ['nl table.csv', '     1\tid,name,size\n     2\t3,part,10\n     3\t1,model,2\n     4\t20,tool,10\n'],
  ['wc -l fruit.txt', '8 fruit.txt\n'],
  ['wc -l < fruit.txt', '8\n'],
  ['cat fruit.txt | wc -w', '7\n'],
  ['cat open.txt | wc -c', '27\n'],
  ["printf 'é😀' | wc -c", '6\n'],
  ['head -n 2 fruit.txt', 'pear\napple\n'],
  ['head -2 fruit.txt', 'pear\napple\n'],
  ['head -n2 fruit.txt', 'pear\napple\n'],
  ['head -c 5 fruit.txt', 'pear\n'],
  ['head -n 0 fruit.txt', ''],
  ['head table.csv', 'id,name,size\n3,part,10\n1,model,2\n20,tool,10\n'],
  ['tail -n 2 fruit.txt', 'fig\nfig\n'],
  ['tail -2 fruit.txt', 'fig\nfig\n'],
  ['tail -n +6 fruit.txt', '\nfig\nfig\n'],
  ['tail -c 5 fruit.txt', '\nfig\n'],
  ['tail -n 0 fruit.txt', ''],
  ['tail -n 99 table.csv', 'id,name,size\n3,part,10\n1,model,2\n20,tool,10\n'],
  ['tail -n +99 fruit.txt', ''],
  ['sort fruit.txt', '\napple\napple\nbanana\nfig\nfig\nfig\npear\n'],
  ['sort -u fruit.txt', '\napple\nbanana\nfig\npear\n'],
  ['sort -r fruit.txt', 'pear\nfig\nfig\nfig\nbanana\napple\napple\n\n'],
  ['sort -n numbers.txt', '-2\nx\n0.5\n9\n10\n100\n'],
  ['sort -rn numbers.txt', '100\n10\n9\n0.5\nx\n-2\n'],
  ['sort -nr numbers.txt', '100\n10\n9\n0.5\nx\n-2\n'],
  ['sort -ru fruit.txt', 'pear\nfig\nbanana\napple\n\n'],
  ['uniq fruit.txt', 'pear\napple\nfig\napple\nbanana\n\nfig\n'],
  [
    'uniq -c fruit.txt',
    '      1 pear\n      1 apple\n      1 fig\n      1 apple\n      1 banana\n      1 \n      2 fig\n',
  ],
  ['uniq -d fruit.txt', 'fig\n'],
  ['uniq -u fruit.txt', 'pear\napple\nfig\napple\nbanana\n\n'],
  ['sort fruit.txt | uniq -c | sort -rn | head -n 1', '      3 fig\n'],
  ['cut -d, -f2 table.csv', 'name\npart\nmodel\ntool\n'],
  ['cut -d , -f 2,3 table.csv', 'name,size\npart,10\nmodel,2\ntool,10\n'],
  ['cut -d, -f1-2 table.csv', 'id,name\n3,part\n1,model\n20,tool\n'],
  ['cut -c1-3 table.csv', 'id,\n3,p\n1,m\n20,\n'],
  ['cut -d, -f1 fruit.txt', 'pear\napple\nfig\napple\nbanana\n\nfig\nfig\n'],
  ['cut -c 2 table.csv', 'd\n,\n,\n0\n'],
  ['cat fruit.txt | tr a-z A-Z', 'PEAR\nAPPLE\nFIG\nAPPLE\nBANANA\n\nFIG\nFIG\n'],
  ["cat fruit.txt | tr '[:lower:]' '[:upper:]'", 'PEAR\nAPPLE\nFIG\nAPPLE\nBANANA\n\nFIG\nFIG\n'],
  ["cat fruit.txt | tr -d '\\n'", 'pearapplefigapplebananafigfig'],
  ["cat open.txt | tr -s ' '", 'one two\n three four\nlast'],
  ['cat fruit.txt | tr abc x', 'pexr\nxpple\nfig\nxpple\nxxnxnx\n\nfig\nfig\n'],
  ["cat open.txt | tr -s ' ' _", 'one_two\n_three_four\nlast'],
  ["cat open.txt | tr -s ' ' '\\n'", 'one\ntwo\nthree\nfour\nlast'],
  ['cat fruit.txt | tr -ds a p', 'per\nple\nfig\nple\nbnn\n\nfig\nfig\n'],
  ['echo a-z | tr a- x', 'xxz\n'],
]);

/** Ours, where they differ. */
testCommands(FILES, [
  ['nl -ba open.txt', '     1\tone two\n     2\t  three   four\n     3\tlast\n'],
  ['wc -wl open.txt numbers.txt', '3 5 open.txt\n6 6 numbers.txt\n'],
  ['wc -mc < open.txt', '27 27\n'],
  ['printf "a\r\nb" | head', 'a\nb\n'],
  ['tail -n 1 open.txt', 'last\n'],
  ['tail -n + open.txt', '', "tail -n '+': not supported\n", 2],
  ["printf 'b\\nB\\na\\nA\\n' | sort", 'a\nA\nb\nB\n'],
  ["printf '1 b\\n1 a\\n1 b\\n' | sort -nu", '1 b\n'],
  ['uniq -cd fruit.txt', '      2 fig\n'],
  ['cut -d, -f0-1 table.csv', '', "cut with the list '0-1': not supported\n", 2],
  ['cut open.txt', '', 'cut without a list: not supported\n', 2],
  ["echo 'a\\tb' | tr '\\\\\\\\' /", 'a/tb\n'],
]);

test('wc asks for the next files while it waits for one', async () => {
  const names = Array.from({ length: 10 }, (_, index) => `${index}.lua`);
  const { run, shell } = createTestShell(Object.fromEntries(names.map((name) => [name, 'x\n'])));
  const { readFile } = shell;
  const asked: string[] = [];
  let answerAll = () => {};
  const allAsked = new Promise<void>((resolve) => {
    answerAll = resolve;
  });
  shell.readFile = async (path) => {
    if (asked.push(path) === names.length) answerAll();
    await allAsked;
    return readFile.call(shell, path);
  };
  expect((await run('wc -l *.lua')).stdout).toBe(names.map((name) => `1 ${name}\n`).join(''));
});

test('hostile ranges end in a clean result', async () => {
  const { run } = createTestShell({ 'a.txt': 'a,b\n'.repeat(50) }, { maxOutputBytes: 10 });
  expect(await run('cut -d, -f1-999999999 a.txt')).toMatchObject({ stdout: 'a,b\na,b\na,', truncated: true });
  expect(await run("echo '\u{1F600}a' | tr '\u0001-\u{10FFFF}\u0001-\u{10FFFF}' x")).toMatchObject({
    stdout: 'xxx',
  });
});

describe('texts that are worked on in several turns', () => {
  const numbers = Array.from({ length: 5_000 }, (_, index) => (index * 2_003) % 5_000);
  const sorted = numbers.toSorted((one, other) => one - other);
  const { run } = createTestShell({
    'numbers.txt': joinLines(numbers.map(String)),
    'blanks.txt': `a${' '.repeat(50_000)}b ${'c'.repeat(50_000)}`,
    'same.txt': 'x\n'.repeat(20_000),
  });

  test.each([
    ['sort -n numbers.txt', joinLines(sorted.map(String))],
    ['sort -rn numbers.txt | head -n 2', '4999\n4998\n'],
    ['grep -n -C1 "^2500$" numbers.txt', '2500-497\n2501:2500\n2502-4503\n'],
    ['tr -s " c" < blanks.txt', 'a b c'],
    ['wc blanks.txt', '1 3 100003 blanks.txt\n'],
    ['uniq -c same.txt', '  20000 x\n'],
  ])('%s', async (line, stdout) => {
    expect((await run(line)).stdout).toBe(stdout);
  });
});
