/**
 * The ways back from here. Plain arrays grow and shrink with every step, which takes many times as long as the steps
 * themselves.
 */
export class RetryStack {
  /** Where the latest retry leads: the instruction to go on with, or ~slot of a capture that gets its `value` back. */
  target = 0;
  /** The index to go on from; every one before it, down to `least`, is to be tried as well. */
  value = 0;
  least = 0;
  private entries = new Int32Array(96);
  private size = 0;

  clear(): void {
    this.size = 0;
  }

  push(target: number, value: number, least = value): void {
    if (this.size === this.entries.length) {
      const larger = new Int32Array(2 * this.size);
      larger.set(this.entries);
      this.entries = larger;
    }
    this.entries[this.size] = target;
    this.entries[this.size + 1] = value;
    this.entries[this.size + 2] = least;
    this.size += 3;
  }

  /** False when there is none left. */
  pop(): boolean {
    if (this.size === 0) return false;
    this.size -= 3;
    this.target = this.entries[this.size] ?? 0;
    this.value = this.entries[this.size + 1] ?? 0;
    this.least = this.entries[this.size + 2] ?? 0;
    return true;
  }
}
