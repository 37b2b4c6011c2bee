/**
 * Writes into the game for a rewind and for its undoing. Each script is written once, with the text that it is to end
 * up with, so a failure never leaves it at a state in between. Both give the names of the scripts that failed.
 */
import { accountKeyOfChat } from '../../core/account-key.ts';
import { atMost } from '../../core/at-most.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, DiffRollbackEntry, EditBackup } from '../../core/records.ts';
import { findForgottenScripts, scriptKey } from './edit-backup.ts';
import {
  findTextOfOtherChats,
  loadOtherChats,
  noteScriptWrite,
  readChangedFile,
  type ScriptWrite,
} from './later-texts.ts';

/** The user waits meanwhile, and a helper that hangs would never answer. */
const SAVE_PATIENCE_MS = 5000;

/** For each script the entry that comes last. */
const lastByScript = (entries: readonly DiffRollbackEntry[]) =>
  new Map(entries.map((entry) => [scriptKey(entry), entry]));

async function keepLaterTexts(
  hub: Hub,
  chat: Chat,
  backup: EditBackup,
  revertedBefore: readonly string[],
): Promise<void> {
  const lastEdits = lastByScript(backup.deletedDiffs);
  const times = [...lastEdits.values()].flatMap((last) => (last.isFileSync ? [] : (last.timestamp ?? 0)));
  const others = times.length > 0 ? await loadOtherChats(hub, chat, Math.min(...times)) : [];
  for (const [key, last] of lastEdits) {
    const text = last.isFileSync
      ? await readChangedFile(key, backup.deletedDiffs, backup.laterTexts[key])
      : (backup.newerTexts[key] ?? findTextOfOtherChats(last, others));
    if (text === null) continue;
    // Cancel will bring it back, and not what the first revert has found.
    if (revertedBefore.includes(key) && text !== backup.laterTexts[key]) backup.newerTexts[key] = text;
    backup.laterTexts[key] = text;
  }
}

async function writeInStudio(hub: Hub, chat: Chat, apiKey: string, write: ScriptWrite): Promise<boolean> {
  const isWritten = await hub.diffPreview.restoreScriptViaEdge(write.scriptPath, write.after, apiKey);
  if (isWritten) noteScriptWrite(hub, chat, write);
  return isWritten;
}

/** A crash in the middle of the writes must find the backup in the chat's file. */
function saveBackup(hub: Hub, { id }: Chat): Promise<void> {
  hub.projectManager.markChatForFullUpdate(id);
  return atMost(hub.projectManager.syncManager.flushLocalSave(), SAVE_PATIENCE_MS);
}

export async function restoreWorkspaceDiffsToOriginal(
  hub: Hub,
  chat: Chat,
  backup: EditBackup,
): Promise<string[]> {
  const { diffPreview } = hub;
  const apiKey = accountKeyOfChat(hub, chat.id);
  const firstEdits = lastByScript(backup.deletedDiffs.toReversed());
  const lastEdits = lastByScript(backup.deletedDiffs);
  const { revertedScripts: revertedBefore } = backup;
  // Noted beforehand: a write may land although its answer is lost, or the window closes.
  backup.revertedScripts = [...firstEdits.keys()];
  backup.unrestoredScripts = [...firstEdits.keys()];
  await keepLaterTexts(hub, chat, backup, revertedBefore);
  await saveBackup(hub, chat);
  if (firstEdits.size === 0) console.log('[REWIND] No diffs to revert');
  const failed: string[] = [];
  for (const [key, { isFileSync, localPath, scriptPath, originalContent: after }] of firstEdits) {
    const before = backup.laterTexts[key] ?? lastEdits.get(key)?.editedContent ?? '';
    const isRestored = isFileSync
      ? await diffPreview.restoreLocalFile(localPath ?? '', after)
      : await writeInStudio(hub, chat, apiKey, { scriptPath, before, after });
    if (isRestored) backup.unrestoredScripts = backup.unrestoredScripts.filter((other) => other !== key);
    else failed.push(scriptPath);
  }
  console.log(`[REWIND] Restored ${firstEdits.size - failed.length}/${firstEdits.size} scripts/files`);
  return [...new Set([...failed, ...findForgottenScripts(backup)])];
}

export async function reapplyEditedDiffs(
  hub: Hub,
  chat: Chat,
  backup: EditBackup,
  entries: readonly DiffRollbackEntry[],
): Promise<string[]> {
  const { diffPreview } = hub;
  const apiKey = accountKeyOfChat(hub, chat.id);
  const firstEdits = lastByScript(entries.toReversed());
  const lastEdits = [...lastByScript(entries)].filter(([key]) => backup.revertedScripts.includes(key));
  // Should the window close now, none of them can be relied on to hold its earlier text.
  backup.unrestoredScripts = backup.revertedScripts;
  if (lastEdits.length > 0) {
    console.log('[REWIND] Re-applying reverted file changes on cancel...');
    await saveBackup(hub, chat);
  }
  const failed: string[] = [];
  for (const [key, last] of lastEdits) {
    const { isFileSync, localPath, scriptPath, editedContent } = last;
    const text = backup.laterTexts[key] ?? editedContent;
    const newer = backup.newerTexts[key] ?? null;
    // Since it was written, a second revert has replaced it too.
    const isReverted = newer !== null && newer === text;
    const inStudio = isReverted ? null : newer;
    const changed = isFileSync ? await readChangedFile(key, entries, backup.laterTexts[key]) : inStudio;
    if (isReverted || (changed !== null && changed !== text)) failed.push(scriptPath);
    // A file tells that by itself the next time.
    if (!isFileSync && newer !== null) last.laterText = newer;
    // An edit may stay open for days, and of what was written meanwhile there may be no other copy.
    if (changed !== null) continue;
    const before = firstEdits.get(key)?.originalContent ?? '';
    const isWritten = isFileSync
      ? await diffPreview.restoreLocalFile(localPath ?? '', text, { keepEmpty: true })
      : await writeInStudio(hub, chat, apiKey, { scriptPath, before, after: text });
    if (!isWritten) failed.push(scriptPath);
  }
  return [...new Set(failed)];
}
