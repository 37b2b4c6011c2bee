/** Finds the user's projects at start: in the store, in its backups, or where earlier versions kept them. */
import type { Chat, Project } from '../../core/records.ts';
import { normalizeChatForRuntime } from './chat-records.ts';
import { loadFromLocalStorage, loadLegacyProjectsFile } from './legacy-trees.ts';
import { projectsFromStorageManifest, type TreeContext } from './project-tree.ts';
import type { HostFiles, StorageClient } from './storage-client.ts';
import type { StorePaths } from './store-paths.ts';

export interface LoadedTree {
  projects: Project[];
  source: 'store' | 'file' | 'local-storage' | 'nothing';
  /** Storage was damaged: the next save writes everything anew. */
  recovered: boolean;
  /** Text of a damaged manifest that still lies in its place. It's copied before anything replaces it. */
  damagedManifest?: string;
}

export interface TreeSources {
  client: StorageClient;
  files: HostFiles;
  paths: StorePaths;
  context: TreeContext;
}

/** Null while the stored manifest, or the file that counts without it, can't be read. Nothing else may stand in for it: it may well be whole. */
export async function loadFromStorage(sources: TreeSources): Promise<LoadedTree | null> {
  const { client, context, paths } = sources;
  const read = await client.readStorageFile({ kind: 'manifest' });
  // The helper has moved the damaged file away, and gives an earlier version at best.
  const isLost =
    read.state === 'found' ? read.recovered : read.state === 'damaged' && read.text === undefined;
  const twin = isLost ? await readCopy(sources, paths.manifestTwin) : null;
  if (twin) return { projects: twin, source: 'store', recovered: true };

  if (read.state === 'missing') return loadLegacyTree(sources, { recovered: false });
  if (read.state !== 'found') {
    console.error('[STORAGE] Failed to read split storage:', read.error);
    if (read.state === 'unreadable') return null;
    return read.text === undefined
      ? loadLegacyTree(sources, { recovered: true })
      : recoverTree(sources, read.text);
  }
  try {
    const projects = projectsFromStorageManifest(read.content, context);
    console.log(`[STORAGE] Loaded split storage: ${projects.length} projects`);
    return { projects, source: 'store', recovered: read.recovered };
  } catch (error) {
    console.error('[STORAGE] Failed to load split storage:', error);
    return recoverTree(sources, JSON.stringify(read.content));
  }
}

/** The manifest is damaged, and the helper had no part in it. */
async function recoverTree(sources: TreeSources, damagedManifest: string): Promise<LoadedTree | null> {
  const { manifest, manifestTwin } = sources.paths;
  // Earlier versions kept the second one.
  for (const copy of [manifestTwin, `${manifest}.bak`]) {
    const projects = await readCopy(sources, copy);
    if (projects) return { projects, source: 'store', recovered: true, damagedManifest };
  }
  return loadLegacyTree(sources, { recovered: true, damagedManifest });
}

/** Null for a copy that lists no chat: another source may know some. */
async function readCopy({ files, context }: TreeSources, path: string): Promise<Project[] | null> {
  try {
    const copy = await files.readFile?.(path);
    if (!copy?.success || !copy.content) return null;
    const projects = projectsFromStorageManifest(JSON.parse(copy.content), context);
    if (!projects.some(({ chats }) => chats.length > 0)) return null;
    console.error('[STORAGE][RECOVERY] Recovered split storage from its copy:', path);
    return projects;
  } catch (error) {
    console.warn('[STORAGE][RECOVERY] Backup manifest is unavailable or invalid:', error);
    return null;
  }
}

async function loadLegacyTree(
  sources: TreeSources,
  state: Pick<LoadedTree, 'recovered' | 'damagedManifest'>,
): Promise<LoadedTree | null> {
  const { files, paths, context } = sources;
  const file = await loadLegacyProjectsFile(files, paths.legacy, context);
  if (file === 'unreadable') return null;
  const old = typeof file === 'object' ? file : null;
  if (old?.hadLegacyData) {
    return preferStoredChats(sources, { ...state, projects: old.projects, source: 'file' });
  }
  console.log('[STORAGE] Looking for data to migrate in local storage');
  const local = loadFromLocalStorage(context);
  if (local.hadLegacyData) {
    return preferStoredChats(sources, { ...state, projects: local.projects, source: 'local-storage' });
  }
  const recovered = state.recovered || file === 'damaged';
  return { ...state, recovered, projects: old?.projects ?? local.projects, source: 'nothing' };
}

/**
 * An old tree can hold chats that went on in the store, or were deleted there, before the manifest was lost. Null while
 * the store doesn't tell: an old version must not replace a newer one.
 */
async function preferStoredChats(
  { client, context }: TreeSources,
  tree: LoadedTree,
): Promise<LoadedTree | null> {
  for (const project of tree.projects) {
    const kept: Chat[] = [];
    for (const chat of project.chats) {
      const read = await client.readStorageFile({ kind: 'chat', project_id: project.id, chat_id: chat.id });
      if (read.state === 'missing' && read.deleted) continue;
      if (read.state === 'unreadable') return null;
      const isNewer = read.state === 'found' && Number(read.content.updatedAt) >= chat.updatedAt;
      kept.push(isNewer ? normalizeChatForRuntime(chat.id, read.content, context.selection()).chat : chat);
    }
    project.chats = kept;
  }
  return tree;
}
