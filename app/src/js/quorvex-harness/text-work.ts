import type { Shell } from './command.ts';
import { ShellError } from './results.ts';

/** A fraction of a millisecond of plain text work. */
const UNITS_PER_PAUSE = 100_000;

/** What a loop costs per round besides the text that it touches; so 1,000 rounds always ask for a pause. */
const UNITS_PER_ROUND = 100;

/** Four times the largest output budget. A script that doubles its text round by round has to stop before memory does. */
const MAX_TEXT_UNITS = 64 * 1024 * 1024;

/** Keeps a loop over text harmless: it pauses by the work done, not by lines, since one line may hold megabytes. */
export class TextWork {
  private units = 0;

  constructor(
    private readonly shell: Pick<Shell, 'yieldToUI'>,
    private readonly command: string,
  ) {}

  /** Notes one round over so much text. True when `pause` is to be awaited; awaiting every round would be slow. */
  due(textLength: number): boolean {
    this.units += textLength + UNITS_PER_ROUND;
    return this.units >= UNITS_PER_PAUSE;
  }

  /** Lets the page have its turn; fails once the deadline has passed. */
  async pause(): Promise<void> {
    this.units = 0;
    await this.shell.yieldToUI();
  }

  /** Gives back a text that is growing, and fails when it has grown beyond reason. */
  bounded(text: string): string {
    if (text.length > MAX_TEXT_UNITS) throw new ShellError(`${this.command}: text too large`);
    return text;
  }
}
