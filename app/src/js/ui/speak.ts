/** For a screen reader, what others see for themselves. */
import { el, findById } from './dom.ts';

/** A spoken text has been read out or queued after this time. Whoever goes through the page must not meet it twice. */
const KEPT_MS = 5000;

const BLOCKS = 'p, div, li, pre, tr, td, th, br, h1, h2, h3, h4, h5, h6';

/** Said in turn, after whatever is being read. The region is a log, which is not read again from its top. */
export function speak(text: string): void {
  const said = el('p', {}, text);
  findById('chat-announcements')?.append(said);
  setTimeout(() => said.remove(), KEPT_MS);
}

const withoutNumbers = (text: string) => text.replace(/[\d.,]+/g, '');

/** For a status line that is about to show the text. Of a count that goes on, as in a download, only the start is read. */
export function hushCount(line: HTMLElement, text: string): void {
  line.ariaLive = withoutNumbers(line.textContent) === withoutNumbers(text) ? 'off' : null;
}

/** What an element says, without its controls. */
export function readAloud(element: Element): string {
  // In a document that isn't shown no picture is loaded for its words.
  const words = document.implementation.createHTMLDocument().body;
  words.append(words.ownerDocument.importNode(element, true));
  for (const control of words.querySelectorAll('button, .hidden')) control.remove();
  for (const block of words.querySelectorAll(BLOCKS)) block.after('\n');
  return words.textContent.replace(/\s*\n\s*/g, '\n').trim();
}

/** Names whoever speaks, as a heading: screen readers go from one to the next. */
export function createSpeaker(name: string): HTMLElement {
  return el('h2', { class: 'only-spoken' }, name);
}
