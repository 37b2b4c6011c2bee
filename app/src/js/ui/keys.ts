const TEXT_FIELDS = 'textarea, input:not([type="checkbox"], [type="radio"], [type="range"])';

export const isTextField = (target: EventTarget | null) =>
  target instanceof Element && target.matches(TEXT_FIELDS);

/** Whether the keyboard is in a field that holds text: nothing that nobody has asked for may take it away. */
export function isTyping(): boolean {
  const field = document.activeElement;
  return (field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) && field.value !== '';
}

/** Keys that an input method takes to compose a text belong to it, Enter and Escape most of all. */
export function isComposing(event: KeyboardEvent): boolean {
  // Some input methods report a composition only by the key code.
  return event.isComposing || event.keyCode === 229;
}
