/** Has the local agent work on the sample game, and rewinds it. */
import { readdir, readFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { AppRun } from './app-kit.ts';
import type { CLAUDE } from './error-steps.ts';

export const EDIT_BOX = '.message-edit-textarea';

/** The script that the agent adds to the game for a coin counter. */
export const COUNTER = join('StarterGui', 'CoinCounter.client.luau');

export async function bytesOf(folder: string): Promise<Record<string, string>> {
  const files: Record<string, string> = {};
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isFile()) files[relative(folder, path)] = await readFile(path, 'latin1');
  }
  return files;
}

export async function openChat(run: AppRun, selection: typeof CLAUDE): Promise<void> {
  await run.newChat();
  await run.page.evaluate(`app.setUseQuorvexCredits(${selection.useQuorvexCredits})`);
  await run.page.evaluate(`app.updateModelSelection(${JSON.stringify(selection)})`);
}

/** Adds the coin counter and mends the checkpoints in the open chat. */
export async function buildAndMend(run: AppRun): Promise<void> {
  await run.send('Add a coin counter');
  await run.waitForText('The coin counter is in.');
  await run.waitForTurn('over');
  await run.send('Players respawn at the start, fix it');
  await run.page.waitForFunction('app.activeChat.diffs.at(-1).chatMessageIndex === 1 && !app.isProcessing');
}

export function editFrom(run: AppRun, messageIndex: number): Promise<void> {
  return run.click(`.user[data-message-index="${messageIndex}"] .message-edit-btn`);
}

export async function revertTo(run: AppRun, messageIndex: number): Promise<void> {
  await editFrom(run, messageIndex);
  await run.click('#btn-rewind-and-revert');
  await run.page.waitForSelector(EDIT_BOX);
}
