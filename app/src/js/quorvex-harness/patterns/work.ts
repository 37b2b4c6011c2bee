import { ShellError } from '../results.ts';

/**
 * The work that patterns have done since the page was last offered a turn. It can't be told from the length of a
 * text: a short line may cost a million steps. All runs share the one thread, and so this count.
 */

/** This many steps take a few milliseconds. */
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

/** Steps between two looks at the clock: one millisecond, or five before the engine has optimised them. */
export const STEPS_PER_CHECK = 50_000;

/** Together with the steps before the first look and after the last one this stays below 100 ms. */
const MAX_SEARCH_MS = 60;

/** Compiling that much takes a good part of the 100 ms, and nobody writes such a pattern by hand. */
const MAX_PATTERN_LENGTH = 50_000;

export function checkPatternLength(pattern: string): void {
  if (pattern.length > MAX_PATTERN_LENGTH) throw new ShellError('pattern too large', 2);
}

/**
 * Ends a search that keeps the page for too long. Steps alone don't tell: some cost ten times as much as others.
 * Takes 0 at the first look and gives back what the next one has to be given.
 */
export function checkSearchTime(endsAt: number, pattern: string): number {
  const now = performance.now();
  if (endsAt > 0 && now > endsAt) throw new ShellError(`${pattern} too costly for this line`, 2);
  return endsAt || now + MAX_SEARCH_MS;
}
