import { expect, test } from 'vitest';
import { NO_ANSWER } from '../request.ts';
import { createTestShell, testCommands } from '../testing/test-kit.ts';

const FILES = {
  'fruit.txt': 'pear\napple\nfig\napple\nbanana\n\nfig\nfig\n',
  'main.lua': 'local a = 1\nprint(a)\nlocal function f(x)\n  return x + a\nend\n',
  'src/math.lua': 'local M = {}\nfunction M.add(a, b)\n  return a + b\nend\nreturn M\n',
  'empty.txt': '',
};

/** The answers of Bash and the GNU tools over the same files. */
testCommands(FILES, [
  ['grep fig fruit.txt', 'fig\nfig\nfig\n'],
  ['grep -n fig fruit.txt', '3:fig\n7:fig\n8:fig\n'],
  ['grep -c fig fruit.txt main.lua', 'fruit.txt:3\nmain.lua:0\n'],
  ['grep -v a fruit.txt', 'fig\n\nfig\nfig\n'],
  ['grep nothing fruit.txt', '', '', 1],
  ['grep -l fig fruit.txt main.lua', 'fruit.txt\n'],
  ['grep -L fig fruit.txt main.lua', 'main.lua\n'],
  ['grep -iw FIG fruit.txt', 'fig\nfig\nfig\n'],
  ['grep -w a main.lua', 'local a = 1\nprint(a)\n  return x + a\n'],
  ["grep -no 'f.g' fruit.txt", '3:fig\n7:fig\n8:fig\n'],
  ['grep -q fig fruit.txt', ''],
  ['grep -q nothing fruit.txt', '', '', 1],
  ['grep -m1 -A1 fig fruit.txt', 'fig\napple\n'],
  ['grep -n -B 1 fig fruit.txt', '2-apple\n3:fig\n--\n6-\n7:fig\n8:fig\n'],
  ['grep -n -C1 apple fruit.txt', '1-pear\n2:apple\n3-fig\n4:apple\n5-banana\n'],
  ['grep -n -C1 -e pear -e banana fruit.txt', '1:pear\n2-apple\n--\n4-apple\n5:banana\n6-\n'],
  ['grep -vn -C1 fig fruit.txt', '1:pear\n2:apple\n3-fig\n4:apple\n5:banana\n6:\n7-fig\n'],
  ["grep -F 'f(x)' main.lua", 'local function f(x)\n'],
  [
    "grep 'print(' main.lua; grep 'x)$' main.lua; echo '*a' | grep '^*a'",
    'print(a)\nlocal function f(x)\n*a\n',
  ],
  ['grep -Fw M.add src/math.lua', 'function M.add(a, b)\n'],
  ["grep -E 'pear|ban+a' fruit.txt", 'pear\nbanana\n'],
  ["grep 'pear\\|ban\\+a' fruit.txt", 'pear\nbanana\n'],
  ['grep "pear\nbanana" fruit.txt', 'pear\nbanana\n'],
  ["grep '^$' fruit.txt", '\n'],
  ["grep -c '' fruit.txt", '8\n'],
  ['grep -h local main.lua src/math.lua', 'local a = 1\nlocal function f(x)\nlocal M = {}\n'],
  [
    'grep -n local main.lua src/math.lua',
    'main.lua:1:local a = 1\nmain.lua:3:local function f(x)\nsrc/math.lua:1:local M = {}\n',
  ],
  ['grep -Hc local main.lua', 'main.lua:2\n'],
  ["grep -rn 'M.add' src", 'src/math.lua:2:function M.add(a, b)\n'],
  ['grep -rl M src', 'src/math.lua\n'],
  ['cat fruit.txt | grep -n fig', '3:fig\n7:fig\n8:fig\n'],
  ['cat empty.txt | grep fig', '', '', 1],
  ['grep -- -n main.lua', '', '', 1],
  ['echo a-n | grep -e -n', 'a-n\n'],
  ['grep -rh --exclude-dir=x add src', 'function M.add(a, b)\n'],
]);

/** Ours, where they differ from the GNU tool. */
testCommands(FILES, [
  ['grep fig', './fruit.txt:fig\n./fruit.txt:fig\n./fruit.txt:fig\n'],
  ['cat empty.txt | grep -c fig', '0\n', '', 1],
  ['grep fig nosuch || echo none', '', 'nosuch: No such file or directory\n', 1],
  ["grep 'f(x)|print' main.lua", 'print(a)\n'],
  ['printf \'f("x")\\na += 1\\nab\\n\' | grep \'f("x")\\|a += 1\'', 'f("x")\na += 1\n'],
  ["printf 'abab\\n(ab)\\n' | grep -o '(ab)\\{2\\}'", 'abab\n'],
  ["grep '[' main.lua", '', 'grep: Unterminated character class\n', 2],
  ["grep -E 'f(' main.lua", '', 'grep: Unterminated group\n', 2],
  ["grep -o 'a*' fruit.txt", 'a\n'.repeat(6)],
  ['grep -ov a fruit.txt', 'fig\n\nfig\nfig\n'],
  ['grep -lc fig fruit.txt main.lua', 'fruit.txt\nmain.lua:0\n'],
  [
    'grep -A1 -n function main.lua src/math.lua',
    'main.lua:3:local function f(x)\nmain.lua-4-  return x + a\nsrc/math.lua:2:function M.add(a, b)\nsrc/math.lua-3-  return a + b\n',
  ],
  ['grep -P --color=always -B word fig fruit.txt', 'fig\nfig\nfig\n'],
  ['grep', '', '', 1],
]);

