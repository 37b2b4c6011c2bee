/** Keeps the links between a skill's files working when the import moves them. */

import { folderOf, nameOf, percentDecoded } from './paths.ts';

// A label without a target matches too, and is passed over in one go: tried again from each of its brackets, a file
// full of them would hold the page for seconds.
const INLINE_LINK = /(\[[^\]\r\n]*)(?:(\]\(\s*)(<[^<>\r\n]*>|[^\s()]+))?/g;
const LINK_DEFINITION = /(?<![^\r\n])( {0,3}\[[^\]\r\n]+)(\]:[ \t]*)(<[^<>\r\n]*>|\S+)/g;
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

/** `moved` leads from the old path of every file that was taken to its new one. */
export function rewriteRelativeLinks(
  text: string,
  oldPath: string,
  newPath: string,
  moved: ReadonlyMap<string, string>,
): string {
  const movedInAnyCase = new Map([...moved].map(([from, to]) => [from.toLowerCase(), to]));
  const movedNames = new Set([...movedInAnyCase.keys()].map(nameOf));
  // A file may hold thousands of links, and the page waits for all of them.
  const mappedPaths = new Map<string, string>();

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
    const written = target.slice(0, suffixAt);
    if (!mappedPaths.has(written)) mappedPaths.set(written, mapPath(written));
    return mappedPaths.get(written) + target.slice(suffixAt);
  }

  function rewrite(whole: string, label: string, between?: string, target?: string): string {
    if (!target) return whole;
    const isBracketed = target.startsWith('<') && target.endsWith('>');
    return `${label}${between}${isBracketed ? `<${mapTarget(target.slice(1, -1))}>` : mapTarget(target)}`;
  }

  return text.replace(INLINE_LINK, rewrite).replace(LINK_DEFINITION, rewrite);
}
