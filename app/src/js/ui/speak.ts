/** For a screen reader, what others see for themselves. */
import { el, findById } from './dom.ts';

/** A spoken text has been read out or queued after this time. Whoever goes through the page must not meet it twice. */
const KEPT_MS = 5000;

/** Said in turn, after whatever is being read. Nothing while the chat isn't shown. */
export function speak(text: string): void {
  const said = el('p', {}, text);
  findById('chat-announcements')?.append(said);
  setTimeout(() => said.remove(), KEPT_MS);
}

/** Names whoever speaks, as a heading: screen readers go from one to the next. */
export function createSpeaker(name: string): HTMLElement {
  return el('h2', { class: 'only-spoken' }, name);
}
