/** Which chats the sidebar lists, and in which order. */
import type { Chat, Project } from '../../core/records.ts';

const THREAD_PREVIEW_LIMIT = 5;
const THREAD_PREVIEW_PAGE_SIZE = 5;

/** Gives the chats newest first, without repeated ids. */
export function getSortedChats(chats: readonly Chat[]): Chat[] {
  const byId = new Map<string, Chat>();
  for (const chat of chats) {
    if (byId.has(chat.id)) console.warn('[UI] Duplicate chat ID found and filtered:', chat.id);
    else byId.set(chat.id, chat);
  }
  const changedAt = (chat: Chat) => chat.updatedAt || chat.createdAt || 0;
  return [...byId.values()].sort((a, b) => changedAt(b) - changedAt(a));
}

export interface ListedChats {
  chats: Chat[];
  /** Pages beyond the first that are on show. */
  extraPages: number;
  hasMore: boolean;
}

/** The newest chats of an open folder, page by page. The open chat and the one being renamed show wherever they stand. */
export function pageChats(
  sorted: readonly Chat[],
  wantedPages: number,
  alwaysListedIds: readonly (string | null)[],
): ListedChats {
  const beyondFirst = Math.max(0, sorted.length - THREAD_PREVIEW_LIMIT);
  const maxExtraPages = Math.ceil(beyondFirst / THREAD_PREVIEW_PAGE_SIZE);
  const extraPages = Math.min(Math.max(0, wantedPages), maxExtraPages);
  const limit = THREAD_PREVIEW_LIMIT + THREAD_PREVIEW_PAGE_SIZE * extraPages;
  const beyond = sorted.slice(limit).filter(({ id }) => alwaysListedIds.includes(id));
  const chats = [...sorted.slice(0, limit), ...beyond];
  return { chats, extraPages, hasMore: chats.length < sorted.length };
}

/**
 * The projects in stored order after the sidebar, which shows them in reverse, has dropped one before or after another;
 * null when there is nothing to move.
 */
export function moveProject(
  projects: readonly Project[],
  draggedId: string,
  targetId: string,
  after: boolean,
): Project[] | null {
  const dragged = projects.find(({ id }) => id === draggedId);
  const others = projects.filter(({ id }) => id !== draggedId).reverse();
  const target = others.findIndex(({ id }) => id === targetId);
  if (!dragged || target < 0) return null;
  return others.toSpliced(target + (after ? 1 : 0), 0, dragged).reverse();
}
