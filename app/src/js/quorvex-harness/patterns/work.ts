/**
 * The work that patterns have done since the page was last offered a turn. It can't be told from the length of a
 * text: a short line may cost a million steps. All runs share the one thread, and so this count.
 */

/** A few milliseconds. */
const STEPS_PER_PAUSE = 200_000;

let steps = 0;

export function notePatternWork(count: number): void {
  steps += count;
}

/** True once for each stretch of work after which the caller should yield. */
export function isPatternWorkDue(): boolean {
  if (steps < STEPS_PER_PAUSE) return false;
  steps = 0;
  return true;
}
