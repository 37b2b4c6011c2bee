import { typing } from './typing.ts';

/**
 * Whether the keyboard is in a field that holds text, or in one whose text has just been sent: nothing that nobody has
 * asked for may take it away.
 */
export function isTyping(): boolean {
  if (typing.isWriting) return true;
  const field = document.activeElement;
  return (field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) && field.value !== '';
}

/** Keys that an input method takes to compose a text belong to it, Enter and Escape most of all. */
export function isComposing(event: KeyboardEvent): boolean {
  // Some input methods report a composition only by the key code.
  return event.isComposing || event.keyCode === 229;
}
