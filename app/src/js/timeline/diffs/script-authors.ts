/**
 * Who has written the scripts in Studio. The page can write these but not read them, so a rewind changes only scripts that
 * nobody but its own chat has written since.
 */
import { accountKeyOfChat, accountKeyOfProject } from '../../core/account-key.ts';
import type { Hub } from '../../core/hub.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import type { Chat, DiffRollbackEntry } from '../../core/records.ts';

/** They are stored with the list of chats. A script that was forgotten is left alone by a rewind. */
const MAX_SCRIPTS = 1000;

/** One Studio serves all projects under a key. So each of them that has written the script before learns of it. */
export function noteScriptAuthor(hub: Hub, chat: Chat, scriptPath: string): void {
  const apiKey = accountKeyOfChat(hub, chat.id);
  for (const project of hub.projects) {
    const { [scriptPath]: last, ...others } = project.scriptAuthors ?? {};
    const knowsScript = last && accountKeyOfProject(hub, project) === apiKey;
    if (!knowsScript && !project.chats.includes(chat)) continue;
    const author = last?.chatId === chat.id ? last : { chatId: chat.id, since: Date.now() };
    const newest = Object.entries(others).slice(1 - MAX_SCRIPTS);
    project.scriptAuthors = { ...Object.fromEntries(newest), [scriptPath]: author };
  }
}

/** Whether nobody else has written the script since this edit, as far as the project knows. */
export function isOnlyAuthor(
  hub: Hub,
  chat: Chat,
  { scriptPath, timestamp = 0 }: DiffRollbackEntry,
): boolean {
  const author = findProjectOfChat(hub.projects, chat)?.scriptAuthors?.[scriptPath];
  return author?.chatId === chat.id && author.since <= timestamp;
}
