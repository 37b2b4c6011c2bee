/**
 * A press counts for what was under the pointer when it began. Answers, notices and results push things away and draw
 * them anew between press and release, and the browser then clicks nothing at all.
 */
import { isSameControl } from './clicks.ts';
import { closestToTarget } from './dom.ts';

const ROLES = ['button', 'tab', 'menuitem', 'option'].map((role) => `[role="${role}"]`);
const PRESSABLE = ['a', 'button', 'summary', 'label', '[type="checkbox"]', '[type="radio"]', ...ROLES].join();
/** A hand that moves the mouse further drags or selects, or has thought better of it. */
const STILL_PX = 4;

const controlOf = (event: MouseEvent) => closestToTarget(event, PRESSABLE);

/** The browser drops the focus for a disabled button, and sends no `mousedown` that could keep it. */
function keepFocusOffDisabled(event: PointerEvent): void {
  const { activeElement } = document;
  if (!(activeElement instanceof HTMLElement) || !closestToTarget(event, 'button:disabled')) return;
  const press = new AbortController();
  // At once: the next letter may come before any timer.
  const takeBack = () => activeElement.focus({ preventScroll: true });
  activeElement.addEventListener('blur', takeBack, { once: true, signal: press.signal });
  setTimeout(() => press.abort());
}

/** Follows the presses on the whole page that no listener before has stopped. */
export function clickWhatWasPressed(): void {
  let press: { control: HTMLElement; x: number; y: number } | null = null;
  let isClicked = false;

  function onPress(event: MouseEvent): void {
    const control = event.button === 0 ? controlOf(event) : null;
    press = control && { control, x: event.clientX, y: event.clientY };
    isClicked = false;
  }

  function onRelease(event: MouseEvent): void {
    const begun = press;
    press = null;
    if (!begun || Math.hypot(event.clientX - begun.x, event.clientY - begun.y) > STILL_PX) return;
    const { control } = begun;
    if (event.target instanceof Node && control.contains(event.target)) return;
    const present = control.isConnected ? control : controlOf(event);
    if (!present?.checkVisibility() || !isSameControl(control, present)) return;
    isClicked = true;
    present.click();
  }

  /** The browser's own click would go to whatever holds both places. */
  function onClick(event: MouseEvent): void {
    if (!isClicked || event.detail === 0) return;
    isClicked = false;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  window.addEventListener('pointerdown', keepFocusOffDisabled, { capture: true });
  window.addEventListener('mousedown', onPress, { capture: true });
  window.addEventListener('mouseup', onRelease, { capture: true });
  window.addEventListener('click', onClick, { capture: true });
}
