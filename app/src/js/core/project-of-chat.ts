import type { Hub } from './hub.ts';
import type { Chat, Project } from './records.ts';

/** By the record itself: a chat that has been replaced in the tree has no project. */
export function findProjectOfChat(projects: readonly Project[], chat: Chat): Project | undefined {
  return projects.find(({ chats }) => chats.includes(chat));
}

export function findProjectByChatId(
  projects: readonly Project[],
  chatId: string | undefined,
): Project | undefined {
  return projects.find(({ chats }) => chats.some(({ id }) => id === chatId));
}

/** `hub.projectDir` is the active project's, which may be another one by now, and another account's. */
export function folderOfChat(hub: Pick<Hub, 'projects' | 'projectDir'>, chatId: string): string | null {
  const project = findProjectByChatId(hub.projects, chatId);
  return project ? project.workingDir : hub.projectDir;
}
