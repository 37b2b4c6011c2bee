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
