import type { Project } from '../../core/records.ts';
import { getJSON, setJSON } from '../../core/storage.ts';

const PINNED_STORAGE_KEY = 'quorvex_pinned_chats_v1';

function loadPinned(stored: unknown): string[] {
  if (!Array.isArray(stored)) return [];
  return [...new Set(stored.filter((id) => typeof id === 'string' && id !== ''))];
}

/** The chats pinned on this device, newest pin first. */
export class PinnedChats {
  pinnedIds: readonly string[] = loadPinned(getJSON(PINNED_STORAGE_KEY, []));

  isPinned(chatId: string): boolean {
    return this.pinnedIds.includes(chatId);
  }

  togglePinned(chatId: string): void {
    const others = this.pinnedIds.filter((id) => id !== chatId);
    this.savePinned(this.isPinned(chatId) ? others : [chatId, ...others]);
  }

  /** Drops the pins of chats that are gone. A tree without any chat isn't loaded yet and proves nothing. */
  prunePinned(projects: readonly Project[]): void {
    if (this.pinnedIds.length === 0) return;
    const existing = new Set(projects.flatMap(({ chats }) => chats.map(({ id }) => id)));
    if (existing.size === 0) return;
    const kept = this.pinnedIds.filter((id) => existing.has(id));
    if (kept.length < this.pinnedIds.length) this.savePinned(kept);
  }

  private savePinned(ids: readonly string[]): void {
    this.pinnedIds = ids;
    try {
      setJSON(PINNED_STORAGE_KEY, ids);
    } catch {
      // Without room in the storage the pins last for this run only.
    }
  }
}
