import type { Project } from '../../core/records.ts';
import type { KnownStore } from './known-store.ts';
import type { StorePaths } from './store-paths.ts';

/**
 * The page's tree with everything that the stored one has and the page never knew. What the page knew and no longer has
 * was deleted by the user and stays away.
 */
export function mergeStoredTree(
  current: readonly Project[],
  stored: readonly Project[],
  known: KnownStore,
  paths: StorePaths,
): Project[] {
  const isNews = (project: Project) => !known.projectIds.has(project.id);
  const merged = current.map((project) => {
    const theirs = stored.find(({ id }) => id === project.id);
    if (!theirs) return project;
    const ids = new Set(project.chats.map(({ id }) => id));
    const added = theirs.chats.filter(
      ({ id }) => !ids.has(id) && !known.chats.has(paths.chat(project.id, id)),
    );
    // The page's own record of a project that it had to begin without knowing the stored one says nothing yet.
    return Object.assign(project, isNews(project) ? theirs : {}, { chats: [...project.chats, ...added] });
  });
  const ids = new Set(current.map(({ id }) => id));
  const added = stored.filter((project) => !ids.has(project.id) && isNews(project));
  const firstNew = merged.findIndex((project) => project.id !== 'default' && isNews(project));
  merged.splice(firstNew < 0 ? merged.length : firstNew, 0, ...added);
  return merged;
}
