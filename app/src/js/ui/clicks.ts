/**
 * A user who clicks twice where once would do means one control, and means it once. By the second click the first may
 * have put another one under the pointer, or may still be at work. So the second presses nothing, and the focus stays
 * where the first has put it. What people do click quickly (switches, folds, fields, text) takes every click, and so
 * does everything once there was time to see what the last click has done.
 */
import { afterPaint } from './after-paint.ts';
import { closestToTarget } from './dom.ts';

/** Sooner nobody sees what a click has done and means another one by it. The system's own limit is twice as long. */
export const REACTION_MS = 250;

const TOGGLES = '[aria-pressed], [aria-checked], [aria-expanded]:not([aria-haspopup])';
const ACTS_ONCE = `:is(a, button, [role="button"], [role="tab"], [role="menuitem"], [role="option"]):not(${TOGGLES})`;
const FIELDS = 'input, select, textarea, label';
const CONTROLS = 'a, button, input, select, textarea, summary, label, [role], [tabindex], .modal-backdrop';

const controlOf = (event: MouseEvent) => closestToTarget(event, CONTROLS);

/** A control that was drawn anew meanwhile is known again by its data. */
export function isSameControl(first: HTMLElement | null, second: HTMLElement | null): boolean {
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
  /** The control that the user has meant last. */
  let meant: HTMLElement | null = null;
  let pressedAt = 0;
  /** When the last click's outcome could be seen, which takes a busy page a while. */
  let answeredAt = 0;
  /** Of the present press. */
  let isHasty = false;
  let isElsewhere = false;

  function onPress(event: MouseEvent): void {
    const { detail, timeStamp } = event;
    const control = controlOf(event);
    isHasty = detail > 1 && (timeStamp < pressedAt + REACTION_MS || timeStamp < answeredAt);
    isElsewhere = detail > 1 && !isSameControl(meant, control);
    pressedAt = timeStamp;
    if (!isHasty) meant = control;
  }

  function onClick({ type, detail }: MouseEvent): void {
    if (type !== 'click' || (isHasty && detail > 1)) return;
    answeredAt = Number.POSITIVE_INFINITY;
    afterPaint(() => {
      answeredAt = performance.now();
    });
  }

  function onMouse(event: MouseEvent): void {
    if (event.type === 'mousedown') onPress(event);
    else onClick(event);
    // The keyboard's clicks have no count.
    if (event.detail < 2) return;
    // Whoever listens for double clicks wants them, also slow ones.
    const isDouble = event.type === 'dblclick';
    const isSpent = isHasty && !isDouble && controlOf(event)?.matches(ACTS_ONCE);
    // A dialog that a slow double click has opened would close again.
    const isBesideDialog = closestToTarget(event, '.modal-backdrop') !== null;
    if (isSpent || (isElsewhere && (isHasty || isDouble || isBesideDialog))) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else if (event.type === 'mousedown' && wouldMoveFocus(event)) {
      // A slow one may mean what has come under the pointer, but only a field needs the focus for that.
      if (isHasty || (isElsewhere && !closestToTarget(event, FIELDS))) event.preventDefault();
    }
  }

  for (const type of ['mousedown', 'click', 'auxclick', 'dblclick'] as const) {
    window.addEventListener(type, onMouse, { capture: true });
  }
}
