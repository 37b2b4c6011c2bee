/**
 * Who has written the scripts in Studio. The page can write these but not read them, so a rewind changes only scripts that
 * nobody but its own chat has written since.
 */
import { accountKeyOfChat, accountKeyOfProject } from '../../core/account-key.ts';
import type { Hub } from '../../core/hub.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import type { Chat, DiffRollbackEntry, TimelineItem } from '../../core/records.ts';
import { wholeTimeline } from '../turns/turns.ts';

/** They are stored with the list of chats. */
const MAX_SCRIPTS = 1000;

/** One Studio serves all projects under a key. So each of them that has written the script before learns of it. */
export function noteScriptAuthor(hub: Hub, chat: Chat, scriptPath: string): void {
  const apiKey = accountKeyOfChat(hub, chat.id);
  for (const project of hub.projects) {
    const { [scriptPath]: last, ...others } = project.scriptAuthors ?? {};
    const knowsScript = last && accountKeyOfProject(hub, project) === apiKey;
    if (!knowsScript && !project.chats.includes(chat)) continue;
    // 0 stands for a time before anybody was noted: this chat goes on from an earlier version.
    const since = last || !chat.diffs.some((edit) => edit.scriptPath === scriptPath) ? Date.now() : 0;
    const author = last?.chatId === chat.id ? last : { chatId: chat.id, since };
    const newest = Object.entries(others).slice(1 - MAX_SCRIPTS);
    project.scriptAuthors = { ...Object.fromEntries(newest), [scriptPath]: author };
  }
}

/** Whether nobody else has written the script since this edit, as far as is known. */
export async function isOnlyAuthor(
  hub: Hub,
  chat: Chat,
  { scriptPath, timestamp = 0 }: DiffRollbackEntry,
): Promise<boolean> {
  const noted = findProjectOfChat(hub.projects, chat)?.scriptAuthors?.[scriptPath];
  const { chatId, since } = noted ?? { chatId: chat.id, since: 0 };
  if (chatId !== chat.id || since > timestamp) return false;
  return since > 0 || !(await mayOthersHaveWritten(hub, chat, scriptPath, timestamp));
}

/** Where nobody was noted, the chats' own edits tell. One that can't be read may hold any. */
async function mayOthersHaveWritten(hub: Hub, chat: Chat, path: string, since: number): Promise<boolean> {
  const apiKey = accountKeyOfChat(hub, chat.id);
  const isEdit = (item: TimelineItem) => item.type === 'diff' && item.path === path && item.timestamp > since;
  for (const { id, chats } of hub.projects.filter((each) => accountKeyOfProject(hub, each) === apiKey)) {
    for (const other of chats.filter((each) => each !== chat && each.updatedAt > since)) {
      const isRead = await hub.projectManager.syncManager.ensureChatLoaded(other, id);
      if (!isRead || wholeTimeline(other).some(isEdit)) return true;
    }
  }
  return false;
}
