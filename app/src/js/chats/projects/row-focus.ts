/** Drawing the sidebar anew must not take the keyboard's place away. */

const ROWS = '.chat-item, .project-header, .chat-paging';

function rowSelector(row: HTMLElement): string {
  const { chatId } = row.dataset;
  if (chatId) return `.chat-item[data-chat-id="${CSS.escape(chatId)}"]`;
  const projectId = row.closest<HTMLElement>('.project-folder')?.dataset.projectId ?? '';
  const folder = `.project-folder[data-project-id="${CSS.escape(projectId)}"]`;
  return row.matches('.chat-paging') ? `${folder} .chat-paging` : `${folder} > .project-header`;
}

/** The button of the row that does the same, else the row; "Show more" and "Show less" stand in for each other. */
function sameControl(row: HTMLElement, { classList }: HTMLElement): HTMLElement | undefined {
  const buttons = [...row.querySelectorAll('button')];
  const same = buttons.find((button) => [...button.classList].every((name) => classList.contains(name)));
  return same ?? (row.matches('.chat-paging') ? buttons[0] : row);
}

/** Gives the focus back after a render: to the same element, or to the one that took its place. */
export function captureFocus(root: HTMLElement): () => void {
  const focused = document.activeElement;
  const row = focused?.closest<HTMLElement>(ROWS);
  if (!(focused instanceof HTMLElement) || !row || !root.contains(row)) return () => {};
  const field = focused instanceof HTMLInputElement ? focused : null;
  const selection = field && ([field.selectionStart, field.selectionEnd] as const);
  const selector = rowSelector(row);
  return () => {
    const current = document.activeElement;
    if (current === focused || (current && current !== document.body)) return;
    const newRow = root.querySelector<HTMLElement>(selector);
    const target = focused.isConnected ? focused : newRow && sameControl(newRow, focused);
    target?.focus({ preventScroll: true });
    if (selection && target === field) field.setSelectionRange(...selection);
  };
}
