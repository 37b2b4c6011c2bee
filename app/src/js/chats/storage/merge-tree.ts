import type { Project } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import type { IsRemoved, KnownStore } from './known-store.ts';
import { createDefaultProject } from './project-tree.ts';

/** The stored fields of a project that the page began without having read them, with what it was given meanwhile. */
function withGivenTexts(stored: Project, { name, customPrompt, hasOwnKey }: Project): Project {
  const project = { ...stored };
  if (name !== createDefaultProject().name) project.name = name;
  if (hasOwnKey !== undefined) project.hasOwnKey = hasOwnKey;
  if (customPrompt && !stored.customPrompt?.endsWith(customPrompt)) {
    // Both texts are kept: whoever wrote the second hadn't seen the first.
    project.customPrompt = [stored.customPrompt, customPrompt].filter(Boolean).join('\n\n');
  }
  return project;
}

/** Marks the chats that the page before may have renamed without being able to save that. */
export function markRenamedChats(current: readonly Project[], stored: readonly Project[]): void {
  const titles = new Map(stored.flatMap(({ chats }) => chats.map(({ id, title }) => [id, title] as const)));
  for (const chat of current.flatMap(({ chats }) => chats.filter(isUnwritableChat))) {
    if (titles.get(chat.id) !== chat.title) chat.isRenamed = true;
  }
}

/**
 * The page's tree with everything else that the stored one has. Only what was removed on purpose stays away: such a
 * chat, and a project that the page knew and that holds no other chat.
 */
export function mergeStoredTree(
  current: readonly Project[],
  stored: readonly Project[],
  known: KnownStore,
  isRemoved: IsRemoved,
): Project[] {
  const kept = stored.map((project) => ({
    ...project,
    chats: project.chats.filter(({ id }) => !isRemoved(id)),
  }));
  const isNews = (project: Project) => !known.projectIds.has(project.id);
  const merged = current.map((project) => {
    const theirs = kept.find(({ id }) => id === project.id);
    if (!theirs) return project;
    const ids = new Set(project.chats.map(({ id }) => id));
    const added = theirs.chats.filter(({ id }) => !ids.has(id));
    const fields = isNews(project) ? withGivenTexts(theirs, project) : {};
    return Object.assign(project, fields, { chats: [...project.chats, ...added] });
  });
  const ids = new Set(current.map(({ id }) => id));
  const added = kept.filter(
    (project) => !ids.has(project.id) && (isNews(project) || project.chats.length > 0),
  );
  const firstNew = merged.findIndex((project) => project.id !== 'default' && isNews(project));
  merged.splice(firstNew < 0 ? merged.length : firstNew, 0, ...added);
  return merged;
}
