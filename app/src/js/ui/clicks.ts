/**
 * A user who clicks twice where once would do means one control, and means it once. By the second click the first may
 * have put another one under the pointer. What people do click quickly takes every click: a switch, a fold, fields, text.
 */
import { closestToTarget } from './dom.ts';

/** Sooner nobody sees what a click has done and means another one by it. */
const REACTION_MS = 250;

const TOGGLES = '[aria-pressed], [aria-checked], [aria-expanded]:not([aria-haspopup])';
const BUTTONS = 'a, button, [role="button"], [role="tab"], [role="menuitem"], [role="option"]';

/** The first click has put the focus where this press would take it away from. */
function wouldMoveFocus({ target }: MouseEvent): boolean {
  const { activeElement, body } = document;
  return activeElement !== body && target instanceof Node && activeElement?.contains(target) === false;
}

/** Watches the whole page, before any other listener. */
export function ignoreHastyClicks(): void {
  let clickedAt = Number.NEGATIVE_INFINITY;
  let clicked: HTMLElement | null = null;
  const isHasty = ({ detail, timeStamp }: MouseEvent) => detail > 1 && timeStamp < clickedAt + REACTION_MS;

  function onPress(event: MouseEvent): void {
    if (isHasty(event) && wouldMoveFocus(event)) event.preventDefault();
  }

  function onClick(event: MouseEvent): void {
    const button = closestToTarget(event, BUTTONS);
    const isSameToggle = button === clicked && button?.matches(TOGGLES);
    if (button && isHasty(event) && !isSameToggle) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    clicked = button;
    clickedAt = event.timeStamp;
  }

  window.addEventListener('mousedown', onPress, { capture: true });
  window.addEventListener('click', onClick, { capture: true });
}
