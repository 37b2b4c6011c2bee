import type { TurnEnd } from '../../core/contracts/conversation.ts';

/** How long after a stop that the page finished itself an unstamped "stopped" still counts as its answer. */
export const LATE_STOP_SWALLOW_MS = 10 * 60_000;

/** A stop that the helper didn't confirm in time, so that the page ended the turn. */
export interface LocalFinish {
  at: number;
  /** Stamp of the request that was stopped; null when none had gone out. */
  clientSentAtMs: number | null;
}

/** The stamp that a frame echoes; null for a helper that sends none. */
export function readStamp(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null;
}

/**
 * Whether a frame that ends a turn answers the stop that is over already. Taken at its word it would end the turn that
 * has started since. The echoed stamp tells for certain; without one only a "stopped" may be late, and it is none when
 * the user has stopped a newer turn meanwhile.
 */
export function isLateConfirmation(
  finish: LocalFinish,
  end: TurnEnd,
  stoppingAgain: boolean,
  now: number,
): boolean {
  const stamp = readStamp(end.client_sent_at_ms);
  if (stamp !== null) return stamp === finish.clientSentAtMs;
  return end.type === 'stopped' && !stoppingAgain && now - finish.at < LATE_STOP_SWALLOW_MS;
}
