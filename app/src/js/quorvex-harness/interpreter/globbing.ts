import type { Shell } from '../command.ts';
import { toSlash, trimTrailingSlashes } from '../paths.ts';
import { compileGlob, hasGlob } from '../patterns/glob.ts';
import { isPatternWorkDue } from '../patterns/work.ts';
import { passOver } from '../results.ts';

type Files = Pick<Shell, 'listDir' | 'stat' | 'yieldToUI'>;

/** A lone `[` is the test command, not a pattern, and isn't worth a look at the folder. */
export function isFilePattern(text: string): boolean {
  return /[*?]|\[[^\]]+\]/.test(text);
}

/**
 * The paths that a pattern matches, sorted. Its backslashes separate folders, so none can protect a wildcard.
 * Unless `findsHidden`, a leading dot has to be written, or `rm -rf *` would take `.git` with it.
 */
export async function expandGlob(files: Files, pattern: string, findsHidden: boolean): Promise<string[]> {
  const segments = toSlash(pattern).split('/');
  const absolute = segments[0] === '' && segments.length > 1;
  const matches = await globSegments(
    files,
    absolute ? '/' : '.',
    absolute ? segments.slice(1) : segments,
    findsHidden,
  );
  // `./*` keeps its start, which is what protects a name that begins with a dash.
  return (segments[0] === '.' ? matches.map((path) => `./${path}`) : matches).sort();
}

async function globSegments(
  files: Files,
  base: string,
  [segment, ...rest]: readonly string[],
  findsHidden: boolean,
): Promise<string[]> {
  if (segment === undefined) return [base];
  if (!hasGlob(segment) && rest.length > 0)
    return globSegments(files, joinSlash(base, segment), rest, findsHidden);
  const found = await files.stat(base).catch(passOver(undefined));
  if (!found?.isDirectory) return [];
  if (!hasGlob(segment)) {
    const path = joinSlash(base, segment);
    return segment === '' || (await files.stat(path)).exists ? [path] : [];
  }
  const matches = compileGlob(segment, 'segment');
  const paths: string[][] = [];
  for (const { name } of await files.listDir(base).catch(passOver([]))) {
    if (isPatternWorkDue()) await files.yieldToUI();
    if (!matches(name) || (name.startsWith('.') && !segment.startsWith('.') && !findsHidden)) continue;
    paths.push(await globSegments(files, joinSlash(base, name), rest, findsHidden));
  }
  return paths.flat();
}

function joinSlash(base: string, child: string): string {
  if (base === '' || base === '.') return child || '.';
  return `${trimTrailingSlashes(base)}/${child}`;
}
