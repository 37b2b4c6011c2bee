/**
 * A user who clicks twice where once would do means one control, and means it once. By the second click the first may
 * have put another one under the pointer, or may still be at work. So the second presses nothing, and the focus stays
 * where the first has put it. What people do click quickly (switches, folds, fields, text) takes every click.
 */
import { closestToTarget } from './dom.ts';

const TOGGLES = '[aria-pressed], [aria-checked], [aria-expanded]:not([aria-haspopup])';
const ACTS_ONCE = `:is(a, button, [role="button"], [role="tab"], [role="menuitem"], [role="option"]):not(${TOGGLES})`;
const CONTROLS = 'a, button, input, select, textarea, summary, label, [role], [tabindex], .modal-backdrop';

const controlOf = (event: MouseEvent) => closestToTarget(event, CONTROLS);

/** A control that was drawn anew meanwhile is known again by its data. */
function isSameControl(first: HTMLElement | null, second: HTMLElement | null): boolean {
  if (first === second || !first || !second || first.isConnected) return first === second;
  const [before, now] = [first, second].map(({ dataset }) => Object.entries(dataset).join());
  return before !== '' && before === now;
}

/** The first press has put the focus where this one would take it away from. */
function wouldMoveFocus({ target }: MouseEvent): boolean {
  const { activeElement, body } = document;
  return activeElement !== body && target instanceof Node && activeElement?.contains(target) === false;
}

/** Watches the whole page, before any other listener. */
export function ignoreStraySecondClicks(): void {
  let first: HTMLElement | null = null;

  function onMouse(event: MouseEvent): void {
    const control = controlOf(event);
    if (event.detail < 2) {
      if (event.type === 'mousedown') first = control;
      return;
    }
    // Whoever listens for double clicks wants them.
    const isSpent = event.type !== 'dblclick' && control?.matches(ACTS_ONCE);
    if (isSpent || !isSameControl(first, control)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else if (event.type === 'mousedown' && wouldMoveFocus(event)) event.preventDefault();
  }

  for (const type of ['mousedown', 'click', 'auxclick', 'dblclick'] as const) {
    window.addEventListener(type, onMouse, { capture: true });
  }
}
