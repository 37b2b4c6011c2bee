import { relativePath, toSlash, trimTrailingSlashes } from '../paths.ts';
import { compileGlob, hasGlob } from '../patterns/glob.ts';

export type PathTest = (path: string) => boolean;

export interface SearchGlob {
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
  if (pattern.includes('/')) return (path) => matches(normalizeGlobPath(path));
  if (hasGlob(pattern)) return (path) => matches(lastSegment(normalizeGlobPath(path)));
  return (path) => normalizeGlobPath(path).split('/').includes(pattern);
}

function lastSegment(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}

/** The test of paths against all globs of a search, both as they are given and relative to the working folder. */
export function matchesSearchGlobs(globs: readonly string[], workdir: string): PathTest {
  const known = globs.map(normalizeGlobPattern).filter((glob) => glob !== undefined);
  const testsOf = (excluded: boolean) =>
    known.filter((glob) => glob.excluded === excluded).map((glob) => globPatternMatches(glob.pattern));
  const included = testsOf(false);
  const excluded = testsOf(true);
  return (path) => {
    const relative = relativePath(workdir, path);
    const passes = (test: PathTest) => test(relative) || test(path);
    return (included.length === 0 || included.some(passes)) && !excluded.some(passes);
  };
}
