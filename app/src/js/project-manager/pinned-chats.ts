import type { Project } from '../core/records.ts';
import { getJSON, setJSON } from '../core/storage.ts';

const PINNED_STORAGE_KEY = 'quorvex_pinned_chats_v1';

export function readPins(stored: unknown): string[] {
  if (!Array.isArray(stored)) return [];
  return [...new Set(stored.filter((id) => typeof id === 'string' && id !== ''))];
}

/** The chats pinned on this device, newest pin first. */
export class PinnedChats {
  ids: readonly string[] = readPins(getJSON(PINNED_STORAGE_KEY, []));

  has(chatId: string): boolean {
    return this.ids.includes(chatId);
  }

  toggle(chatId: string): void {
    const others = this.ids.filter((id) => id !== chatId);
    this.keep(this.has(chatId) ? others : [chatId, ...others]);
  }

  /** Drops the pins of chats that are gone. A tree without any chat isn't loaded yet and proves nothing. */
  prune(projects: readonly Project[]): void {
    if (this.ids.length === 0) return;
    const existing = new Set(projects.flatMap(({ chats }) => chats.map(({ id }) => id)));
    if (existing.size === 0) return;
    const kept = this.ids.filter((id) => existing.has(id));
    if (kept.length < this.ids.length) this.keep(kept);
  }

  private keep(ids: readonly string[]): void {
    this.ids = ids;
    try {
      setJSON(PINNED_STORAGE_KEY, ids);
    } catch {
      // The pins then last for this run only.
    }
  }
}
