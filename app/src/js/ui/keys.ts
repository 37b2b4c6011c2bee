/** Keys that an input method takes to compose a text belong to it, Enter and Escape most of all. */
export function isComposing(event: KeyboardEvent): boolean {
  // Some input methods report a composition only by the key code.
  return event.isComposing || event.keyCode === 229;
}
