/** What the user has typed and not sent, kept for each chat across switches and restarts. */
import type { PromptDraftOperations } from '../core/contracts/composer.ts';
import type { Hub } from '../core/hub.ts';
import type { Chat } from '../core/records.ts';
import { getRaw, KEYS, setJSON } from '../core/storage.ts';

const SAVE_DELAY_MS = 500;
/** The storage takes some five million characters in all, and not only drafts. */
const MAX_STORED_LENGTH = 4_000_000;
const MIN_STORED_LENGTH = 1000;

type Draft = [chatId: string, text: string];

function isDraft(entry: unknown): entry is Draft {
  return Array.isArray(entry) && typeof entry[0] === 'string' && typeof entry[1] === 'string';
}

function readStoredDrafts(): Map<string, string> {
  const stored = getRaw(KEYS.promptStash);
  if (!stored) return new Map();
  try {
    const entries: unknown = JSON.parse(stored);
    if (!Array.isArray(entries) || !entries.every(isDraft)) throw new Error('not a list of drafts');
    return new Map(entries);
  } catch (error) {
    console.error('Failed to load prompt stash:', error);
    return new Map();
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

/** A draft that only repeats the chat's last prompt was sent already. */
export function isLikelyStalePromptDraft(chat: Chat | null, text: string): boolean {
  const last = chat?.timeline?.findLast((item) => item.type === 'user');
  if (typeof last?.content !== 'string' || last.timestamp <= (chat?.promptsReturnedAt ?? -1)) return false;
  return text.trim() !== '' && last.content.trim() === text.trim();
}

export function joinPrompts(...texts: string[]): string {
  return texts.filter((text) => text.trim()).join('\n\n');
}

/**
 * What waited in the chat's queue when the application ended comes back, and what a crash has kept from being stored, before
 * what the user has begun since.
 */
function takeBackPrompts(hub: Hub, chat: Chat): void {
  const { id } = chat;
  const unsaved = hub.messageSender.takeBackUnsaved(chat);
  // Prompts that were queued in this run wait on.
  const queued = hub.messageQueues.has(id) ? [] : (chat.unsentPrompts ?? []);
  if (queued.length + unsaved.length === 0) return;
  const draft = hub.promptStash.get(id) ?? '';
  // They came back before, and another crash came before the chat was saved without them.
  const isBack = `${draft}\n`.startsWith(`${joinPrompts(...queued)}\n`);
  const prompts = [...(isBack ? [] : queued), ...unsaved.filter((text) => !draft.includes(text))];
  // A crash right after the last of them was sent leaves its first words behind as a draft.
  const isLeftover = prompts.at(-1)?.startsWith(draft.trim());
  hub.promptStash.set(id, joinPrompts(...prompts, isLeftover ? '' : draft));
  hub.savePromptStash();
  chat.promptsReturnedAt = Date.now();
  if (queued.length > 0) delete chat.unsentPrompts;
  hub.projectManager.markChatDirty(id);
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
      storeDrafts([...this.promptStash]);
      this.promptStashDirtyFlag = false;
    } catch (error) {
      console.error('Failed to save prompt stash:', error);
    }
  },
  loadPromptStash() {
    this.promptStash.clear();
    for (const [chatId, text] of readStoredDrafts()) this.promptStash.set(chatId, text);
    const before = this.promptStash.size;
    for (const [chatId, text] of [...this.promptStash]) {
      const chat = this.store.getChatById(chatId);
      if (chat ? !isLikelyStalePromptDraft(chat, text) : !this.projectManager.treeIsKnown) continue;
      if (chat) console.warn('[PROMPT_STASH] Dropping stale persisted draft for chat:', chatId);
      this.promptStash.delete(chatId);
    }
    if (this.promptStash.size < before) this.savePromptStash();
  },
  getRestorablePromptDraft(chatId) {
    const chat = this.store.getChatById(chatId);
    if (chat) takeBackPrompts(this, chat);
    const text = this.promptStash.get(chatId) ?? '';
    if (!isLikelyStalePromptDraft(chat, text)) return text;
    console.warn('[PROMPT_STASH] Removing stale prompt draft for chat:', chatId);
    this.promptStash.delete(chatId);
    this.markPromptStashDirty();
    return '';
  },
};
