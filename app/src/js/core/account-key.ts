import type { Hub } from './hub.ts';
import { findProjectByChatId } from './project-of-chat.ts';
import type { Project } from './records.ts';

/** A project without a key of its own works under the account's. */
export function accountKeyOfProject(hub: Pick<Hub, 'apiKey'>, { apiKey }: Project): string {
  return apiKey || hub.apiKey;
}

/** The key that a chat works under. It decides who pays and whose game is written to, whichever project is active. */
export function accountKeyOfChat(hub: Hub, chatId: string): string {
  const project = findProjectByChatId(hub.projects, chatId);
  return project ? accountKeyOfProject(hub, project) : hub.getEffectiveApiKey();
}
