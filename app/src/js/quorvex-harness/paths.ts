/** Path texts as the commands treat them: backslashes count as slashes. */

import { trimFinal } from './text.ts';

export function toSlash(path: string): string {
  return path.replaceAll('\\', '/');
}

/** The last segment; a path without one, such as `/`, comes back unchanged. */
export function basename(path: string): string {
  return (
    toSlash(path)
      .split('/')
      .findLast((segment) => segment !== '') ?? path
  );
}

export function parentOf(path: string): string {
  const trimmed = trimTrailingSlashes(path);
  if (trimmed === '') return path === '' ? '.' : '/';
  const slash = trimmed.lastIndexOf('/');
  if (slash < 0) return '.';
  return trimmed.slice(0, slash) || '/';
}

/** The path of what a folder holds, from where the folder itself was asked for. */
export function pathInside(folder: string, name: string): string {
  return `${trimTrailingSlashes(toSlash(folder))}/${name}`;
}

/** `target` below `base`, or `target` unchanged when it lies elsewhere. */
export function relativePath(base: string, target: string): string {
  const parent = `${trimTrailingSlashes(toSlash(base))}/`;
  const path = toSlash(target);
  return path.startsWith(parent) ? path.slice(parent.length) : path;
}

/** A path together with the folder that it is meant from, for telling whether two are the same. */
export function placeOf(workdir: string, path: string): string {
  const slashed = toSlash(path);
  const absolute = /^(?:[A-Za-z]:)?\//.test(slashed) ? slashed : `${toSlash(workdir)}/${slashed}`;
  const segments: string[] = [];
  const located = absolute.replace(/^[a-z]:/, (drive) => drive.toUpperCase());
  for (const segment of located.replace(/\/\.?(?=\/)/g, '').split('/')) {
    if (segment === '..' && segments.length > 1) segments.pop();
    else segments.push(segment);
  }
  return segments.join('/') || '/';
}

export function trimTrailingSlashes(path: string): string {
  return trimFinal(path, '/');
}

export function isDevNull(path: string): boolean {
  const device = toSlash(path).toLowerCase();
  return device === '/dev/null' || device === 'nul';
}

/** The arguments that don't begin with a dash. */
export function nonFlagArgs(args: readonly string[]): string[] {
  return args.filter((argument) => !argument.startsWith('-'));
}
