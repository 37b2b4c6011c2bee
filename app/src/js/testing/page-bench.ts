/** What the timings that run inside a page share. */

/** A longer stretch of work is felt in typing and scrolling. */
export const MAX_HOLD_MS = 50;

export interface PageBenchRow {
  name: string;
  ours: number;
  /** What the value stands beside. */
  other: string;
  theirs: number;
  limit: number;
  unit?: 'ms' | 'MB';
}
