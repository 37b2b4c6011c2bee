/**
 * Carries out in the game what is decided for each script of a rewind, and of its undoing. A script is written once, with
 * the text that it is to end up with, so a failure never leaves it at a state in between. Both give the names of the
 * scripts that are not as they should be.
 */
import { accountKeyOfChat } from '../../core/account-key.ts';
import { atMost } from '../../core/at-most.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, DiffRollbackEntry, EditBackup, ScriptRevert, ScriptText } from '../../core/records.ts';
import { scriptKey } from '../../models/diff-storage.ts';
import { findForgottenScripts } from './edit-backup.ts';
import { decideReturn, decideRevert } from './script-fate.ts';
import {
  findInStudio,
  loadOtherChats,
  mayOthersKnowMore,
  noteReturn,
  noteRevert,
  timeOfNextChange,
} from './studio-scripts.ts';
import { type FoundFile, readSyncedFile, standsForScript } from './synced-files.ts';

/** The user waits meanwhile, and a helper that hangs would never answer. */
const SAVE_PATIENCE_MS = 5000;

/** For each script the entry that comes last. */
const lastByScript = (entries: readonly DiffRollbackEntry[]) =>
  new Map(entries.map((entry) => [scriptKey(entry), entry]));

interface Write {
  /** Any edit of the script: they all name the same place. */
  entry: DiffRollbackEntry;
  from: ScriptText;
  to: ScriptText;
  revert: ScriptRevert;
  /** Tells the chats of a write in Studio. */
  note: typeof noteRevert;
}

async function findScript(hub: Hub, chat: Chat, entry: DiffRollbackEntry): Promise<FoundFile | null> {
  return entry.isFileSync ? readSyncedFile(scriptKey(entry)) : findInStudio(hub, chat, entry.scriptPath);
}

async function writeScript(hub: Hub, chat: Chat, apiKey: string, write: Write): Promise<boolean> {
  const { entry, from, to, revert, note } = write;
  const { diffPreview } = hub;
  if (!entry.isFileSync) {
    const { scriptPath } = entry;
    const isWritten = await diffPreview.restoreScriptViaEdge(scriptPath, to ?? '', apiKey);
    // After an edit that came meanwhile, nobody knows which of the two was last.
    if (!isWritten || findInStudio(hub, chat, scriptPath)?.text !== from) return false;
    note(hub, chat, { scriptPath, before: from ?? '', after: to ?? '' }, revert.since);
    return true;
  }
  if (from === to) return true;
  const path = scriptKey(entry);
  const others = Object.keys(chat.editBackup?.reverts ?? {});
  return diffPreview.restoreLocalFile(path, to ?? '', {
    keepEmpty: to !== null,
    isExecutable: revert.isExecutable,
    withFolder: standsForScript(path, others),
  });
}

/** A crash in the middle of the writes must find the backup in the chat's file. */
function saveBackup(hub: Hub, { id }: Chat): Promise<void> {
  hub.projectManager.markChatDirty(id);
  return atMost(hub.projectManager.syncManager.flushLocalSave(), SAVE_PATIENCE_MS);
}

export async function restoreWorkspaceDiffsToOriginal(
  hub: Hub,
  chat: Chat,
  backup: EditBackup,
): Promise<string[]> {
  const apiKey = accountKeyOfChat(hub, chat.id);
  const firstEdits = lastByScript(backup.deletedDiffs.toReversed());
  const lastEdits = lastByScript(backup.deletedDiffs);
  const inStudio = [...firstEdits.values()].flatMap((edit) => (edit.isFileSync ? [] : edit.scriptPath));
  if (inStudio.length > 0) await loadOtherChats(hub, chat, inStudio);

  const writes = new Map<string, Write>();
  const earlierReverts = backup.reverts ?? {};
  const reverts = { ...earlierReverts };
  for (const [key, entry] of firstEdits) {
    const isUnknown = !entry.isFileSync && mayOthersKnowMore(hub, chat, entry.scriptPath);
    const standing = isUnknown ? null : await findScript(hub, chat, entry);
    const earlier = earlierReverts[key];
    const texts = decideRevert({
      standing,
      before: entry.isFileSync && entry.originalContent === '' ? null : entry.originalContent,
      after: lastEdits.get(key)?.editedContent ?? '',
      earlier,
    });
    if (!standing || !texts) continue;
    const revert: ScriptRevert = {
      ...texts,
      since: earlier?.since ?? timeOfNextChange(hub, chat, entry.scriptPath),
      isExecutable: standing.isExecutable || earlier?.isExecutable,
    };
    reverts[key] = revert;
    writes.set(key, { entry, from: standing.text, to: revert.written, revert, note: noteRevert });
  }
  // Reverts are noted before they are written: a write may land although its answer is lost, or the window closes.
  backup.reverts = reverts;
  backup.unrestoredScripts = [...firstEdits.keys()];
  await saveBackup(hub, chat);

  if (firstEdits.size === 0) console.log('[REWIND] No diffs to revert');
  for (const [key, write] of writes) {
    const standing = await findScript(hub, chat, write.entry);
    if (standing?.text !== write.from) {
      // Changed while the backup was saved or other scripts were written: nobody's work to take back.
      const earlier = earlierReverts[key];
      if (earlier) reverts[key] = earlier;
      else delete reverts[key];
      continue;
    }
    if (!(await writeScript(hub, chat, apiKey, write))) continue;
    write.revert.replaced = undefined;
    backup.unrestoredScripts = backup.unrestoredScripts.filter((other) => other !== key);
  }
  const failed = backup.unrestoredScripts.map((key) => firstEdits.get(key)?.scriptPath ?? key);
  console.log(`[REWIND] Restored ${firstEdits.size - failed.length}/${firstEdits.size} scripts/files`);
  return [...new Set([...failed, ...findForgottenScripts(backup)])];
}

export async function reapplyEditedDiffs(hub: Hub, chat: Chat, backup: EditBackup): Promise<string[]> {
  const { reverts = {}, deletedDiffs } = backup;
  const apiKey = accountKeyOfChat(hub, chat.id);
  const reverted = [...lastByScript(deletedDiffs)].filter(([key]) => reverts[key]);
  if (reverted.length > 0) {
    console.log('[REWIND] Re-applying reverted file changes on cancel...');
    // Should the window close now, none of them can be relied on to hold its earlier text.
    backup.unrestoredScripts = [...new Set([...backup.unrestoredScripts, ...Object.keys(reverts)])];
    await saveBackup(hub, chat);
  }
  const failed: string[] = [];
  for (const [key, entry] of reverted) {
    const revert = reverts[key];
    if (!revert) continue;
    const standing = await findScript(hub, chat, entry);
    const wanted = decideReturn(standing, revert);
    const write = standing &&
      wanted && { entry, from: standing.text, to: wanted.text, revert, note: noteReturn };
    const isWritten = write && (await writeScript(hub, chat, apiKey, write));
    if (!isWritten || wanted?.isPartial) failed.push(entry.scriptPath);
  }
  return [...new Set(failed)];
}
