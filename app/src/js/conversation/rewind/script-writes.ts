/**
 * Writes into the game for a rewind and for its undoing. Each script is written once, with the text that it is to end
 * up with, so a failure never leaves it at a state in between. Both give the names of the scripts that failed.
 */
import type { Hub } from '../../core/hub.ts';
import type { Chat, DiffRollbackEntry, EditBackup } from '../../core/records.ts';
import { findForgottenScripts, scriptKey } from './edit-backup.ts';

/** The key decides whose game is written to, and another project may be the active one. */
function apiKeyOf(hub: Hub, chat: Chat): string {
  return hub.projects.find(({ chats }) => chats.includes(chat))?.apiKey || hub.apiKey;
}

/** For each script the entry that comes last. */
const lastByScript = (entries: readonly DiffRollbackEntry[]) =>
  new Map(entries.map((entry) => [scriptKey(entry), entry]));

export async function restoreWorkspaceDiffsToOriginal(
  hub: Hub,
  chat: Chat,
  backup: EditBackup,
): Promise<string[]> {
  const { diffPreview } = hub;
  const apiKey = apiKeyOf(hub, chat);
  const firstEdits = lastByScript(backup.deletedDiffs.toReversed());
  // Noted beforehand: a write may land although its answer is lost, or the window closes.
  backup.revertedScripts = [...firstEdits.keys()];
  backup.unrestoredScripts = [...firstEdits.keys()];
  const failed: string[] = [];
  for (const [key, { isFileSync, localPath, scriptPath, originalContent }] of firstEdits) {
    const isRestored = isFileSync
      ? await diffPreview.restoreLocalFile(localPath ?? '', originalContent)
      : await diffPreview.restoreScriptViaEdge(scriptPath, originalContent, apiKey);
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
  const apiKey = apiKeyOf(hub, chat);
  const lastEdits = [...lastByScript(entries)].filter(([key]) => backup.revertedScripts.includes(key));
  // Should the window close now, none of them can be relied on to hold its earlier text.
  backup.unrestoredScripts = backup.revertedScripts;
  const failed: string[] = [];
  for (const [, { isFileSync, localPath, scriptPath, editedContent }] of lastEdits) {
    const isWritten = isFileSync
      ? await diffPreview.restoreLocalFile(localPath ?? '', editedContent, { keepEmpty: true })
      : await diffPreview.restoreScriptViaEdge(scriptPath, editedContent, apiKey);
    if (!isWritten) failed.push(scriptPath);
  }
  return failed;
}
