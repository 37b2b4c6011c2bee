import type { CommandResult } from './command.ts';
import { capStringBytes } from './text.ts';

/** Cuts each stream to the budget and marks the result when something was lost. */
export function capResult(result: CommandResult, maxBytes: number): CommandResult {
  const stdout = capStringBytes(result.stdout, maxBytes);
  const stderr = capStringBytes(result.stderr, maxBytes);
  if (stdout === result.stdout && stderr === result.stderr) return result;
  return { ...result, stdout, stderr, truncated: true };
}

/** Where a stream goes that several statements write to: each of them adds its output when it is done. */
export class OutputStream {
  text = '';
  /** Standard error has come here too. */
  hasErrors = false;

  /** Beyond that length nothing more is kept. */
  constructor(private readonly maxLength: number) {}

  add(text: string): void {
    if (this.text.length <= this.maxLength) this.text += text;
  }
}

/** The streams of a running statement, as far as they go anywhere else than into its result. */
export interface OutputStreams {
  stdout?: OutputStream;
  stderr?: OutputStream;
}

/** Hands each stream on to where it goes. What is left goes on with the result. */
export function pour(result: CommandResult, { stdout, stderr }: OutputStreams): CommandResult {
  stdout?.add(result.stdout);
  stderr?.add(result.stderr);
  if (stderr && result.stderr !== '') stderr.hasErrors = true;
  return { ...result, stdout: stdout ? '' : result.stdout, stderr: stderr ? '' : result.stderr };
}

/** Joins the streams of several results. Beyond the budget it keeps nothing more, however long a loop runs. */
export class OutputCollector {
  private stdout = '';
  private stderr = '';
  private truncated = false;

  constructor(private readonly maxBytes: number) {}

  add({ stdout, stderr, truncated }: CommandResult): void {
    // A text takes at least a byte for each unit, so whatever follows a longer one would be cut off anyway.
    if (this.stdout.length <= this.maxBytes) this.stdout += stdout;
    this.addErrors(stderr);
    this.truncated ||= truncated;
  }

  /** Standard error alone, as of a pipeline's earlier stages. */
  addErrors(stderr: string): void {
    if (this.stderr.length <= this.maxBytes) this.stderr += stderr;
  }

  /** The collected streams with everything else of the last result. */
  finish(last: CommandResult): CommandResult {
    const { stdout, stderr } = this;
    return capResult({ ...last, stdout, stderr, truncated: this.truncated }, this.maxBytes);
  }
}
