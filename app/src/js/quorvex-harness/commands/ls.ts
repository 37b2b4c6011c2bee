import type { CommandHandler, Shell } from '../command.ts';
import { basename } from '../paths.ts';
import { result } from '../results.ts';
import { joinLines } from '../text.ts';
import { Options } from './options.ts';

const SYNTAX = {
  known: '1 a A d h color',
  formal: `l F p s i n g o G N Q C x m w full-time file-type classify time-style group-directories-first`,
  valued: 'I w ignore time-style',
  long: { all: 'a', 'almost-all': 'A', directory: 'd', reverse: 'r' },
};

interface Operand {
  path: string;
  position: number;
  isDirectory: boolean;
}

export const runLs: CommandHandler = async (shell, args) => {
  // `-r` turns the order of names round, and only a script gets its names sorted.
  const known = shell.trust.outputIsUsed ? `${SYNTAX.known} r` : SYNTAX.known;
  const options = new Options('ls', args, { ...SYNTAX, known }).leaveOutUnknown(shell);
  const paths = options.operands.length === 0 ? ['.'] : options.operands;
  const found: Operand[] = [];
  let stderr = '';
  for (const [position, path] of paths.entries()) {
    await shell.yieldToUI();
    const { exists, isDirectory } = await shell.stat(path);
    if (exists) found.push({ path, position, isDirectory: isDirectory && !options.has('d') });
    else stderr += `ls: cannot access '${path}': No such file or directory\n`;
  }
  const list = shell.trust.outputIsUsed ? listForScript : listForReader;
  return result(await list(shell, found, paths.length > 1, options), stderr, stderr ? 2 : 0);
};

/** Everything, each operand under its name. */
async function listForReader(shell: Shell, operands: Operand[], headed: boolean): Promise<string> {
  let output = '';
  for (const { path, position, isDirectory } of operands) {
    if (headed) output += `${position > 0 ? '\n' : ''}${path}:\n`;
    output += joinLines(isDirectory ? await namesIn(shell, path) : [basename(path)]);
  }
  return output;
}

/** The names that `ls src/*.bak | xargs rm` counts on: files as they were given, and no hidden ones unasked. */
async function listForScript(
  shell: Shell,
  operands: Operand[],
  headed: boolean,
  options: Options,
): Promise<string> {
  const inOrder = (names: string[]) => (options.has('r') ? names.sort().reverse() : names.sort());
  const pathsOf = (folders: boolean) =>
    inOrder(operands.filter(({ isDirectory }) => isDirectory === folders).map(({ path }) => path));
  let output = joinLines(pathsOf(false));
  for (const path of pathsOf(true)) {
    if (headed) output += `${output === '' ? '' : '\n'}${path}:\n`;
    const names = (await namesIn(shell, path)).filter(
      (name) => options.has('a', 'A') || !name.startsWith('.'),
    );
    output += joinLines(inOrder(options.has('a') ? ['.', '..', ...names] : names));
  }
  return output;
}

async function namesIn(shell: Shell, folder: string): Promise<string[]> {
  return (await shell.listDir(folder)).map(({ name }) => name);
}
