import { relativePath, toSlash, trimTrailingSlashes } from '../paths.ts';
import { compileGlob, hasGlob } from '../patterns/glob.ts';
import { expandBraces } from '../syntax/braces.ts';
import { rawWord, wordRaw } from '../syntax/tree.ts';
import type { SearchOptions } from './search-options.ts';

export type PathTest = (path: string) => boolean;

interface SearchGlob {
  pattern: string;
  /** Written with a leading `!`: what it matches is left out. */
  excluded: boolean;
}

export function normalizeGlobPath(path: string): string {
  return trimTrailingSlashes(
    toSlash(path)
      .replace(/^\.\/+/, '')
      .replace(/\/+/g, '/'),
  );
}

/** A glob as the user wrote it, or `undefined` when nothing is left of it. */
export function normalizeGlobPattern(glob: string): SearchGlob | undefined {
  const trimmed = glob.trim();
  const excluded = trimmed.startsWith('!');
  const pattern = normalizeGlobPath(excluded ? trimmed.slice(1) : trimmed);
  return pattern === '' ? undefined : { pattern, excluded };
}

/** The test of paths against one glob; a glob without a slash looks at names only. */
export function globPatternMatches(glob: string): PathTest {
  const pattern = normalizeGlobPath(glob);
  if (pattern === '') return () => true;
  const matches = compileGlob(pattern, 'path');
  if (pattern.includes('/')) {
    // `**/` may stand for no folder at all.
    const matchesFlat = compileGlob(pattern.replace(/(^|\/)\*\*\//g, '$1').replace(/^\//, ''), 'path');
    return (path) => matches(normalizeGlobPath(path)) || matchesFlat(normalizeGlobPath(path));
  }
  if (hasGlob(pattern)) return (path) => matches(lastSegment(normalizeGlobPath(path)));
  return (path) => normalizeGlobPath(path).split('/').includes(pattern);
}

function lastSegment(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}

/** The test of paths against all globs of a search, both as they are given and relative to the working folder. */
export function matchesSearchGlobs(globs: readonly string[], workdir: string): PathTest {
  const known = globs
    .flatMap((glob) => expandBraces(rawWord(glob)).map(wordRaw))
    .map(normalizeGlobPattern)
    .filter((glob) => glob !== undefined);
  const testsOf = (excluded: boolean) =>
    known.filter((glob) => glob.excluded === excluded).map((glob) => globPatternMatches(glob.pattern));
  const included = testsOf(false);
  const excluded = testsOf(true);
  return (path) => {
    const relative = relativePath(workdir, path);
    const passes = (test: PathTest) => test(relative) || test(path);
    // What leaves out a folder leaves out all that it holds.
    const isExcluded = excluded.some((test) => passes(test) || foldersOf(relative).some(test));
    return (included.length === 0 || included.some(passes)) && !isExcluded;
  };
}

function foldersOf(path: string): string[] {
  return Array.from(path.matchAll(/(?<!^\.{0,2})\//g), ({ index }) => path.slice(0, index));
}

/** grep's filters of names: the last one that matches decides, and without one the opposite of the first does. */
export function matchesNameFilters({ nameFilters }: SearchOptions): PathTest {
  const filters = nameFilters.map(({ glob, included }) => ({
    matches: compileGlob(glob, 'value'),
    included,
  }));
  return (path) =>
    filters.findLast(({ matches }) => matches(lastSegment(toSlash(path))) || matches(path))?.included ??
    !filters[0]?.included;
}
