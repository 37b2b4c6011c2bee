import type { PromptDraftOperations } from '../core/hub/composer.ts';
import type { Hub } from '../core/hub.ts';

/** Drafts live as long as the page; they aren't stored yet. */
export const promptDrafts: PromptDraftOperations & ThisType<Hub> = {
  loadPromptStash() {},
  stashPromptDraft(chatId, text) {
    if (!chatId) return;
    if (text.trim()) this.promptStash.set(chatId, text);
    else this.promptStash.delete(chatId);
  },
  savePromptStash() {},
  markPromptStashDirty() {},
  getRestorablePromptDraft(chatId) {
    return this.promptStash.get(chatId) ?? '';
  },
};
