/** Which chats have a tab, from left to right. */

export const MAX_TABS = 24;

/** What an earlier run left in the storage: anything but a list of ids counts as nothing. */
export function readTabs(stored: unknown): string[] {
  if (!Array.isArray(stored)) return [];
  const ids = stored.filter((id) => typeof id === 'string');
  return [...new Set(ids)].slice(0, MAX_TABS);
}

export interface OpenChats {
  exists: (chatId: string) => boolean;
  activeId: string | null;
  /** The chat whose tab was closed, while the switch to another one is still under way. */
  closingId: string | null;
}

/** Gives the tabs without those of chats that are gone, and with one for the active chat. */
export function refreshTabs(tabs: readonly string[], { exists, activeId, closingId }: OpenChats): string[] {
  const refreshed = tabs.filter(exists);
  const wantsTab = activeId !== null && activeId !== closingId && exists(activeId);
  if (wantsTab && !refreshed.includes(activeId)) refreshed.push(activeId);
  while (refreshed.length > MAX_TABS) {
    refreshed.splice(
      refreshed.findIndex((id) => id !== activeId),
      1,
    );
  }
  return refreshed;
}

/** [A, B, C, D] with A dropped after C gives [B, C, A, D]; the same list when either has no tab. */
export function moveTab(
  tabs: readonly string[],
  draggedId: string,
  targetId: string,
  after: boolean,
): readonly string[] {
  if (draggedId === targetId || !tabs.includes(draggedId) || !tabs.includes(targetId)) return tabs;
  const others = tabs.filter((id) => id !== draggedId);
  return others.toSpliced(others.indexOf(targetId) + (after ? 1 : 0), 0, draggedId);
}
