/** Long enough that the next word isn't under way any more. */
const PAUSE_MS = 3000;

/** What opens by itself takes the keyboard in the middle of a word, and the next blank presses its button: so it waits. */
export class TypingPause {
  private lastKeyAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly pauseMs = PAUSE_MS) {}

  /** The user has written, and has done nothing else since. What opens now was not asked for. */
  get isWriting(): boolean {
    return this.lastKeyAt > Number.NEGATIVE_INFINITY;
  }

  noteKey(): void {
    this.lastKeyAt = performance.now();
  }

  /** What has been pasted may be answered at once, while the user writes on. */
  notePaste(): void {
    this.lastKeyAt = performance.now() - this.pauseMs;
  }

  /** The user does something else, which may well open a dialog. */
  endWriting(): void {
    this.lastKeyAt = Number.NEGATIVE_INFINITY;
  }

  /** Runs at once unless somebody is typing. The function that comes back calls it off. */
  whenOver(run: () => void): () => void {
    const waitMs = this.lastKeyAt + this.pauseMs - performance.now();
    if (waitMs <= 0) {
      run();
      return () => {};
    }
    let callOff = () => clearTimeout(timer);
    const timer = setTimeout(() => {
      callOff = this.whenOver(run);
    }, waitMs);
    return () => callOff();
  }
}
