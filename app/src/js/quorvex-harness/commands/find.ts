import type { CommandHandler, Shell } from '../command.ts';
import { basename } from '../paths.ts';
import { compileGlob } from '../patterns/glob.ts';
import { isPatternWorkDue } from '../patterns/work.ts';
import { result, UnsupportedError } from '../results.ts';
import { leadingInteger } from '../text.ts';

interface FindOptions {
  roots: string[];
  type?: 'f' | 'd';
  name?: string;
  minDepth: number;
  maxDepth: number;
  /** `-depth`: a folder comes after its contents. */
  contentsFirst: boolean;
  /** What follows each path: a line end, or the NUL that `xargs -0` splits at. */
  terminator: '\n' | '\0';
}

/** They change neither what is found nor how it is written. */
const IDLE_OPTIONS = new Set(
  '-print -a -and -follow -H -L -P -mount -xdev -noleaf -warn -nowarn -daystart'.split(' '),
);

/** An operator of find; the shell leaves the backslash that people write before `!`. */
const OPERATOR = /^\\?[!(),;]$/;

/**
 * The options, or a message. What find prints often goes into `rm`, so a condition that it can't judge has to be
 * refused: leaving it out would name more files than were asked for.
 */
export function parseFindArgs(args: readonly string[]): FindOptions | string {
  const options: FindOptions = {
    roots: [],
    minDepth: 0,
    maxDepth: Number.POSITIVE_INFINITY,
    contentsFirst: false,
    terminator: '\n',
  };
  const seen = new Set<string>();
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    // A test behind it wouldn't hold back what has been printed.
    if (/^-print0?$/.test(argument) && args.slice(index).some((later) => /^-(?:name|type)$/.test(later))) {
      return `unsupported test after '${argument}'`;
    }
    if (IDLE_OPTIONS.has(argument)) continue;
    if (argument === '-depth') {
      options.contentsFirst = true;
      continue;
    }
    if (argument === '-print0') {
      options.terminator = '\0';
      continue;
    }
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

interface FoundPath {
  path: string;
  /** Levels below the starting point. */
  depth: number;
  isDirectory: boolean;
}

/**
 * A starting point and what lies below it: nothing when it doesn't exist, else in the helper's order. The listing
 * says what is a folder; asking the helper for each path would take most of the time.
 */
export async function walkEntries(
  shell: Shell,
  root: string,
  { maxDepth, contentsFirst }: FindOptions,
): Promise<FoundPath[]> {
  const found: FoundPath[] = [];
  const add = async (path: string, depth: number, isDirectory: boolean): Promise<void> => {
    if (!contentsFirst) found.push({ path, depth, isDirectory });
    if (isDirectory && depth < maxDepth) {
      await shell.yieldToUI();
      for (const entry of await shell.listDir(path)) await add(entry.path, depth + 1, entry.isDirectory);
    }
    if (contentsFirst) found.push({ path, depth, isDirectory });
  };
  const { exists, isDirectory } = await shell.stat(root);
  if (exists) await add(root, 0, isDirectory);
  return found;
}

export const runFind: CommandHandler = async (shell, args) => {
  const options = parseFindArgs(args);
  if (typeof options === 'string') throw new UnsupportedError(`find: ${options}`);
  const hasName = nameTest(options.name);
  let output = '';
  let stderr = '';
  for (const root of options.roots) {
    const found = await walkEntries(shell, root, options);
    if (found.length === 0) stderr += `find: '${root}': No such file or directory\n`;
    for (const { path, depth, isDirectory } of found) {
      if (isPatternWorkDue()) await shell.yieldToUI();
      const hasType = options.type === undefined || isDirectory === (options.type === 'd');
      if (depth >= options.minDepth && hasType && hasName(path)) output += path + options.terminator;
    }
  }
  return result(output, stderr, stderr ? 1 : 0);
};

function nameTest(pattern: string | undefined): (path: string) => boolean {
  if (pattern === undefined) return () => true;
  const matches = compileGlob(
    pattern.replace(/\\([*?[])|\\(.)/g, (_pair, wildcard, other) => other ?? `[${wildcard}]`),
    'value',
  );
  return (path) => matches(basename(path));
}
