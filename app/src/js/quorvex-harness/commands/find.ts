import type { CommandHandler, DirectoryEntry, Shell } from '../command.ts';
import { isPatternWorkDue } from '../patterns/work.ts';
import { passOver, result } from '../results.ts';
import { type FindOptions, parseFindArgs } from './find-expression.ts';
import { readAhead } from './read-ahead.ts';

/**
 * Visits a starting point and what lies below it, in the helper's order. The listing says what is a folder; asking the
 * helper for each path would take most of the time.
 */
async function walkEntries(shell: Shell, root: string, options: FindOptions) {
  const output: string[] = [];
  let stderr = '';
  const visit = async (path: string, depth: number, isDirectory: boolean): Promise<boolean> => {
    if (isPatternWorkDue()) await shell.yieldToUI();
    const found = { path, isDirectory, printed: '', isPruned: false };
    if (depth >= options.minDepth) options.visit(found);
    output.push(found.printed);
    return found.isPruned;
  };
  const walk = async (entries: Pick<DirectoryEntry, 'path' | 'isDirectory'>[], depth: number) => {
    const ask = async ({ path, isDirectory }: (typeof entries)[number]) =>
      isDirectory && depth < options.maxDepth ? shell.listDir(path) : [];
    // A project may have thousands of folders, and one after another they would take up the time.
    for (const [{ path, isDirectory }, listing] of readAhead(entries, ask)) {
      const isPruned = !options.contentsFirst && (await visit(path, depth, isDirectory));
      if (isDirectory && !isPruned) {
        await shell.yieldToUI();
        const note = (message: string) => {
          stderr += `find: '${path}': ${message}\n`;
        };
        await walk(await listing.catch(passOver([], note)), depth + 1);
      }
      if (options.contentsFirst) await visit(path, depth, isDirectory);
    }
  };
  const { exists, isDirectory } = await shell.stat(root);
  if (exists) await walk([{ path: root, isDirectory }], 0);
  else stderr = `find: '${root}': No such file or directory\n`;
  return { output: output.join(''), stderr };
}

export const runFind: CommandHandler = async (shell, args) => {
  const options = parseFindArgs(args);
  let output = '';
  let stderr = '';
  for (const root of options.roots) {
    const found = await walkEntries(shell, root, options);
    output += found.output;
    stderr += found.stderr;
  }
  return result(output, stderr, stderr ? 1 : 0);
};
