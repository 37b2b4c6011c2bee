/**
 * The system prompt of all projects. The helper's copy is the durable one, and wins at the next start; a prompt that is
 * saved while its storage is out of play waits in the local copy until then.
 */

import type { Hub } from '../core/hub.ts';
import { getRaw, KEYS, remove, set } from '../core/storage.ts';

type PromptHolder = Pick<Hub, 'customPrompt' | 'projectManager'>;

/** False when the text stands nowhere but in its field. */
export async function saveSystemPrompt(hub: PromptHolder, customPrompt: string): Promise<boolean> {
  const saved = await hub.projectManager.syncManager.saveHelperSettings({ customPrompt });
  if (saved === false) {
    console.warn('[STORAGE] Durable custom prompt save failed; keeping the previous prompt');
    return customPrompt === hub.customPrompt;
  }
  if (saved) remove(KEYS.customPromptWaits);
  else set(KEYS.customPromptWaits, '1');
  set(KEYS.customPrompt, customPrompt);
  hub.customPrompt = customPrompt;
  return true;
}

/** At start. A local copy from before there was a durable one is taken over once. */
export async function meetDurablePrompt(hub: PromptHolder): Promise<void> {
  const { syncManager } = hub.projectManager;
  const before = hub.customPrompt;
  const stored = await syncManager.loadHelperSettings();
  // The user may have saved a newer one meanwhile.
  if (!stored || hub.customPrompt !== before) return;
  const waits = getRaw(KEYS.customPromptWaits) !== null;
  if (typeof stored.customPrompt === 'string' && !waits) {
    hub.customPrompt = stored.customPrompt;
    set(KEYS.customPrompt, stored.customPrompt);
  } else if (before || waits) {
    const saved = await syncManager.saveHelperSettings({ customPrompt: before });
    if (saved && hub.customPrompt === before) remove(KEYS.customPromptWaits);
  }
}