testCommands(FILES, [
  ['rg pear fruit.txt', '1:pear\n'],
  [
    'rg -N "pear|return" fruit.txt src',
    'fruit.txt:pear\nsrc/math.lua:  return a + b\nsrc/math.lua:return M\n',
  ],
  ['cat fruit.txt | rg pear', 'pear\n'],
  [
    'rg "pear|return" fruit.txt src 2>&1 | tail -n 3 | head -n 2; touch x',
    'fruit.txt:1:pear\nsrc/math.lua:3:  return a + b\n',
  ],
  ['rg pear fruit.txt | head > o; cat o', 'pear\n'],
  ['cat fruit.txt | rg -nH pear', '<stdin>:1:pear\n'],
  ['rg -c function -g "*.lua"', './main.lua:1\n./src/math.lua:1\n'],
  ['echo M.add | xargs -I{} rg -l {}', './src/math.lua\n'],
  ['rg --files', './empty.txt\n./fruit.txt\n./main.lua\n./src/math.lua\n'],
  ['rg --files -g!*.lua', './empty.txt\n./fruit.txt\n'],
  ['rg --files --glob=src', './src/math.lua\n'],
  ['rg --files -g "**/*.lua" /work', 'main.lua\nsrc/math.lua\n'],
  ['rg --files main.lua -g "*.txt"', ''],
  ['rg --max-columns 200 --threads 2 pear fruit.txt', '1:pear\n'],
  [
    'rg --type-add "luau:*.luau" -t luau M.add src',
    'src/math.lua:2:function M.add(a, b)\n',
    'rg --type-add -t: not supported, left out\n',
  ],
]);

test('a picture in the folder costs the search nothing but a note', async () => {
  const others = { 'a.png': '', '.git/c': 'print', 'node_modules/d': 'print' };
  const { run, shell } = createTestShell({ ...others, 'b.lua': 'print(1)\n' });
  const readFile = shell.readFile.bind(shell);
  shell.readFile = async (path) => {
    if (path.endsWith('.png')) throw new Error('not UTF-8');
    return readFile(path);
  };
  expect(await run('rg print')).toMatchObject({
    stdout: './b.lua:1:print(1)\n',
    stderr: 'rg: 1 not searched, first ./a.png: not UTF-8\n',
    exitCode: 0,
  });
});

test('a path that the helper refuses is passed over and named', async () => {
  const { run, shell } = createTestShell({
    'a/b.lua': 'print(1)\n',
    'link.lua': '',
    'locked/c.lua': 'print',
    '.rgignore': '',
  });
  const { readFile, listDir } = shell;
  const refuse = () => Promise.reject(new Error('The path lies outside the workspace.'));
  shell.readFile = (path) => (path === './link.lua' ? refuse() : readFile.call(shell, path));
  shell.listDir = (path) => (path.endsWith('locked') ? refuse() : listDir.call(shell, path));
  const refusals = (name: string) =>
    ['./locked', './link.lua'].map((path) => `${name}: ${path}: The path lies outside the workspace.\n`);
  expect(await run('grep -rn print .')).toMatchObject({
    stdout: './a/b.lua:1:print(1)\n',
    stderr: refusals('grep').join(''),
    exitCode: 2,
  });
  expect(await run('rg --files')).toMatchObject({ stderr: refusals('rg')[0], exitCode: 2 });
  for (const line of ['rg -q print', 'rg print > /dev/null'])
    expect(await run(line)).toMatchObject({ exitCode: 0 });
  shell.readFile = refuse;
  expect(await run('rg --files | cat')).toMatchObject({
    stdout: expect.stringContaining('b.lua'),
    stderr: expect.stringContaining('.rgignore: The path'),
  });
  expect(await run("find . -name '*.lua'; echo */*.lua")).toMatchObject({
    stdout: './a/b.lua\n./link.lua\na/b.lua\n',
    stderr: "find: './locked': The path lies outside the workspace.\n",
  });
});

test('a lost connection ends the search, at the place of its file', async () => {
  const { run, shell } = createTestShell({ 'a.lua': 'print', 'b.lua': '', 'c.lua': '' });
  const lost = (message: string) => Object.assign(new Error(message), { code: NO_ANSWER });
  const readFile = shell.readFile.bind(shell);
  shell.readFile = async (path) => {
    if (path.endsWith('c.lua')) throw lost('a later failure that arrives first');
    const text = await readFile(path);
    if (path.endsWith('b.lua')) throw lost('WebSocket is not open');
    return text;
  };
  expect(await run('rg print')).toMatchObject({ stdout: '', stderr: 'WebSocket is not open\n', exitCode: 1 });
  expect(await run('rg -q print')).toMatchObject({ stderr: '', exitCode: 0 });
});

test('reads ahead, within a bound, and answers in the order of the files', async () => {
  const names = Array.from({ length: 200 }, (_, index) => `./${1_000 + index}`);
  const { run, shell } = createTestShell(Object.fromEntries(names.map((name) => [name, ''])));
  let open = 0;
  let most = 0;
  shell.readFile = async (path) => {
    most = Math.max(most, ++open);
    await new Promise((resolve) => setTimeout(resolve, 3 - (names.indexOf(path) % 3)));
    open--;
    return 'x';
  };
  expect((await run('rg -l x')).stdout).toBe(`${names.join('\n')}\n`);
  expect(most).toBe(64);
});

test('a pattern that takes too many steps fails the run, and never says "no match"', async () => {
  const { run } = createTestShell({ f: 'local function update part amount and so on\n' });
  expect(await run("grep -E '(\\w+ ?)+\\1;' f || echo none")).toMatchObject({
    stdout: '',
    stderr: 'regular expression too costly for this line\n',
    exitCode: 2,
  });
});
