/** The number of steps in a box, which rolls up to a new value. */
import { counted } from '../../core/text.ts';

const COUNT_ROLL_MS = 450;

interface CountRoll {
  from: number;
  to: number;
  shown: number;
  startedAt: number;
  frame: number;
}

const rolls = new WeakMap<HTMLElement, CountRoll>();

/**
 * A roll under way gives the number now on screen, otherwise the last one written, or 0 for a
 * fresh element. A count that isn't above it is written at once, so the number never rolls
 * backwards.
 */
export function setGroupStepCount(element: HTMLElement, count: number, animate: boolean): void {
  const roll = rolls.get(element);
  const shown = roll?.shown ?? Number(element.dataset.shown ?? 0);
  // A hidden page draws no frames.
  if (!animate || document.hidden || count <= shown) {
    if (roll) cancelAnimationFrame(roll.frame);
    rolls.delete(element);
    write(element, count);
    return;
  }
  const startedAt = performance.now();
  // A frame is already pending and reads the new target from the same record. Asking for another
  // would run two loops on one element.
  if (roll) Object.assign(roll, { from: shown, to: count, startedAt });
  else rolls.set(element, { from: shown, to: count, shown, startedAt, frame: nextFrame(element) });
}

function nextFrame(element: HTMLElement): number {
  return requestAnimationFrame((now) => advance(element, now));
}

function advance(element: HTMLElement, now: number): void {
  const roll = rolls.get(element);
  if (!roll) return;
  // A frame's timestamp can lie slightly before the `performance.now()` taken at the start, hence
  // the floor of 0.
  const progress = Math.min(1, Math.max(0, now - roll.startedAt) / COUNT_ROLL_MS);
  // Fast first, then slowing: halfway in time gives 1 - 0.5³ = 0.875, so a roll from 0 to 8
  // already shows 7.
  const eased = 1 - (1 - progress) ** 3;
  roll.shown = Math.round(roll.from + (roll.to - roll.from) * eased);
  write(element, roll.shown);
  if (progress < 1 && element.isConnected) roll.frame = nextFrame(element);
  else rolls.delete(element);
}

function write(element: HTMLElement, count: number): void {
  element.dataset.shown = String(count);
  element.textContent = counted(count, 'step', 'steps');
}
