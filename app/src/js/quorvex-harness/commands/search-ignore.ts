/** What rg leaves out by `.gitignore` and its own two ignore files: `rg -l x | xargs sed -i` must spare `Packages`. */

import type { DirectoryEntry, FileClient } from '../command.ts';
import { relativePath, toSlash, trimTrailingSlashes } from '../paths.ts';
import { compileGlob, escapeGlob } from '../patterns/glob.ts';
import { splitLines } from '../text.ts';
import { globPatternMatches } from './search-globs.ts';

const GIT_IGNORE = '.gitignore';

/** A later one overrules the ones before it, in whichever folder it lies. */
const IGNORE_FILES = [GIT_IGNORE, '.ignore', '.rgignore'];

interface IgnoreRule {
  file: string;
  /** False for a line with `!`, which takes a path back in. */
  ignores: boolean;
  matches(path: string, entry: DirectoryEntry): boolean;
}

/** The rules that hold in one folder. */
export interface IgnoreScope {
  /** The resolved path. */
  folder: string;
  inRepository: boolean;
  rules: readonly IgnoreRule[];
}

type Files = Pick<FileClient, 'stat' | 'readFile'>;

/** What a folder inherits from those above it. */
export async function inheritedScope(files: Files, path: string): Promise<IgnoreScope> {
  const folder = trimTrailingSlashes(toSlash((await files.stat(path)).path || path));
  let scope: IgnoreScope = { folder, inRepository: false, rules: [] };
  for (const { index } of folder.matchAll(/\//g)) {
    const above = folder.slice(0, index);
    const candidates = ['.git', ...IGNORE_FILES];
    // The helper may refuse to tell what lies above the project.
    const found = await Promise.all(candidates.map((name) => files.stat(`${above}/${name}`).catch(() => {})));
    const names = candidates.filter((_, position) => found[position]?.exists);
    scope = await withOwnRules(files, { ...scope, folder: above }, names);
  }
  return { ...scope, folder };
}

/** Adds the ignore files among the names that the folder holds. */
export async function withOwnRules(
  files: Files,
  { folder, ...inherited }: IgnoreScope,
  names: readonly string[],
): Promise<IgnoreScope> {
  const isRepository = names.includes('.git');
  const inRepository = inherited.inRepository || isRepository;
  const rules = inherited.rules.filter(({ file }) => !isRepository || file !== GIT_IGNORE);
  for (const file of IGNORE_FILES) {
    if (!names.includes(file) || (file === GIT_IGNORE && !inRepository)) continue;
    const lines = splitLines(await files.readFile(`${folder}/${file}`)).map((line) => line.trimEnd());
    for (const line of lines) if (/^[^#]/.test(line)) rules.push(readRule(folder, file, line));
  }
  rules.sort((one, other) => IGNORE_FILES.indexOf(one.file) - IGNORE_FILES.indexOf(other.file));
  return { folder, inRepository, rules };
}

function readRule(folder: string, file: string, line: string): IgnoreRule {
  const ignores = !line.startsWith('!');
  const glob = trimTrailingSlashes(line.slice(ignores ? 0 : 1)).replace(/\\(.)/g, (_pair, escaped: string) =>
    escapeGlob(escaped),
  );
  // A slash ties the line to the folder of its file; without one it is about names.
  const isTied = glob.includes('/');
  const test = isTied ? globPatternMatches(glob) : compileGlob(glob, 'segment');
  const matches = (path: string, { name, isDirectory }: DirectoryEntry) =>
    (isDirectory || !line.endsWith('/')) && test(isTied ? relativePath(folder, path) : name);
  return { file, ignores, matches };
}

export function isIgnored({ folder, rules }: IgnoreScope, entry: DirectoryEntry): boolean {
  return rules.findLast(({ matches }) => matches(`${folder}/${entry.name}`, entry))?.ignores ?? false;
}
