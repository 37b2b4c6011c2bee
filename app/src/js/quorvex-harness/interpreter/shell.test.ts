// biome-ignore-all lint/suspicious/noTemplateCurlyInString: these are parameters of the shell
/** What the interpreter does in its own way; `test/harness-bash.test.ts` compares it with Bash. */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { createTestShell, testCommands } from '../testing/test-kit.ts';

const FILES = { 'a.txt': 'one\ntwo\n', 'b.lua': 'return 1\n', 'src/c.lua': 'local x\n', '.env': 'k\n' };

describe('words', () => {
  testCommands(FILES, [
    [
      'echo "${N:-\'$(ls)\'}"; echo on',
      'on\n',
      "an expansion in single quotes in a default ('$(ls)'): not supported\n",
    ],
    ['echo a; echo <(ls); echo on', 'a\non\n', 'ProcSubst: not supported\n'],
    ['n=0; x=1; echo ${x:-$((n++))}; echo $n', '1\n0\n'],
    ['x=~/a; echo ~ $x | cat; [ -e ~ ] || echo none', '~ ~/a\nnone\n'],
    ['x=$(exit 3; echo no); echo "[$x] $?"', '[] 3\n'],
    ['v=$(frob); echo "[$v]"', '[]\n', 'frob: command not supported\n'],
    // A pattern finds hidden files too.
    ['echo *; echo *.none', '.env a.txt b.lua src\n*.none\n'],
    ['echo src\\*.lua C:\\a\\b a\\\\b \\\\host\\share', 'src/c.lua C:\\a\\b a\\b \\\\host\\share\n'],
  ]);
  test('a failed check of a variable ends the run and loses its output', async () => {
    expect(await createTestShell().run('echo a; echo ${x:?}')).toMatchObject({
      stdout: '',
      stderr: 'x: parameter null or not set\n',
      exitCode: 1,
    });
  });
});

describe('arithmetic', () => {
  testCommands({}, [
    ['echo $((5 % 0))', '', 'division by 0\n', 1],
    ['echo $((2 ** -1))', '', 'exponent -1: not supported\n', 2],
    ['x="1+2"; echo $((x))', '', "arithmetic on '1+2': not supported\n", 2],
  ]);
});

describe('conditions', () => {
  testCommands(FILES, [
    ['[[ abc == "a*" ]] && echo 1; test abc = "a*" || echo 2', '2\n'],
    [
      '[[ abc =~ "(" ]]; echo $?; [[ a.c =~ ^a\\.c\\$ ]]; echo $?; [[ "a.c$" =~ ^a\\.c\\$ ]] && echo 3',
      '1\n1\n3\n',
    ],
    ['test ! a = b -o a = a; echo $?; test 3 -lt 2.9; echo $?; test abc -eq 0; echo $?', '0\n1\n1\n'],
    ['[ -x a.txt ] && echo there; [ -e "" ]; echo $?', 'there\n1\n', 'test -x: not supported, left out\n'],
    ['[ 1 -eq 1; echo $?; [; echo $?; [ ]; echo $?', '2\n2\n1\n', '[: missing ]\n[: missing ]\n'],
  ]);
});

describe('control flow', () => {
  testCommands(FILES, [
    ['echo a; eval "break"; echo never', 'a\n'],
    ['exit 3 | cat; echo on; echo | exit 4; echo $?', 'on\n4\n'],
    ['f() { echo $X; X=2; }; X=1 f; echo "[$X]"', '1\n[]\n'],
    [
      'g() { local v=2 w; w=3; echo "$v"; }; f() { local v=1; g; echo "$v"; }; v=0; f; echo "$v[$w]"',
      '2\n1\n0[]\n',
    ],
    ['frob |& cat; frob | cat', 'frob: command not supported\n', 'frob: command not supported\n'],
    ['time ls; echo on', 'on\n', 'unsupported shell node: TimeClause\n'],
    // A loop that counts by a form that we lack would never end.
    [
      'i=0; while [ $i -lt 3 ]; do echo $i; declare -i i=i+1; done; echo "on $?"',
      '0\n0\non 2\n',
      'declare -i: not supported\n'.repeat(2),
    ],
    [
      'i=0; time ls; while [ $i -lt 3 ]; do i=$((i+1)); done; set a b; while [ $# -gt 0 ]; do shift; done; echo "$i $#"',
      '3 0\n',
      'unsupported shell node: TimeClause\n',
    ],
    [
      'false & echo $?; function constructor { echo f; }; constructor; toString',
      '1\nf\n',
      'toString: command not supported\n',
      127,
    ],
    ['cat nope || echo none', '', 'nope: No such file or directory\n', 1],
    ['echo a; if', '', 'quorvex-harness.sh:1:9: "if" must be followed by a statement list\n', 2],
  ]);
});

