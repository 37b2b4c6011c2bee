/** Writes one value at a time. What comes meanwhile waits, and only the newest of it is written. */
export class LatestValueWriter<Value> {
  private waiting: { value: Value } | null = null;
  isWriting = false;

  /** `write` must not reject; it may ask whether a newer value waits. */
  constructor(private readonly write: (value: Value, hasNewer: () => boolean) => Promise<void>) {}

  async push(value: Value): Promise<void> {
    this.waiting = { value };
    if (this.isWriting) return;
    this.isWriting = true;
    try {
      while (this.waiting) {
        const next: Value = this.waiting.value;
        this.waiting = null;
        await this.write(next, () => this.waiting !== null);
      }
    } finally {
      this.isWriting = false;
    }
  }
}
