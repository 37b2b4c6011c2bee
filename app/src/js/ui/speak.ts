/** For a screen reader, what others see for themselves. */
import { splitText } from '../core/cut-text.ts';
import { afterPaint } from './after-paint.ts';
import { el, findById } from './dom.ts';

/** A spoken text has been read out or queued after this time. Whoever goes through the page must not meet it twice. */
const KEPT_MS = 5000;

/** Nobody sees a spoken text, and yet it is laid out: a long answer at once would hold up the picture. */
const PART_LENGTH = 3000;

const BLOCKS = 'p, div, li, pre, tr, td, th, br, h1, h2, h3, h4, h5, h6';

const waiting: string[] = [];

/** Said in turn, after whatever is being read. The region is a log, which is not read again from its top. */
export function speak(text: string): void {
  const isSpeaking = waiting.length > 0;
  waiting.push(...splitText(text, PART_LENGTH));
  if (!isSpeaking) sayNext();
}

function sayNext(): void {
  const said = el('p', {}, waiting.shift());
  findById('chat-announcements')?.append(said);
  setTimeout(() => said.remove(), KEPT_MS);
  if (waiting.length > 0) afterPaint(sayNext);
}

const withoutNumbers = (text: string) => text.replace(/[\d.,]+/g, '');

/** For a status line that is about to show the text. Of a count that goes on, as in a download, only the start is read. */
export function hushCount(line: HTMLElement, text: string): void {
  line.ariaLive = withoutNumbers(line.textContent) === withoutNumbers(text) ? 'off' : null;
}

/** What an element says, without its controls. */
export function readAloud(element: Element): string {
  return wordsOf(element)
    .replace(/\s*\n\s*/g, '\n')
    .trim();
}

function wordsOf(node: Node): string {
  if (!(node instanceof Element)) return node.nodeType === Node.TEXT_NODE ? (node.nodeValue ?? '') : '';
  if (node.matches('button, .hidden')) return '';
  const words = Array.from(node.childNodes, wordsOf).join('');
  return node.matches(BLOCKS) ? `${words}\n` : words;
}

/** Names whoever speaks, as a heading: screen readers go from one to the next. */
export function createSpeaker(name: string): HTMLElement {
  return el('h2', { class: 'only-spoken' }, name);
}
