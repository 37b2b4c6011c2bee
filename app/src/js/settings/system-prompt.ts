/**
 * The system prompt of all projects. The helper's copy is the durable one, and wins at the next start; a prompt that is
 * saved while its storage is out of play waits in the local copy until then.
 */

import type { Hub } from '../core/hub.ts';
import { getRaw, KEYS, remove, set } from '../core/storage.ts';

type PromptHolder = Pick<Hub, 'customPrompt' | 'projectManager'>;

/**
 * In force and on disk at once; the helper may take as long as it likes. False when the text stands nowhere but in its
 * field.
 */
export async function saveSystemPrompt(hub: PromptHolder, customPrompt: string): Promise<boolean> {
  hub.customPrompt = customPrompt;
  set(KEYS.customPromptWaits, '1');
  set(KEYS.customPrompt, customPrompt);
  const taken = handToHelper(hub, customPrompt);
  return getRaw(KEYS.customPrompt) === customPrompt || taken;
}

async function handToHelper(hub: PromptHolder, customPrompt: string): Promise<boolean> {
  const isSaved = await hub.projectManager.syncManager.saveHelperSettings({ customPrompt });
  if (isSaved && hub.customPrompt === customPrompt) remove(KEYS.customPromptWaits);
  if (isSaved === false)
    console.warn('[STORAGE] Durable custom prompt save failed; the next start tries again');
  return isSaved === true;
}

/** At start. A local copy from before there was a durable one is taken over once. */
export async function meetDurablePrompt(hub: PromptHolder): Promise<void> {
  const { syncManager } = hub.projectManager;
  const before = hub.customPrompt;
  const stored = await syncManager.loadHelperSettings();
  // The user may have saved a newer one meanwhile.
  if (!stored || hub.customPrompt !== before) return;
  const isOutdated = stored.isBackup && getRaw(KEYS.customPrompt) !== null;
  const waits = isOutdated || getRaw(KEYS.customPromptWaits) !== null;
  if (typeof stored.customPrompt === 'string' && !waits) {
    hub.customPrompt = stored.customPrompt;
    set(KEYS.customPrompt, stored.customPrompt);
  } else if (before || waits) await handToHelper(hub, before);
}
