/** What the actions of error cards are made of. */
import { keepChatAtEnd } from '../../ui/chat-scroll.ts';
import { el } from '../../ui/dom.ts';
import { hushCount } from '../../ui/speak.ts';

export function createCardButton(classes: string, label: string, click: () => unknown): HTMLButtonElement {
  return el('button', { class: `btn ${classes}`, type: 'button', on: { click } }, label);
}

export function createActionRow(...buttons: HTMLButtonElement[]): HTMLElement {
  return el('div', { class: 'error-actions' }, buttons);
}

export function createStatusLine(): HTMLElement {
  return el('div', { class: 'error-status', attrs: { role: 'status' } });
}

export function showStatus(
  line: HTMLElement,
  text: string,
  tone: 'plain' | 'success' | 'error' = 'plain',
): void {
  // The card grows by the line, which would lie behind the composer.
  keepChatAtEnd(() => {
    hushCount(line, text);
    line.textContent = text;
  });
  line.dataset.tone = tone;
}

export function showButton(
  button: HTMLButtonElement,
  label: string,
  state: 'ready' | 'busy' | 'spent',
): void {
  button.textContent = label;
  if (state === 'busy') button.prepend(el('span', { class: 'spin' }));
  button.disabled = state !== 'ready';
  button.ariaBusy = String(state === 'busy');
}

/** A button drops the focus when it is disabled. The way on gets it, unless the user has put it elsewhere. */
export function offerFocus(button: HTMLButtonElement): void {
  const { activeElement, body } = document;
  if (activeElement === body || activeElement?.parentElement === button.parentElement) {
    button.focus({ preventScroll: true });
  }
}