describe('redirections', () => {
  testCommands(FILES, [
    ['frob > o 2>&1; cat o', 'frob: command not supported\n'],
    ['frob > o', '', 'frob: command not supported\nfrob: command not supported, so o was left as it is\n', 2],
    ['cat <> a.txt; echo $?', '2\n', 'unsupported redirect: redirect(57)\n'],
    ['echo a > NUL; echo b >&-; echo c >&1; echo e >&o; cat o', 'c\ne\n'],
    ['echo d >&7', '', 'file descriptor 7: not supported\n', 2],
    ['cat < a.txt < b.lua; x=1 > o; ls o', 'return 1\no\n'],
    ['echo x > o 2> o; cat o', 'x\n'],
    ['cat <<-EOF\n\t\\$x \\"\n\t\t$((1+1))\\\\\n\tEOF', '$x \\"\n2\\\n'],
  ]);

  test('the empty path is never sent', async () => {
    const { run, files } = createTestShell(FILES);
    expect(await run('rm -rf "$UNSET"; echo a > "$UNSET"')).toMatchObject({
      stderr: 'No such file or directory; the run ended there, before any change\n',
      exitCode: 1,
    });
    expect(files.requests).toEqual([]);
  });
});

describe('wrappers', () => {
  testCommands(FILES, [
    [
      'command -v cat nosuch; command -v nosuch; echo $?; command command ls; echo $?',
      'cat\n1\n127\n',
      'command: command not supported\n',
    ],
    ['env FOO=1 printenv FOO; printenv FOO; env FOO=2 | grep FOO; echo "[$FOO]"', '1\nFOO=2\n[]\n'],
    [
      "printf 'a\\nb\\n' | xargs -I{} echo x{}y{}; printf 'a b' | xargs; printf '' | xargs echo no",
      'xaya\nxbyb\na b\n',
    ],
    ["printf '$&\\n' | xargs -I{} echo '<{}>'; echo x | xargs -L 1 echo; echo $?", '<$&>\nx\n0\n'],
    [
      'cmd /C TYPE a.txt; CMD.EXE /c type a.txt b.lua; type b.lua; cmd /c dir; echo $?',
      'one\ntwo\none\ntwo\nreturn 1\nreturn 1\n127\n',
      'cmd: command not supported\n',
    ],
    ['exit abc', '', '', 2],
    ['exit 300', '', '', 44],
    ['exit -1', '', '', 255],
  ]);
});

describe('limits', () => {
  test('the response is cut, while pipes, files and variables get everything', async () => {
    const { run, files } = createTestShell({ big: 'é'.repeat(50) }, { maxOutputBytes: 9 });
    expect(await run('cat big; true')).toMatchObject({ stdout: 'éééé\uFFFD', truncated: true });
    expect(await run('cat big | wc -c; x=$(cat big); echo ${#x}')).toMatchObject({
      stdout: '100\n50\n',
      truncated: false,
    });
    await run('for i in 1 2; do cat big; done > copy');
    expect(files.snapshot().copy).toHaveLength(100);
  });

  test.each([
    ['while true; do echo text; done', 'harness execution timed out\n', 124],
    ['f() { f; }; f', 'maximum nesting level exceeded (200)\n', 1],
    ['x=text; while true; do x="$x$x"; done', 'word or variable too long\n', 1],
    [`true${' | cat'.repeat(50_000)}`, 'command line too long\n', 2],
    [`cat <<'EOF'\n${'x\n'.repeat(1_500_000)}EOF`, 'command line too long\n', 2],
    [`echo ${'{a,b}'.repeat(200)}`, 'so many words from braces: not supported\n', 2],
    [`echo $((1${'+1'.repeat(5_000)}))`, 'command line is nested too deeply\n', 2],
  ])('%.40s ends cleanly', async (line, stderr, exitCode) => {
    // Only the endless loop may meet its deadline, however busy the machine.
    const { run } = createTestShell({}, { timeoutMs: exitCode === 124 ? 300 : 30_000 });
    expect(await run(line)).toMatchObject({ stdout: '', stderr, exitCode });
  });

  test('the page has its turns while functions call themselves', async () => {
    const { run } = createTestShell({}, { timeoutMs: 300 });
    const turn = vi.fn();
    setTimeout(turn);
    const line = 'f() { n=$((n + 1)); [ $n -lt 40 ] && { f; f; }; n=$((n - 1)); }; f';
    expect(await run(line)).toMatchObject({ timedOut: true });
    expect(turn).toHaveBeenCalled();
  });

  test.each([
    ['echo a; sleep 99; echo b', 'a\n'],
    ['(echo a; sleep 99; echo b) | tail -n 1', 'a\n'],
    ['echo "[$(sleep 99; echo a)]"', '[]\n'],
  ])('%s ends at the deadline with the output before it, and is no success', async (line, stdout) => {
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const answer = createTestShell().run(line);
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
    vi.runAllTimers();
    expect(await answer).toMatchObject({ stdout, exitCode: 124, timedOut: true });
  });

  test.each([
    ['a here-document', (text: string) => `cat > f <<'EOF'\n${text}EOF`],
    ['double quotes', (text: string) => `printf %s "${text}" > f`],
  ])('a long file can be written from %s', async (_name, line) => {
    const text = 'local x = 1\n'.repeat(10_000);
    const { run, files } = createTestShell();
    expect(await run(line(text))).toMatchObject({ stderr: '', exitCode: 0 });
    expect(files.snapshot()).toEqual({ f: text });
  });

  test('thousands of commands in one chain run', async () => {
    const { stdout } = await createTestShell().run(`true${' && true'.repeat(2_500)} && echo end`);
    expect(stdout).toBe('end\n');
  });
});
