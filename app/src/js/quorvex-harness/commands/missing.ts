import type { CommandResult, Shell } from '../command.ts';
import { result, UnsupportedError } from '../results.ts';

/** Every Bash has these, and what follows them counts on their effect: `pushd out; rm -rf *`. */
const SHELL_CHANGERS = new Set(
  'pushd popd source shopt exec trap builtin alias mapfile readarray getopts'.split(' '),
);

/** Wherever there is Bash there are these, and a script takes their work for done: `tar cf old.tar src; rm -r src`. */
const FILE_TOOLS = new Set(
  'bash sh perl ln link rmdir unlink install rename truncate shred dd split csplit patch rsync tar zip unzip gzip gunzip dos2unix unix2dos timeout nice ionice nohup setsid stdbuf sudo doas flock parallel chroot busybox'.split(
    ' ',
  ),
);

/** These are there too, but only answer: `stat f || touch f` goes by what they say. */
const ANSWERING_TOOLS = new Set(
  'cmp comm date expr file hash id join md5sum od paste readlink realpath seq sha1sum sha256sum stat tac'.split(
    ' ',
  ),
);

/** The name by which the table knows a command: `/bin/cp` is `cp`, and `\cp` is how people get past an alias. */
export function plainName(name: string): string {
  return name.replace(/^(?:(?:\/usr)?(?:\/local)?\/s?bin\/|\\)(?=[\w.-]+$)/, '');
}

/** Also `./build.sh`, which is there, and a name that only Bash gets right. */
export function isFileTool(name: string): boolean {
  return FILE_TOOLS.has(name) || /^$|^-|[\s\\/]/.test(name);
}

/** A name outside the table fails as on a machine without that tool, but its silence must not become a file. */
export function answerMissingCommand(shell: Shell, name: string): CommandResult {
  const message = `${name}: command not supported`;
  const plain = plainName(name);
  if (SHELL_CHANGERS.has(plain) || isFileTool(plain)) throw new UnsupportedError(message, 127);
  if (shell.outputIsUsed || (shell.statusIsUsed && ANSWERING_TOOLS.has(plain))) shell.distrust(name);
  return result('', `${message}\n`, 127);
}
