/** Words over which a light passes while what they name is running (`css/ui.css`). */
import { el } from './dom.ts';

export function runningLabel(text: string): (Node | string)[] {
  return [text, el('span', { class: 'running-light', dataset: { text } })];
}

export function setRunningLabel(element: Element | null, text: string): void {
  if (element && element.textContent !== text) element.replaceChildren(...runningLabel(text));
}
