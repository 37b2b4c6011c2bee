import type { Shell } from '../command.ts';
import { MAX_CAPTURED_BYTES } from '../limits.ts';
import { isPatternWorkDue } from '../patterns/work.ts';
import { ShellError } from '../results.ts';

/** A fraction of a millisecond of plain text work. */
const UNITS_PER_PAUSE = 100_000;

/** What a loop costs per round besides the text that it touches; so 1,000 rounds always ask for a pause. */
const UNITS_PER_ROUND = 100;

/** No file or output comes near it; a script that doubles its text round by round does, and has to stop there. */
const MAX_TEXT_UNITS = MAX_CAPTURED_BYTES;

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
    return this.units >= UNITS_PER_PAUSE || isPatternWorkDue();
  }

  /** Lets the page have its turn; fails once the deadline has passed. */
  async pause(): Promise<void> {
    this.units = 0;
    await this.shell.yieldToUI();
  }

  /** Fails when a text has grown beyond reason. */
  checkSize(length: number): void {
    if (length > MAX_TEXT_UNITS) throw new ShellError(`${this.command}: text too large`);
  }
}

const LINES_PER_BLOCK = 500;

/**
 * Text that is written line by line. Lines are joined in blocks: adding each to one long text leaves a chain of
 * pieces behind that costs several times the work itself.
 */
export class LineWriter {
  private text = '';
  private lines: string[] = [];
  private units = 0;

  /** Lines beyond `maxLength` are dropped; give it only where the rest would be cut off anyway. */
  constructor(private readonly maxLength = Number.POSITIVE_INFINITY) {}

  get length(): number {
    return this.units;
  }

  write(line: string): void {
    if (this.units > this.maxLength) return;
    this.lines.push(line);
    this.units += line.length + 1;
    if (this.lines.length === LINES_PER_BLOCK) this.joinBlock();
  }

  toString(): string {
    this.joinBlock();
    return this.text;
  }

  private joinBlock(): void {
    if (this.lines.length > 0) this.text += `${this.lines.join('\n')}\n`;
    this.lines = [];
  }
}
