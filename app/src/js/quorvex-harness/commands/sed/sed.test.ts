import { describe, expect, test } from 'vitest';
import { createTestShell, testCommands } from '../../testing/test-kit.ts';

const FILES = {
  'letters.txt': 'a\nb\nc\nd\ne\nf\n',
  'fruit.txt': 'pear fig\nfig fig\napple\n',
};

describe('answers', () => {
  testCommands(FILES, [
    ['sed -n 1,3p letters.txt', 'a\nb\nc\n'],
    ['sed 2,1p letters.txt | sed -n 2,3p', 'b\nb\n'],
    ["sed -n '/b/,/[a-c]/p' letters.txt", 'b\nc\n'],
    ["sed -n '/e/,/never/p' letters.txt", 'e\nf\n'],
    ["sed -n '$=' letters.txt", '6\n'],
    ["printf '' | sed -n '$='", ''],
    ["sed '/b/,$d;s/a/x/p' letters.txt", 'x\nx\n'],
    ["sed 's/fig/kiwi/2' fruit.txt", 'pear fig\nfig kiwi\napple\n'],
    ["sed 's/fig/kiwi/2g' fruit.txt", 'pear fig\nfig kiwi\napple\n'],
    ["sed -n 's/fig/x/gp;s/pear/y/p' fruit.txt", 'pear x\ny x\nx x\n'],
    ["sed 's//>/' fruit.txt", '', 'sed: unsupported use of an empty pattern\n', 1],
    ["sed -n 's/FIG/&&/Ip' fruit.txt", 'pear figfig\nfigfig fig\n'],
    ["printf 'abc' | sed 's/x*/-/g'", '-a-b-c-\n'],
    ["printf 'a+aa' | sed -e 's/a+/1/' -e 's/a\\+/2/'", '12\n'],
    ["printf 'a+aa' | sed -E 's/a\\+/1/;s/a+/2/'", '12\n'],
    ["printf 'ab' | sed -E 's|(a)(x)?(b)|\\3\\2\\1\\0&|'", 'baabab\n'],
    ["printf 'a' | sed 's/a/$& $1 $$ \\& \\\\ \\n\\t./'", '$a $1 $$ & \\ \n\t.\n'],
    ["printf 'a/b|c' | sed 's|/b\\||/|'", 'a/c\n'],
    ["sed -n '/B/Ip;1p' letters.txt fruit.txt", 'a\nb\npear fig\n'],
    ["printf 'x' | sed -n -e p - letters.txt", 'x\na\nb\nc\nd\ne\nf\n'],
  ]);
});

describe('refusals', () => {
  testCommands(FILES, [
    ['sed --debug p', '', 'sed: unsupported option: --debug\n', 1],
    ['sed -n', '', 'sed: missing script\n', 1],
    ['sed -i p', '', 'sed: -i requires a file operand\n', 1],
    ['sed 1,+2p', '', 'sed: unsupported expression: missing range end\n', 1],
    ['sed s/a/b', '', 'sed: unterminated s command\n', 1],
    ["sed '$!d'", '', 'sed: unsupported command: !\n', 1],
    ['sed /a/ip', '', 'sed: unsupported command: i\n', 1],
    ['sed /a', '', 'sed: unsupported command: (end of script)\n', 1],
    ["sed -E 's/(a)/\\2/'", '', "sed: invalid reference \\2 on s command's RHS\n", 1],
    ['sed 0,5d', '', 'sed: invalid usage of line address 0\n', 1],
  ]);

  test('a pattern that does not compile', async () => {
    const { stderr, exitCode } = await createTestShell().run("sed -E 's/(/x/'");
    expect(stderr).toMatch(/^sed: .+\n$/);
    expect(exitCode).toBe(1);
  });
});

describe('in place', () => {
  test.each([
    // script, file before, file after
    ['-n 2p', 'a\nb', 'b'],
    ['2d', 'a\r\nb\r\nc\r\n', 'a\r\nc\r\n'],
    ["'2q;s/$/!/'", 'a\nb\nc\n', 'a!\nb\n'],
    ['d', 'a\n', ''],
    ['0,/a/s/a/x/', 'a\na\n', 'x\na\n'],
    // The line that ends the second range is gone before the range is asked about it.
    ["'3d;2,3d'", 'a\nb\nc\nd\n', 'a\nd\n'],
    ["'s/./X/g;s/y*/-/g'", '🙂b\n', '-X-X-\n'],
  ])('%s on %j', async (script, before, after) => {
    const { run, files } = createTestShell({ 'f.txt': before });
    expect(await run(`sed -i ${script} f.txt`)).toMatchObject({ stdout: '', stderr: '', exitCode: 0 });
    expect(files.snapshot()).toEqual({ 'f.txt': after });
  });

  test('a file that is not UTF-8 text is left alone', async () => {
    const { run, files } = createTestShell({ 'icon.png': '\uFFFDPNG\n' });
    expect(await run('sed -i s/PNG/x/ icon.png')).toMatchObject({ exitCode: 1 });
    expect(files.snapshot()).toEqual({ 'icon.png': '\uFFFDPNG\n' });
  });
});
