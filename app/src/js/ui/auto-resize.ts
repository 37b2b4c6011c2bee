const MIN_HEIGHT_PX = 24;
const MAX_HEIGHT_PX = 200;

/** Makes a text input as high as its content, within limits; beyond them it scrolls. */
export function autoResizeTextarea(textarea: HTMLTextAreaElement): void {
  textarea.style.height = 'auto';
  const contentHeight = textarea.scrollHeight;
  textarea.style.height = `${Math.min(Math.max(contentHeight, MIN_HEIGHT_PX), MAX_HEIGHT_PX)}px`;
  textarea.style.overflowY = contentHeight > MAX_HEIGHT_PX ? 'auto' : 'hidden';
}
