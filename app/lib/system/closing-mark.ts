/**
 * While the application closes, its page may still save for seconds, and the framework's lock still stands. A start that
 * comes then must not take it for one that has a window to show. This file in the user-data folder tells them apart.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from '../../src/js/core/errors.ts';

/** More time than page, files and helper are given together to close. */
const CLOSING_LIMIT_MS = 20_000;
const LOCK_POLL_MS = 100;

/** Stays for whoever starts next, who may look only after this process has ended. */
export function markClosing(path: string): void {
  try {
    writeFileSync(path, '');
  } catch (error) {
    console.warn('Failed to mark the application as closing:', errorMessage(error));
  }
}

/** Called by the start that holds the lock now. */
export function clearClosingMark(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    console.warn('Failed to remove the mark of the last close:', errorMessage(error));
  }
}

/**
 * Waits for the lock of an application that is closing. "running" is one that has a window to show, "stuck" one that
 * doesn't come to its end.
 */
export async function succeedClosing(
  path: string,
  takeLock: () => boolean,
  limitMs = CLOSING_LIMIT_MS,
): Promise<'succeeded' | 'running' | 'stuck'> {
  const deadline = Date.now() + limitMs;
  while (existsSync(path)) {
    if (Date.now() >= deadline) return 'stuck';
    await delay(LOCK_POLL_MS);
    if (takeLock()) return 'succeeded';
  }
  return 'running';
}
