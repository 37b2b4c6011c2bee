/** What the chats of an account know of the scripts in Studio, which the page can write but not read. */
import { accountKeyOfChat, accountKeyOfProject } from '../../core/account-key.ts';
import { atMost } from '../../core/at-most.ts';
import type { Hub } from '../../core/hub.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import type { Chat, Project, ScriptChange } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { changesOf, forgetChanges, keepChange } from './edit-backup.ts';
import { type ForeignChange, findStanding, type Standing } from './script-fate.ts';

/** The user waits for the revert meanwhile. */
const LOAD_PATIENCE_MS = 5000;

interface OtherChat {
  chat: Chat;
  project: Project;
  isSameProject: boolean;
}

/** Chats under another key work in another Studio, so they don't count. */
function otherChatsOfAccount(hub: Hub, chat: Chat): OtherChat[] {
  const apiKey = accountKeyOfChat(hub, chat.id);
  return hub.projects
    .filter((project) => accountKeyOfProject(hub, project) === apiKey)
    .flatMap((project) => {
      const isSameProject = project.chats.includes(chat);
      return project.chats.flatMap((other) =>
        other === chat ? [] : { chat: other, project, isSameProject },
      );
    });
}

const timeOfLastChange = (chat: Chat, scriptPath: string): number =>
  changesOf(chat, scriptPath).at(-1)?.timestamp ?? 0;

/** Chats whose files haven't been read, and may hold newer changes of a script. */
function findUnread(hub: Hub, chat: Chat, scriptPath: string): OtherChat[] {
  const since = timeOfLastChange(chat, scriptPath);
  return otherChatsOfAccount(hub, chat).filter(
    ({ chat: other }) => isUnwritableChat(other) && (other.hasOpenEdit || other.updatedAt >= since),
  );
}

/** Reads what the account's other chats know of these scripts. */
export async function loadOtherChats(hub: Hub, chat: Chat, scriptPaths: readonly string[]): Promise<void> {
  const unread = scriptPaths.flatMap((path) => findUnread(hub, chat, path));
  const projectIds = new Map(unread.map(({ chat: other, project }) => [other, project.id]));
  const loads = [...projectIds].map(([other, projectId]) =>
    hub.projectManager.syncManager.ensureChatLoaded(other, projectId),
  );
  await atMost(Promise.allSettled(loads), LOAD_PATIENCE_MS);
}

/**
 * After `loadOtherChats`: a slow or broken file leaves open whose text stands in the script, and so does a chat that was
 * deleted since it wrote there.
 */
export function mayOthersKnowMore(hub: Hub, chat: Chat, scriptPath: string): boolean {
  const { changesOfDeletedChats } = findProjectOfChat(hub.projects, chat) ?? {};
  if ((changesOfDeletedChats?.[scriptPath] ?? 0) > timeOfLastChange(chat, scriptPath)) return true;
  return findUnread(hub, chat, scriptPath).some(({ isSameProject }) => isSameProject);
}

function foreignChanges(hub: Hub, chat: Chat, scriptPath: string): ForeignChange[] {
  return otherChatsOfAccount(hub, chat).flatMap(({ chat: other, isSameProject }) =>
    changesOf(other, scriptPath).map((change) => ({ ...change, isSameProject })),
  );
}

export function findInStudio(hub: Hub, chat: Chat, scriptPath: string): Standing {
  return findStanding(changesOf(chat, scriptPath), foreignChanges(hub, chat, scriptPath));
}

/**
 * Gives a time later than all that is known of the script: the clock may have been put back, or show the same time
 * still.
 */
export function timeOfNextChange(hub: Hub, chat: Chat, scriptPath: string): number {
  const known = [...changesOf(chat, scriptPath), ...foreignChanges(hub, chat, scriptPath)];
  return Math.max(Date.now(), ...known.map(({ timestamp }) => timestamp + 1));
}

type Write = Omit<ScriptChange, 'timestamp'>;

export function noteRevert(hub: Hub, chat: Chat, write: Write, since: number): void {
  const change = { ...write, timestamp: timeOfNextChange(hub, chat, write.scriptPath) };
  keepChange(chat, change, since);
  noteInOpenEdits(hub, chat, change);
}

export function noteReturn(hub: Hub, chat: Chat, write: Write, since: number): void {
  const change = { ...write, timestamp: timeOfNextChange(hub, chat, write.scriptPath) };
  // A chat that went on meanwhile may count on the script as the revert left it.
  const haveOthersChanged = otherChatsOfAccount(hub, chat).some(
    ({ chat: other }) => other.updatedAt >= since || other.hasOpenEdit || other.editBackup,
  );
  if (haveOthersChanged) keepChange(chat, change);
  else forgetChanges(chat, write.scriptPath, since);
  noteInOpenEdits(hub, chat, change);
}

/** An open edit may outlive the chat that writes into a script which it has reverted, so it knows the change itself. */
export function noteInOpenEdits(hub: Hub, writer: Chat, change: ScriptChange): void {
  const { projectManager } = hub;
  for (const { chat, project, isSameProject } of otherChatsOfAccount(hub, writer)) {
    const note = () => {
      const { scriptPath, after } = change;
      const revert = chat.editBackup?.reverts?.[scriptPath];
      if (!revert) return;
      const standing = findStanding(changesOf(chat, scriptPath), [{ ...change, isSameProject: false }]);
      if (!isSameProject && standing?.text !== after) return;
      keepChange(chat, change, revert.since);
      projectManager.markChatDirty(chat.id);
    };
    if (!chat.hasOpenEdit) note();
    else void projectManager.syncManager.ensureChatLoaded(chat, project.id).then(note, console.error);
  }
}
