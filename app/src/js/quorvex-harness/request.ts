import type { HarnessRequestFrame, Received } from '../protocol/frames.ts';
import { MAX_OUTPUT_BYTES } from './limits.ts';

export interface HarnessRequest {
  command: string;
  workdir: string;
  timeoutMs: number;
  maxOutputBytes: number;
}

/** The wait for every answer of the helper, and the time of a run that names no other. */
export const DEFAULT_TIMEOUT_MS = 30_000;
/** The `code` of a file operation that failed because the helper wasn't reached or said nothing. */
export const NO_ANSWER = 'NO_ANSWER';
const MIN_TIMEOUT_MS = 1_000;
const MAX_TIMEOUT_MS = 120_000;
const DEFAULT_OUTPUT_BYTES = 1024 * 1024;

export function readRequest(frame: Received<HarnessRequestFrame>): HarnessRequest {
  return {
    command: String(frame.command ?? ''),
    workdir: String(frame.workdir ?? '').trim() || '/tmp',
    timeoutMs: readLimit(frame.timeout_ms, DEFAULT_TIMEOUT_MS, MIN_TIMEOUT_MS, MAX_TIMEOUT_MS),
    maxOutputBytes: readLimit(frame.max_output_bytes, DEFAULT_OUTPUT_BYTES, 1, MAX_OUTPUT_BYTES),
  };
}

/** A number within its bounds; what isn't above zero, or no number at all, gives the default. */
function readLimit(value: unknown, fallback: number, lowest: number, highest: number): number {
  const number = Number(value);
  if (!Number.isFinite(number) || number <= 0) return fallback;
  return Math.min(Math.max(Math.floor(number), lowest), highest);
}
