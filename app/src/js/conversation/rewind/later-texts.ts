/**
 * A script may change while a chat doesn't look: by hand, or by another chat. A revert replaces that text too, so Cancel
 * must know it, and Cancel itself must not replace what has come since.
 */
import { accountKeyOfChat, accountKeyOfProject } from '../../core/account-key.ts';
import { atMost } from '../../core/at-most.ts';
import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import type { Chat, DiffRollbackEntry, EditBackup } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { scriptKey } from './edit-backup.ts';

/** The user waits for the revert meanwhile. */
const LOAD_PATIENCE_MS = 5000;

const textsOf = (key: string, entries: readonly DiffRollbackEntry[]) =>
  entries
    .filter((entry) => scriptKey(entry) === key)
    .flatMap(({ originalContent, editedContent }) => [originalContent, editedContent]);

/** The text of a synced file, if it differs from every text in `entries`. Null otherwise, and without a file. */
export async function readChangedFile(
  key: string,
  entries: readonly DiffRollbackEntry[],
  laterText: string | undefined,
): Promise<string | null> {
  const read = await shellBridge()?.readFile?.(key);
  if (!read?.success) return null;
  const known = textsOf(key, entries);
  // The revert found `laterText` in its place and left the first one, so somebody has brought the last one back since.
  const isBack = laterText !== undefined && read.content === known.at(-1) && read.content !== known[0];
  return known.includes(read.content) && !isBack ? null : read.content;
}

/** The project's other chats that have changed since `time`, read from their files if need be. */
export async function loadOtherChats(hub: Hub, chat: Chat, time: number): Promise<Chat[]> {
  const project = findProjectOfChat(hub.projects, chat);
  if (!project) return [];
  const others = project.chats.filter((other) => other !== chat && other.updatedAt >= time);
  const loads = others
    .filter(isUnwritableChat)
    .map((other) => hub.projectManager.syncManager.ensureChatLoaded(other, project.id));
  await atMost(Promise.allSettled(loads), LOAD_PATIENCE_MS);
  return others;
}

/** Studio's scripts can't be read. Only edits that start from the text that `last` left are surely of the same script. */
export function findTextOfOtherChats(last: DiffRollbackEntry, others: readonly Chat[]): string | null {
  const timeOf = ({ timestamp }: DiffRollbackEntry) => timestamp ?? 0;
  const later = others
    .flatMap(editsInGame)
    .filter((entry) => scriptKey(entry) === scriptKey(last) && timeOf(entry) > timeOf(last))
    .toSorted((one, other) => timeOf(one) - timeOf(other));
  let text = last.laterText ?? last.editedContent;
  for (const entry of later) if (entry.originalContent === text) text = entry.editedContent;
  return text === last.editedContent ? null : text;
}

/** An open edit sets the chat's later edits aside, but not all of them need be reverted. */
function editsInGame({ diffs, editBackup }: Chat): DiffRollbackEntry[] {
  const kept = editBackup?.deletedDiffs.filter(
    (entry) => !editBackup.revertedScripts.includes(scriptKey(entry)),
  );
  return [...diffs, ...(kept ?? [])];
}

export interface ScriptWrite {
  scriptPath: string;
  before: string;
  after: string;
}

/** Notes in the open edits of other chats that a script in Studio, which they have reverted, got another text. */
export function noteScriptWrite(hub: Hub, writer: Chat, write: ScriptWrite): void {
  const { projectManager } = hub;
  const apiKey = accountKeyOfChat(hub, writer.id);
  for (const project of hub.projects) {
    // Another key leads to another Studio.
    if (accountKeyOfProject(hub, project) !== apiKey) continue;
    const { id, chats } = project;
    const isOwnProject = chats.includes(writer);
    const note = (chat: Chat) => {
      const backup = hub.messageEditor.findBackup(chat);
      if (!backup || !noteIn(backup, write, isOwnProject)) return;
      projectManager.markChatForFullUpdate(chat.id);
      hub.saveProjects();
    };
    for (const chat of chats) {
      if (chat === writer) continue;
      if (!chat.hasOpenEdit) note(chat);
      else void projectManager.syncManager.ensureChatLoaded(chat, id).then(() => note(chat), console.error);
    }
  }
}

function noteIn(
  backup: EditBackup,
  { scriptPath, before, after }: ScriptWrite,
  isOwnProject: boolean,
): boolean {
  const { revertedScripts, deletedDiffs, laterTexts, newerTexts } = backup;
  if (!revertedScripts.includes(scriptPath)) return false;
  const own = textsOf(scriptPath, deletedDiffs);
  // Another project is mostly another game, which may have a script of that name too.
  if (!isOwnProject && ![...own, newerTexts[scriptPath]].includes(before)) return false;
  if ([...own, laterTexts[scriptPath]].includes(after)) delete newerTexts[scriptPath];
  else newerTexts[scriptPath] = after;
  return true;
}
