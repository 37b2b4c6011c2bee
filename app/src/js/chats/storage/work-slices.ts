import { delay } from '../../core/delay.ts';

/** Longest stretch of work between two turns of the page. */
const SLICE_MS = 12;

/** Splits long work: `if (slices.isOver) await slices.next()`. */
export class WorkSlices {
  private startedAt = performance.now();

  /** Urgent work leaves the page no turns. */
  constructor(private readonly isUrgent = () => false) {}

  get isOver(): boolean {
    return !this.isUrgent() && performance.now() - this.startedAt > SLICE_MS;
  }

  async next(): Promise<void> {
    await delay(0);
    this.startedAt = performance.now();
  }
}
