import type { CommandInput, FileClient } from '../command.ts';
import { readAll } from '../input.ts';
import { ShellError } from '../results.ts';

/** Reads the paths one after another and joins the texts; no line runs on into the next file. */
async function concatFiles(
  paths: readonly string[],
  read: (path: string) => Promise<string>,
): Promise<string> {
  let text = '';
  for (const path of paths) {
    if (text !== '' && !text.endsWith('\n')) text += '\n';
    text += await read(path);
  }
  return text;
}

/** The named files joined, `-` being the standard input; without a name the standard input. */
export async function readOperands(
  files: FileClient,
  paths: readonly string[],
  input: CommandInput,
): Promise<string> {
  if (paths.length === 0) return readAll(input);
  return concatFiles(paths, async (path) => (path === '-' ? readAll(input) : files.readFile(path)));
}

/**
 * A file whose text will be written back or copied. What isn't UTF-8 reaches us with U+FFFD in the place of its
 * bytes, and writing that would destroy them: such a file is refused.
 */
export async function readForRewrite(files: FileClient, command: string, path: string): Promise<string> {
  const text = await files.readFile(path);
  if (text.includes('\uFFFD')) throw new ShellError(`${command}: ${path}: not a UTF-8 text file`);
  return text;
}
