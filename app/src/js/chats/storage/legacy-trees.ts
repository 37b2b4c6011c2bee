/** Trees that earlier versions left: one file with everything, and the page's local storage. */
import { parseJson } from '../../core/outside-values.ts';
import type { Project } from '../../core/records.ts';
import { getJSON, KEYS, remove, setJSON } from '../../core/storage.ts';
import { normalizeProjectsForRuntime, type TreeContext } from './project-tree.ts';
import type { HostFiles } from './storage-client.ts';

export interface LegacyTree {
  projects: Project[];
  hadLegacyData: boolean;
}

const ACCOUNT_KEY = /,\s*"apiKey"\s*:\s*"(?:[^"\\]|\\.)*"|"apiKey"\s*:\s*"(?:[^"\\]|\\.)*"\s*,?/g;

/** The JSON text without the projects' account keys, damaged text included. */
export function withoutAccountKeys(json: string): string {
  return json.replace(ACCOUNT_KEY, '');
}

const holdsChats = (projects: readonly Project[]): boolean => projects.some(({ chats }) => chats.length > 0);

/** Only a missing projects file says that there are no chats in it. */
export async function loadLegacyProjectsFile(
  files: HostFiles,
  path: string,
  context: TreeContext,
): Promise<LegacyTree | 'missing' | 'unreadable' | 'damaged'> {
  if (!files.readFile) return 'missing';
  const file = await files.readFile(path);
  if (!file.success) return file.notFound ? 'missing' : 'unreadable';
  const stored = parseJson(file.content, null);
  if (!Array.isArray(stored)) {
    console.error('[STORAGE] Failed to load legacy projects.json: it holds no list');
    return 'damaged';
  }
  console.log('[STORAGE] Loaded legacy projects.json for migration');
  const projects = normalizeProjectsForRuntime(stored, context);
  return { projects, hadLegacyData: holdsChats(projects) };
}

/** Earlier versions kept the tree in local storage, and a page whose host keeps no files still does. */
export function loadFromLocalStorage(context: TreeContext): LegacyTree {
  const stored = getJSON(KEYS.projects, null);
  if (Array.isArray(stored)) {
    const projects = normalizeProjectsForRuntime(stored, context);
    return { projects, hadLegacyData: projects.length > 1 || holdsChats(projects) };
  }
  const chats = getJSON(KEYS.chats, []);
  const projects = normalizeProjectsForRuntime([{ id: 'default', createdAt: 0, chats }], context);
  return { projects, hadLegacyData: holdsChats(projects) };
}

export function forgetLocalStorageTree(): void {
  remove(KEYS.projects);
  remove(KEYS.chats);
}

export function saveToLocalStorage(projects: readonly Project[]): void {
  console.warn('[STORAGE] Falling back to local storage');
  try {
    setJSON(
      KEYS.projects,
      projects.map(({ apiKey, ...project }) => project),
    );
  } catch (error) {
    console.error('[STORAGE] Local storage refused the projects, perhaps for lack of space:', error);
  }
}

/**
 * Deletes the file once a copy lies beside it. True when that is done, or nothing to do: a damaged file stays, for
 * nobody has read it.
 */
export async function deleteLegacyProjectsFile(files: HostFiles, path: string): Promise<boolean> {
  const { readFile, writeFile, deleteFile } = files;
  if (!readFile || !writeFile || !deleteFile) return false;
  const file = await readFile(path);
  if (!file.success) return file.notFound === true;
  if (!Array.isArray(parseJson(file.content, null))) return true;
  const backup = await writeFile(`${path}.bak`, withoutAccountKeys(file.content));
  if (!backup.success) {
    console.warn('[STORAGE] Failed to back up legacy projects.json:', backup.error);
    return false;
  }
  const deleted = await deleteFile(path);
  if (!deleted.success) console.warn('[STORAGE] Failed to delete legacy projects.json:', deleted.error);
  return deleted.success;
}
