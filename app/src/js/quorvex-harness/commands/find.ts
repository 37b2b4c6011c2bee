import type { CommandHandler, Shell } from '../command.ts';
import { basename } from '../paths.ts';
import { result } from '../results.ts';
import { leadingInteger } from '../text.ts';
import { globPatternMatches, normalizeGlobPath } from './search-globs.ts';

export interface FindOptions {
  roots: string[];
  type?: 'f' | 'd';
  name?: string;
  minDepth: number;
  maxDepth: number;
}

/** They change neither what is found nor how it is written. */
const IDLE_OPTIONS = new Set(
  '-print -a -and -depth -follow -H -L -P -mount -xdev -noleaf -warn -nowarn -daystart'.split(' '),
);

/** An operator of find; the shell leaves the backslash that people write before `!`. */
const OPERATOR = /^\\?[!(),;]$/;

/**
 * The options, or a message. What find prints often goes into `rm`, so a condition that it can't judge has to be
 * refused: leaving it out would name more files than were asked for.
 */
export function parseFindArgs(args: readonly string[]): FindOptions | string {
  const options: FindOptions = { roots: [], minDepth: 0, maxDepth: Number.POSITIVE_INFINITY };
  const seen = new Set<string>();
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    if (IDLE_OPTIONS.has(argument)) continue;
    if (OPERATOR.test(argument)) return `unsupported operator '${argument}'`;
    if (!argument.startsWith('-')) {
      options.roots.push(argument);
      continue;
    }
    if (seen.has(argument)) return `unsupported second '${argument}'`;
    seen.add(argument);
    const fault = applyTest(options, argument, args[++index]);
    if (fault) return fault;
  }
  if (options.roots.length === 0) options.roots.push('.');
  return options;
}

function applyTest(options: FindOptions, test: string, value: string | undefined): string | undefined {
  const takesValue = ['-type', '-name', '-maxdepth', '-mindepth'].includes(test);
  if (!takesValue) return `unsupported test or action '${test}'`;
  if (value === undefined) return `missing argument to '${test}'`;
  if (test === '-name') {
    options.name = value;
    return undefined;
  }
  const depth = leadingInteger(value);
  if (test === '-type' && (value === 'f' || value === 'd')) options.type = value;
  else if (test === '-maxdepth' && depth !== undefined) options.maxDepth = depth;
  else if (test === '-mindepth' && depth !== undefined) options.minDepth = depth;
  else return `unsupported argument '${value}' to '${test}'`;
  return undefined;
}

export interface FoundPath {
  path: string;
  /** Levels below the starting point. */
  depth: number;
}

/** What lies below a starting point: a folder before its contents, the rest in the helper's order. */
export async function walkEntries(shell: Shell, root: string, maxDepth: number): Promise<FoundPath[]> {
  const found: FoundPath[] = [];
  const walk = async (folder: string, depth: number): Promise<void> => {
    if (depth > maxDepth) return;
    await shell.yieldToUI();
    for (const { path, isDirectory } of await shell.listDir(folder)) {
      found.push({ path, depth });
      if (isDirectory) await walk(path, depth + 1);
    }
  };
  if (maxDepth > 0 && (await shell.stat(root)).isDirectory) await walk(root, 1);
  return found;
}

export const runFind: CommandHandler = async (shell, args) => {
  const options = parseFindArgs(args);
  if (typeof options === 'string') return result('', `find: ${options}\n`, 1);
  const hasName = nameTest(options.name);
  let output = '';
  for (const root of options.roots) {
    const candidates = [{ path: root, depth: 0 }, ...(await walkEntries(shell, root, options.maxDepth))];
    for (const { path, depth } of candidates) {
      await shell.yieldToUI();
      if (depth < options.minDepth || depth > options.maxDepth || !hasName(path)) continue;
      if (options.type && (await shell.stat(path)).isDirectory !== (options.type === 'd')) continue;
      output += `${path}\n`;
    }
  }
  return result(output);
};

function nameTest(pattern: string | undefined): (path: string) => boolean {
  if (pattern === undefined) return () => true;
  // `-name "$UNSET"` names nothing.
  if (normalizeGlobPath(pattern) === '') return () => false;
  const matches = globPatternMatches(pattern);
  return (path) => matches(basename(path));
}
