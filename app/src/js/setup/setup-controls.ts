/** What the setup screens have in common: status lines and buttons that work. */
import type { ElementId } from '../core/element-ids.ts';
import { byId, el, setDisabled } from '../ui/dom.ts';
import { hushCount } from '../ui/speak.ts';

export type Tone = 'plain' | 'working' | 'ok' | 'warning' | 'error';

/** A status line as its writers see it. */
export type Say = (text: string, tone?: Tone) => void;

/**
 * For what a press has brought about: a zoomed window is too small for the whole screen. Who has pressed nothing yet reads
 * the screen from its title on.
 */
export function bringIntoView(element: HTMLElement): void {
  if (!element.closest('.setup-copy')?.matches(':focus')) element.scrollIntoView({ block: 'nearest' });
}

/** Hidden while it is empty. */
export function writeLine(id: ElementId, text: string, tone: Tone = 'plain'): void {
  const line = byId(id);
  hushCount(line, text);
  line.replaceChildren(...(tone === 'working' ? [el('span', { class: 'spin' })] : []), text);
  for (const name of ['working', 'ok', 'warning', 'error'])
    line.classList.toggle(`is-${name}`, name === tone);
  line.classList.toggle('hidden', !text);
  const isCountGoingOn = line.ariaLive === 'off';
  if (text && !isCountGoingOn) bringIntoView(line);
}

/** The button shows its spinner in place of its label. */
export function setLoading(id: ElementId, isLoading: boolean): void {
  const button = byId(id, HTMLButtonElement);
  setDisabled(button, isLoading);
  button.classList.toggle('loading', isLoading);
  button.classList.toggle('is-loading', isLoading);
  button.ariaBusy = isLoading ? 'true' : null;
}

export function onClick(id: ElementId, act: () => unknown): void {
  byId(id).addEventListener('click', (event) => {
    event.preventDefault();
    act();
  });
}
