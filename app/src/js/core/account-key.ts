import type { Hub } from './hub.ts';
import { findProjectByChatId } from './project-of-chat.ts';
import type { Project } from './records.ts';
import { textHash } from './text-hash.ts';

/**
 * A project without a key of its own works under the account's. Empty when the key isn't there: nothing may then be sent,
 * committed or billed for the project.
 */
export function accountKeyOfProject(hub: Pick<Hub, 'apiKey'>, { apiKey, hasOwnKey }: Project): string {
  return apiKey || (hasOwnKey ? '' : hub.apiKey);
}

/**
 * The key that a chat works under, or empty as above. It decides who pays and whose game is written to, whichever project
 * is active.
 */
export function accountKeyOfChat(hub: Hub, chatId: string): string {
  const project = findProjectByChatId(hub.projects, chatId);
  return project ? accountKeyOfProject(hub, project) : hub.getEffectiveApiKey();
}

/** Names an account without giving its key away. */
export function accountIdForApiKey(apiKey: string): string {
  const key = apiKey.trim();
  return key ? textHash(key) : 'anon';
}
