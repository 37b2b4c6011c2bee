/**
 * A user who clicks twice where once would do means one control both times. By the second click the first may have put
 * another one under the pointer, or given this one another meaning; such a click presses nothing and leaves the focus
 * where the first has put it.
 */
import { closestToTarget } from './dom.ts';

const CONTROLS = 'a, button, input, select, textarea, summary, label, [role], [tabindex], .modal-backdrop';
/** What such a control does next follows from its state, which people do flip quickly. */
const TOGGLES = '[aria-pressed], [aria-checked], [aria-expanded]:not([aria-haspopup])';

interface Press {
  control: HTMLElement | null;
  /** What the control said that it does. */
  meaning: string;
  /** By these a control that was drawn anew is known again. */
  keys: string;
}

function readPress(event: MouseEvent): Press {
  const control = closestToTarget(event, CONTROLS);
  if (!control) return { control, meaning: '', keys: '' };
  const { ariaLabel, title, ariaExpanded, dataset } = control;
  const text = control instanceof HTMLButtonElement ? control.textContent : '';
  const meaning = control.matches(TOGGLES) ? '' : [ariaLabel || title || text, ariaExpanded].join();
  return { control, meaning, keys: Object.entries(dataset).join() };
}

function meansTheSame(first: Press, second: Press): boolean {
  if (first.meaning !== second.meaning) return false;
  const isDrawnAnew = first.control?.isConnected === false && second.control !== null;
  return first.control === second.control || (isDrawnAnew && first.keys !== '' && first.keys === second.keys);
}

/** The first press has put the focus where this one would take it away from. */
function wouldMoveFocus({ target }: MouseEvent): boolean {
  const { activeElement, body } = document;
  return activeElement !== body && target instanceof Node && activeElement?.contains(target) === false;
}

/** Watches the whole page, before any other listener. */
export function ignoreStraySecondClicks(): void {
  let first: Press | null = null;

  function onMouse(event: MouseEvent): void {
    if (event.detail < 2) {
      if (event.type === 'mousedown') first = readPress(event);
      return;
    }
    if (first && !meansTheSame(first, readPress(event))) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else if (event.type === 'mousedown' && wouldMoveFocus(event)) event.preventDefault();
  }

  for (const type of ['mousedown', 'click', 'auxclick', 'dblclick'] as const) {
    window.addEventListener(type, onMouse, { capture: true });
  }
}
