import type { CommandResult, Shell } from '../command.ts';
import { result, UnsupportedError } from '../results.ts';

/** Every Bash has these, and what follows them counts on their effect: `pushd out; rm -rf *`. */
const SHELL_CHANGERS = new Set(
  'pushd popd source shopt exec trap builtin alias mapfile readarray getopts'.split(' '),
);

/** Wherever there is Bash there are these, and a script takes their work for done: `tar cf old.tar src; rm -r src`. */
const FILE_TOOLS = new Set(
  'bash sh perl ln link rmdir unlink install rename truncate shred dd split csplit patch rsync tar zip unzip gzip gunzip dos2unix unix2dos'.split(
    ' ',
  ),
);

/** Tools that run the command among their arguments: `timeout 5 cp a b; rm a`. */
const RUNNERS = 'timeout nice ionice nohup setsid stdbuf sudo doas flock parallel chroot busybox'.split(' ');

/** Tools that are on every machine too, but only answer: `stat f || touch f` goes by what they say. */
const ANSWERING_TOOLS = new Set([
  ...RUNNERS,
  ...'cmp comm date expr file hash id join md5sum od paste readlink realpath seq sha1sum sha256sum stat tac'.split(
    ' ',
  ),
]);

/** Commands that change files themselves, or run a text that may. */
const CHANGERS = new Set('rm mv cp mkdir touch eval trap -delete'.split(' '));

/** Arguments with which these commands change files. */
const CHANGING_ARGUMENTS: Readonly<Record<string, RegExp>> = {
  awk: /\bprint[^;}]*>|\bsystem\(/,
  gawk: /\bprint[^;}]*>|\bsystem\(/,
  sed: /^-\w*i|^--i|(?:^|[/;{$\dgIp])w \S/,
  sort: /^-\w*o|^--o/,
  tee: /^(?!-|\/dev\/)/,
};

/** Commands that take a text, in which a `touch` is only a word. */
const TEXT_TAKERS = new Set('echo grep rg'.split(' '));

/** The name by which the table knows a command: `/bin/cp` is `cp`, and `\cp` is how people get past an alias. */
export function plainName(name: string): string {
  return name.replace(/^(?:(?:\/usr)?(?:\/local)?\/s?bin\/|\\)(?=[\w.-]+$)/, '');
}

/**
 * Whether the command is a tool that may change files. `./build.sh` counts, and so does a name that only Bash gets
 * right.
 */
function isFileTool(name: string, args: readonly string[]): boolean {
  if (RUNNERS.includes(name)) return namesChange(args.slice(args.findIndex((arg) => !/^[-\d]|=/.test(arg))));
  return FILE_TOOLS.has(name) || /^$|^-|[\s\\/]/.test(name);
}

/** Whether a command changes files, as far as its words tell. Any of them may be what `xargs` or `find` runs. */
export function namesChange(command: readonly string[]): boolean {
  const [name = '', ...args] = command.map(plainName);
  if (TEXT_TAKERS.has(name)) return false;
  if (isFileTool(name, args)) return true;
  return [name, ...args].some((word) => {
    const argument = Object.hasOwn(CHANGING_ARGUMENTS, word) ? CHANGING_ARGUMENTS[word] : undefined;
    return CHANGERS.has(word) || (argument && args.some((other) => argument.test(other)));
  });
}

/** A name outside the table fails as on a machine without that tool, but its silence must not become a file. */
export function answerMissingCommand(shell: Shell, name: string, args: readonly string[]): CommandResult {
  const message = `${name}: command not supported`;
  const plain = plainName(name);
  if (SHELL_CHANGERS.has(plain) || isFileTool(plain, args)) throw new UnsupportedError(message, 127);
  const { outputIsUsed, statusIsUsed } = shell.trust;
  shell.trust.giveUp(message, outputIsUsed || (statusIsUsed && ANSWERING_TOOLS.has(plain)));
  return result('', `${message}\n`, 127);
}
