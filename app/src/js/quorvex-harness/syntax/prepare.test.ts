// biome-ignore-all lint/suspicious/noTemplateCurlyInString: these are parameters of the shell
import { expect, test } from 'vitest';
import { prepareCommand } from './prepare.ts';

// Each row holds a source line and the exact text it must turn into, and the source line doubles
// as the test's title. A path counts only where a word begins: in `X=C:\tmp` the `=` is itself a
// word character, so the drive letter stands inside a word and the row stays unchanged. In
// `C:\it's` the quotes close before the apostrophe and open again behind it.
test.each([
  ['cat C:\\Users\\me\\a.lua', "cat 'C:\\Users\\me\\a.lua'"],
  ['cd C:/game; cat <D:\\a|wc', "cd 'C:/game'; cat <'D:\\a'|wc"],
  ["cat C:\\it's", "cat 'C:\\it'\\''s'"],
  [
    'rm C:/a/$f.lua C:\\${d}\\*.lua C:/$(x y)/{a,b}',
    "rm 'C:/a/'$f'.lua' 'C:\\${d}\\'*'.lua' 'C:/'$(x y)/{a,b}",
  ],
  ['ls C:/a/"b c" C:\\\'b c\'\\d C:/`x`', "ls 'C:/a/'\"b c\" 'C:\\''b c'\\d 'C:/'`x`"],
  ["cd C:/Jane\\ O\\'Hara\\ \\(x\\)/$a C:\\a\\ b", "cd 'C:/Jane O'\\''Hara (x)/'$a 'C:\\a\\' b"],
  ['X=C:\\tmp --out=C:\\tmp $PATH:/usr/bin', 'X=C:\\tmp --out=C:\\tmp $PATH:/usr/bin'],
  [`echo 'C:\\a' "x\\" C:\\b" C:\\c`, `echo 'C:\\a' "x\\" C:\\b" 'C:\\c'`],
  ['echo "$(echo "a C:/x b" C:/y) C:/z" C:/a', `echo "$(echo "a C:/x b" 'C:/y') C:/z" 'C:/a'`],
  ["echo 'it'\\''s C:/x' C:/y", "echo 'it'\\''s C:/x' 'C:/y'"],
  // An apostrophe in a comment or a here-document opens no quotes, and paths there are text.
  ["echo # don't touch C:\\a\ncat C:\\b", "echo # don't touch C:\\a\ncat 'C:\\b'"],
  ["cat <<EOF\nit's C:\\a\nEOF\ncat C:\\b", "cat <<EOF\nit's C:\\a\nEOF\ncat 'C:\\b'"],
  ['cat <<-"A B" <<C\nC:\\a\n\tA B\nC:\\c\nC\nC:\\d', 'cat <<-"A B" <<C\nC:\\a\n\tA B\nC:\\c\nC\n\'C:\\d\''],
  ['echo $((1<<2))\ncat C:\\b <<< C:\\c', "echo $((1<<2))\ncat 'C:\\b' <<< 'C:\\c'"],
])('%s', (text, prepared) => {
  // The whole line is compared, so a row also fails when text beside a path changes.
  expect(prepareCommand(text)).toBe(prepared);
});
