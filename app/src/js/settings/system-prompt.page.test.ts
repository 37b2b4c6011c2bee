import { beforeEach, expect, test } from 'vitest';
import type { HelperSettings } from '../core/contracts/chats.ts';
import { createTestHub } from '../testing/test-hub.ts';
import { meetDurablePrompt, saveSystemPrompt } from './system-prompt.ts';

beforeEach(() => localStorage.clear());

/** A start with the helper's storage, which holds `document`, in play or not. */
async function start(document: HelperSettings, isInPlay = true) {
  const hub = createTestHub();
  hub.customPrompt = localStorage.getItem('quorvex_custom_prompt') ?? '';
  const storage = { isInPlay };
  Object.assign(hub.projectManager.syncManager, {
    loadHelperSettings: async () => (storage.isInPlay ? { ...document } : null),
    saveHelperSettings: async (settings: object) =>
      storage.isInPlay ? Boolean(Object.assign(document, settings)) : null,
  });
  await meetDurablePrompt(hub);
  return { hub, storage };
}

test.each(['new', ''])(
  'the prompt %j, saved without the helper’s storage, is saved at the next start',
  async (prompt) => {
    const document = { customPrompt: 'old' };
    const { hub, storage } = await start(document);
    storage.isInPlay = false;
    expect(await saveSystemPrompt(hub, prompt)).toBe(true);
    await start(document, false);
    expect((await start(document)).hub.customPrompt).toBe(prompt);
    expect(document).toEqual({ customPrompt: prompt });

    // After the first start the durable copy wins again.
    document.customPrompt = 'newer';
    expect((await start(document)).hub.customPrompt).toBe('newer');
  },
);

test('a prompt from before there was a durable copy is taken over', async () => {
  localStorage.setItem('quorvex_custom_prompt', 'local');
  const document = {};
  await start(document);
  expect(document).toEqual({ customPrompt: 'local' });
});

test('after damage to the durable copy the local one counts, and an earlier version only without it', async () => {
  const backup = { customPrompt: 'earlier', isBackup: true };
  expect((await start({ ...backup })).hub.customPrompt).toBe('earlier');
  localStorage.setItem('quorvex_custom_prompt', 'last');
  const document = { ...backup };
  expect((await start(document)).hub.customPrompt).toBe('last');
  expect(document.customPrompt).toBe('last');
});
