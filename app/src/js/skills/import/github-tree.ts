/** Which skills a repository holds, by its list of files alone. */

import { isRecord, toFiniteNumber } from '../../core/outside-values.ts';
import { SKILL_MD } from '../format/skill-md.ts';
import type { RepoLink } from './github-link.ts';
import { depthOf, folderOf, nameOf } from './paths.ts';

const MAX_SKILLS_LISTED = 60;
const MAX_TREE_ENTRIES = 20_000;

export interface TreeFile {
  path: string;
  size: number;
}

export interface SkillFolder {
  /** Empty for the repository's root. */
  path: string;
  /** Relative to the folder, without those of a skill further down. */
  files: TreeFile[];
}

/** What a link offers, and how many skills more there are than can be listed. */
export interface Offer {
  folders: SkillFolder[];
  unlisted: number;
}

export function readTreeFiles(tree: readonly unknown[]): TreeFile[] {
  return tree
    .slice(0, MAX_TREE_ENTRIES)
    .filter(isRecord)
    .flatMap(({ type, path, size }) =>
      type === 'blob' && typeof path === 'string' ? [{ path, size: toFiniteNumber(size) ?? 0 }] : [],
    );
}

function nearestFolder(path: string, folders: ReadonlyMap<string, SkillFolder>): SkillFolder | undefined {
  let folder = folderOf(path);
  while (folder && !folders.has(folder)) folder = folderOf(folder);
  return folders.get(folder);
}

function skillFoldersFromTree(files: readonly TreeFile[], prefix: string): Offer {
  const found = files
    .filter(({ path }) => nameOf(path) === SKILL_MD && (!prefix || path.startsWith(`${prefix}/`)))
    .map(({ path }) => folderOf(path))
    .sort((a, b) => depthOf(a) - depthOf(b) || a.localeCompare(b));
  const listed = found.slice(0, MAX_SKILLS_LISTED);
  const folders = new Map(listed.map((path): [string, SkillFolder] => [path, { path, files: [] }]));
  for (const { path, size } of files) {
    const folder = nearestFolder(path, folders);
    folder?.files.push({ path: folder.path ? path.slice(folder.path.length + 1) : path, size });
  }
  return { folders: [...folders.values()], unlisted: found.length - listed.length };
}

/** A link to one skill offers that skill alone; one to a repository or a folder of skills offers all below it. */
export function foldersOfferedBy({ kind, path }: RepoLink, files: readonly TreeFile[]): Offer {
  const prefix = kind === 'blob' ? folderOf(path) : path;
  const offer = skillFoldersFromTree(files, prefix);
  const linked = offer.folders.filter((folder) => folder.path === prefix);
  const isOne = kind === 'blob' && nameOf(path) !== SKILL_MD;
  return isOne || (kind !== 'repo' && linked.length > 0) ? { folders: linked, unlisted: 0 } : offer;
}
