import type { Hub } from './hub.ts';
import { findProjectByChatId } from './project-of-chat.ts';

/** The key that a chat works under. It decides who pays and whose game is written to, whichever project is active. */
export function accountKeyOfChat(hub: Hub, chatId: string): string {
  const project = findProjectByChatId(hub.projects, chatId);
  return project ? project.apiKey || hub.apiKey : hub.getEffectiveApiKey();
}
