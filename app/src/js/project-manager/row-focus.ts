/** Drawing the sidebar anew must not take the keyboard's place away. */

const ROWS = '.chat-item, .project-header';

function rowSelector(row: HTMLElement): string {
  const { chatId } = row.dataset;
  if (chatId) return `.chat-item[data-chat-id="${CSS.escape(chatId)}"]`;
  const projectId = row.closest<HTMLElement>('.project-folder')?.dataset.projectId ?? '';
  return `.project-folder[data-project-id="${CSS.escape(projectId)}"] > .project-header`;
}

/** Gives the focus back after a render: to the same element, or to the row that took the place of its row. */
export function captureFocus(root: HTMLElement): () => void {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement) || !root.contains(focused)) return () => {};
  const row = focused.closest<HTMLElement>(ROWS);
  const field = focused instanceof HTMLInputElement ? focused : null;
  const selection = field && ([field.selectionStart, field.selectionEnd] as const);
  if (!row || (row !== focused && !field)) return () => {};
  const selector = rowSelector(row);
  return () => {
    const current = document.activeElement;
    if (current === focused || (current && current !== document.body)) return;
    const target = focused.isConnected ? focused : root.querySelector<HTMLElement>(selector);
    target?.focus({ preventScroll: true });
    if (selection && target === field) field.setSelectionRange(...selection);
  };
}
