/** Keeps the links between a skill's files working when the import moves them. */

import { folderOf, nameOf, percentDecoded } from './paths.ts';

// A label without a target matches too, and is passed over in one go: tried again from each of its brackets, a file
// full of them would hold the page for seconds.
const INLINE_LINK = /\[[^\]\r\n]*(?:\]\(\s*(<[^<>\r\n]*>|[^\s()]+))?/g;
const LINK_DEFINITION = /(?<![^\r\n]) {0,3}\[[^\]\r\n]+\]:[ \t]*(<[^<>\r\n]*>|\S+)/g;
const NOT_RELATIVE = /^([/#]|[a-z][a-z0-9+.-]*:)/i;

const segmentsOf = (path: string) => path.split('/').filter((segment) => segment && segment !== '.');

/** Null for a path that leads out of the skill's folder. */
function resolvePath(folder: string, path: string): string | null {
  const resolved: string[] = [];
  for (const segment of segmentsOf(`${folder}/${path}`)) {
    if (segment !== '..') resolved.push(segment);
    else if (resolved.pop() === undefined) return null;
  }
  return resolved.join('/');
}

function relativePath(folder: string, path: string): string {
  const from = segmentsOf(folder);
  const to = segmentsOf(path);
  let shared = 0;
  while (shared < to.length - 1 && from[shared] === to[shared]) shared += 1;
  return [...from.slice(shared).map(() => '..'), ...to.slice(shared)].join('/');
}

/**
 * The pattern's one group is the target, and ends the match. A file may hold thousands of links while the page waits, and
 * `replace` would gather every match before it handles the first.
 */
function replaceTargets(text: string, pattern: RegExp, map: (target: string) => string): string {
  const known = new Map<string, string>();
  let result = '';
  let copiedTo = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const target = match[1];
    if (!target) continue;
    const mapped = known.get(target) ?? map(target);
    known.set(target, mapped);
    if (mapped === target) continue;
    result += text.slice(copiedTo, pattern.lastIndex - target.length) + mapped;
    copiedTo = pattern.lastIndex;
  }
  return result + text.slice(copiedTo);
}

/** `moved` leads from the old path of every file that was taken to its new one. */
export function rewriteRelativeLinks(
  text: string,
  oldPath: string,
  newPath: string,
  moved: ReadonlyMap<string, string>,
): string {
  const movedInAnyCase = new Map([...moved].map(([from, to]) => [from.toLowerCase(), to]));
  const movedNames = new Set([...movedInAnyCase.keys()].map(nameOf));

  function mapPath(written: string): string {
    const path = percentDecoded(written) ?? written;
    if (!movedNames.has(nameOf(path).toLowerCase())) return written;
    const resolved = resolvePath(folderOf(oldPath), path);
    const destination = resolved && (moved.get(resolved) ?? movedInAnyCase.get(resolved.toLowerCase()));
    if (!destination) return written;
    const relative = relativePath(folderOf(newPath), destination);
    return relative === path ? written : relative;
  }

  function mapTarget(target: string): string {
    if (NOT_RELATIVE.test(target)) return target;
    const suffixAt = target.search(/[?#]|$/);
    return mapPath(target.slice(0, suffixAt)) + target.slice(suffixAt);
  }

  function mapWritten(target: string): string {
    const isBracketed = target.startsWith('<') && target.endsWith('>');
    return isBracketed ? `<${mapTarget(target.slice(1, -1))}>` : mapTarget(target);
  }

  return replaceTargets(replaceTargets(text, INLINE_LINK, mapWritten), LINK_DEFINITION, mapWritten);
}
