/** What the user has opened or closed in a chat stays so through every redraw, until the page is loaded again. */
const choices = new Map<string, boolean>();

/** The key tells the part apart for good: it holds the id of its item. */
export function keepOpenState(key: string, isOpen: boolean): void {
  choices.set(key, isOpen);
}

export function isKeptOpen(key: string, initially = false): boolean {
  return choices.get(key) ?? initially;
}
