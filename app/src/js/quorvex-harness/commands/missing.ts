import type { CommandResult, Shell } from '../command.ts';
import { result, ShellError } from '../results.ts';

/** Every Bash has these, and what follows them counts on their effect: `pushd out; rm -rf *`. */
const SHELL_CHANGERS = new Set(
  'pushd popd source shopt exec trap builtin alias mapfile readarray getopts'.split(' '),
);

/** Wherever there is Bash there are these, and a script takes their work for done: `tar cf old.tar src; rm -r src`. */
const FILE_TOOLS = new Set(
  'bash sh perl ln rmdir unlink install rename truncate dd split patch cmp rsync tar zip unzip gzip gunzip dos2unix unix2dos'.split(
    ' ',
  ),
);

/** A name outside the table fails as on a machine without that tool, but its silence must not become a file. */
export function answerMissingCommand(shell: Shell, name: string): CommandResult {
  const message = `${name}: command not supported`;
  if (SHELL_CHANGERS.has(name) || FILE_TOOLS.has(name)) throw new ShellError(message, 127);
  if (shell.outputIsUsed) shell.distrust(name);
  return result('', `${message}\n`, 127);
}
