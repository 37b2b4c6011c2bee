/** What the user has typed and not sent, kept for each chat across switches and restarts. */
import type { PromptDraftOperations } from '../core/contracts/composer.ts';
import type { Hub } from '../core/hub.ts';
import { randomId } from '../core/random-id.ts';
import type { Chat, PromptText } from '../core/records.ts';
import { getRaw, KEYS, setJSON } from '../core/storage.ts';

const SAVE_DELAY_MS = 500;
/** The storage takes some five million characters in all, and not only drafts. */
const MAX_STORED_LENGTH = 4_000_000;
const MIN_STORED_LENGTH = 1000;

/** With a prompt's id: what was sent, or with no text what came back, and the chat's file may not know that yet. */
type Draft = [chatId: string, text: string, promptId?: string];

function isDraft(entry: unknown): entry is Draft {
  return Array.isArray(entry) && entry.length > 1 && entry.every((part) => typeof part === 'string');
}

function readStoredDrafts(): Draft[] {
  const stored = getRaw(KEYS.promptStash);
  if (!stored) return [];
  try {
    const entries: unknown = JSON.parse(stored);
    if (!Array.isArray(entries) || !entries.every(isDraft)) throw new Error('not a list of drafts');
    return entries;
  } catch (error) {
    console.error('Failed to load prompt stash:', error);
    return [];
  }
}

/** Where there isn't room for all, the longest stay out, so that one of them doesn't cost the others. */
function draftsWithin(length: number, drafts: readonly Draft[]): Draft[] {
  let room = length;
  const fitting = new Set<Draft>();
  for (const draft of drafts.toSorted(([, a], [, b]) => a.length - b.length)) {
    room -= draft[1].length;
    if (room >= 0) fitting.add(draft);
  }
  return drafts.filter((draft) => fitting.has(draft));
}

/** Throws when the storage takes next to nothing. */
function storeDrafts(drafts: readonly Draft[], maxLength = MAX_STORED_LENGTH): void {
  try {
    setJSON(KEYS.promptStash, draftsWithin(maxLength, drafts));
  } catch (error) {
    if (maxLength < MIN_STORED_LENGTH) throw error;
    storeDrafts(drafts, maxLength / 2);
  }
}

/** A draft that only repeats the chat's last prompt. */
export function isLikelyStalePromptDraft(chat: Chat | null, text: string): boolean {
  const last = chat?.timeline?.findLast((item) => item.type === 'user');
  return typeof last?.content === 'string' && text.trim() !== '' && last.content.trim() === text.trim();
}

export function joinPrompts(...texts: string[]): string {
  return texts.filter((text) => text.trim()).join('\n\n');
}

/** The prompts of a chat's file that have not been sent, with those that the file lacks. */
function findUnsent({ timeline, editBackup, unsentPrompts = [] }: Chat, kept: readonly PromptText[]) {
  const sent = new Set([...(timeline ?? []), ...(editBackup?.deletedTimeline ?? [])].map(({ id }) => id));
  const keptIds = new Set(kept.map(({ id }) => id));
  return [...unsentPrompts.filter(({ id }) => !keptIds.has(id)), ...kept].filter(({ id }) => !sent.has(id));
}

export const promptDrafts: PromptDraftOperations & ThisType<Hub> = {
  stashPromptDraft(chatId, text) {
    if (!chatId) return;
    if (!text.trim()) {
      if (this.promptStash.delete(chatId)) this.markPromptStashDirty();
      return;
    }
    if (this.promptStash.get(chatId) === text) return;
    this.promptStash.set(chatId, text);
    this.markPromptStashDirty();
  },
  /** Counted from the first change, so that steady typing reaches the storage too. */
  markPromptStashDirty() {
    this.promptStashDirtyFlag = true;
    this.promptStashSaveTimer ??= window.setTimeout(() => this.savePromptStash(), SAVE_DELAY_MS);
  },
  savePromptStash() {
    if (this.promptStashSaveTimer !== null) clearTimeout(this.promptStashSaveTimer);
    this.promptStashSaveTimer = null;
    try {
      const kept = [...this.unsavedPrompts].flatMap(([chatId, prompts]) =>
        prompts.map(({ id, text }): Draft => [chatId, text, id]),
      );
      storeDrafts([...kept, ...this.promptStash]);
      this.promptStashDirtyFlag = false;
    } catch (error) {
      console.error('Failed to save prompt stash:', error);
    }
  },
  loadPromptStash() {
    this.promptStash.clear();
    this.unsavedPrompts.clear();
    const stored = readStoredDrafts();
    const drafts = stored.filter(([chatId, text, promptId]) => {
      const chat = this.store.getChatById(chatId);
      if (!chat) return !this.projectManager.treeIsKnown;
      if (promptId !== undefined || !isLikelyStalePromptDraft(chat, text)) return true;
      console.warn('[PROMPT_STASH] Dropping stale persisted draft for chat:', chatId);
      return false;
    });
    for (const [chatId, text, id] of drafts) {
      if (id === undefined) this.promptStash.set(chatId, text);
      else this.unsavedPrompts.set(chatId, [...(this.unsavedPrompts.get(chatId) ?? []), { id, text }]);
    }
    if (drafts.length < stored.length) this.savePromptStash();
  },
  keepPrompt(chatId, text) {
    const id = `user-${Date.now()}-${randomId(9)}`;
    this.unsavedPrompts.set(chatId, [...(this.unsavedPrompts.get(chatId) ?? []), { id, text }]);
    this.savePromptStash();
    return id;
  },
  async forgetOnceSaved(chatId, promptIds) {
    await this.projectManager.syncManager.whenSaved();
    const others = (this.unsavedPrompts.get(chatId) ?? []).filter(({ id }) => !promptIds.includes(id));
    if (others.length > 0) this.unsavedPrompts.set(chatId, others);
    else this.unsavedPrompts.delete(chatId);
    this.savePromptStash();
  },
  takeBackPrompts(chat) {
    const { id: chatId, unsentPrompts = [] } = chat;
    const kept = this.unsavedPrompts.get(chatId) ?? [];
    if (unsentPrompts.length + kept.length === 0) return;
    const texts = findUnsent(chat, kept).map(({ text }) => text);
    this.stashPromptDraft(chatId, joinPrompts(...texts, this.promptStash.get(chatId) ?? ''));
    this.unsavedPrompts.set(
      chatId,
      unsentPrompts.map(({ id }) => ({ id, text: '' })),
    );
    this.savePromptStash();
    delete chat.unsentPrompts;
    this.projectManager.markChatDirty(chatId);
    void this.forgetOnceSaved(
      chatId,
      unsentPrompts.map(({ id }) => id),
    );
  },
  getRestorablePromptDraft(chatId) {
    return this.promptStash.get(chatId) ?? '';
  },
};
