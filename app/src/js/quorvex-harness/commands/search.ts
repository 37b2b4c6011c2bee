import type { CommandHandler, Shell } from '../command.ts';
import { readAll } from '../input.ts';
import { relativePath } from '../paths.ts';
import { result, ShellError } from '../results.ts';
import { lineBatches } from './batches.ts';
import { matchesSearchGlobs, type PathTest } from './search-globs.ts';
import { buildSearchMatcher, type SearchMatcher } from './search-matcher.ts';
import { parseRgPathArgs, parseSearchArgs, type SearchOptions } from './search-options.ts';
import { SearchPrinter } from './search-printer.ts';

/** One call: what it looks for, and what it has found so far. */
interface Search {
  shell: Shell;
  matcher: SearchMatcher;
  options: SearchOptions;
  passesGlobs: PathTest;
  output: string;
  /** Selected lines; a file that `-l` or `-L` lists counts as one. */
  matches: number;
  /** Files below a folder that the helper refused to read, each with its reason. */
  unread: string[];
}

/** `grep` and `rg`: one search with two sets of defaults. */
export const runSearch: CommandHandler = async (shell, args, input, name) => {
  const command = name === 'rg' ? 'rg' : 'grep';
  if (command === 'rg' && args.includes('--files')) return runRgFiles(shell, args);
  const { options, patterns, targets } = parseSearchArgs(command, args);
  if (patterns.length === 0) return result('', '', 1);
  const matcher = buildSearchMatcher(command, patterns, options);
  if (typeof matcher === 'string') return result('', `${command}: ${matcher}\n`, 2);
  const passesGlobs = matchesSearchGlobs(options.globs, shell.workdir);
  const search: Search = { shell, matcher, options, passesGlobs, output: '', matches: 0, unread: [] };
  if (targets.length === 0 && input.present) {
    options.lineNumbers &&= options.lineNumbersExplicit;
    await searchContent(search, '<stdin>', readAll(input), false);
  } else {
    await searchTargets(search, targets.length === 0 ? ['.'] : targets);
  }
  const [refusal] = search.unread;
  const notice = refusal ? `${command}: ${search.unread.length} not searched, first ${refusal}\n` : '';
  return result(options.quiet ? '' : search.output, notice, search.matches > 0 ? 0 : 1);
};

async function searchTargets(search: Search, targets: readonly string[]): Promise<void> {
  for (const target of targets) {
    await searchPath(search, target, targets.length > 1);
    if (isAnswered(search)) return;
  }
}

/** Under `-q` one match is all that was asked for. */
function isAnswered({ options, matches }: Search): boolean {
  return options.quiet && matches > 0;
}

/** A file found in a folder always carries its name, a file named as an operand only beside others. */
async function searchPath(search: Search, target: string, showPathForRootFile: boolean): Promise<void> {
  const { shell, passesGlobs } = search;
  const { isDirectory, path } = await shell.stat(target);
  if (!isDirectory) {
    if (!passesGlobs(path || target)) return;
    return searchFile(search, target, showPathForRootFile);
  }
  for (const file of await walkFiles(shell, target)) {
    if (!passesGlobs(file)) continue;
    await shell.yieldToUI();
    const text = await shell.readFile(file).catch((error: unknown) => noteRefusal(search, file, error));
    if (text !== undefined) await searchContent(search, file, text, true);
    if (isAnswered(search)) return;
  }
}

async function searchFile(search: Search, path: string, showPath: boolean): Promise<void> {
  await searchContent(search, path, await search.shell.readFile(path), showPath);
}

/** A picture between the scripts can't be read as text, and must not cost the search its results. */
function noteRefusal({ unread }: Search, path: string, error: unknown): undefined {
  if (error instanceof ShellError && error.timedOut) throw error;
  unread.push(`${path}: ${error instanceof Error ? error.message : error}`);
}

const SKIPPED_NAMES = new Set(['.git', 'node_modules']);

/** All files below a folder, each subfolder's at its place in the helper's order. */
export async function walkFiles(shell: Shell, folder: string): Promise<string[]> {
  const files: string[] = [];
  const walk = async (path: string): Promise<void> => {
    await shell.yieldToUI();
    for (const entry of await shell.listDir(path)) {
      if (SKIPPED_NAMES.has(entry.name)) continue;
      if (entry.isDirectory) await walk(entry.path);
      else files.push(entry.path);
    }
  };
  await walk(folder);
  return files;
}

async function runRgFiles(shell: Shell, args: readonly string[]) {
  const { globs, roots } = parseRgPathArgs(args.filter((argument) => argument !== '--files'));
  const passesGlobs = matchesSearchGlobs(globs, shell.workdir);
  let output = '';
  for (const root of roots.length === 0 ? ['.'] : roots) {
    const { isDirectory } = await shell.stat(root);
    const files = isDirectory ? await walkFiles(shell, root) : [root];
    for (const file of files.filter(passesGlobs)) {
      output += `${isDirectory ? relativePath(shell.workdir, file) : file}\n`;
    }
  }
  return result(output);
}

/** Selects and prints the lines of one text. */
async function searchContent(search: Search, name: string, text: string, showPath: boolean): Promise<void> {
  const { shell, matcher, options } = search;
  const isNamed = options.filenameMode === 'automatic' ? showPath : options.filenameMode === 'always';
  const printer = new SearchPrinter(isNamed ? name : undefined, matcher, options);
  const needsOne = options.quiet || options.filesWithMatches || options.filesWithoutMatch;
  const limit = needsOne ? 1 : options.maxCount || Number.POSITIVE_INFINITY;
  let output = '';
  let selected = 0;
  let number = 0;
  scan: for await (const lines of lineBatches(shell, text)) {
    for (const line of lines) {
      number++;
      if (selected === limit && !printer.owesContext) break scan;
      const isSelected = selected < limit && matcher.test(line) !== options.invertMatch;
      if (isSelected) selected++;
      printer.add(line, number, isSelected);
    }
    output += printer.take();
  }
  const isListed = selected > 0 ? options.filesWithMatches : options.filesWithoutMatch;
  if (isListed) search.output += `${name}\n`;
  else if (options.filesWithoutMatch) return;
  else if (options.countOnly) search.output += `${isNamed ? `${name}:` : ''}${selected}\n`;
  else search.output += output + printer.take();
  search.matches += isListed ? 1 : selected;
}
