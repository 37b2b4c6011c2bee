import { errorCode, errorMessage, errorMessageOr } from '../core/errors.ts';
import type { CommandResult } from './command.ts';
import { MAX_CAPTURED_BYTES } from './limits.ts';
import { NO_ANSWER } from './request.ts';

export function result(stdout = '', stderr = '', exitCode = 0, error = '', timedOut = false): CommandResult {
  return { stdout, stderr, exitCode, error, timedOut, truncated: false };
}

/** A failure that ends the whole run: thrown by commands, turned into the response at the edge. */
export class ShellError extends Error {
  readonly exitCode: number;
  readonly timedOut: boolean;

  constructor(message: string, exitCode = 1, timedOut = false) {
    super(message);
    this.name = 'ShellError';
    this.exitCode = exitCode;
    this.timedOut = timedOut;
  }
}

/** A form that we can't carry out. It fails its statement alone; the script may read on, but changes no more files. */
export class UnsupportedError extends ShellError {}

export function refuse(form: string): never {
  throw new UnsupportedError(`${form}: not supported`, 2);
}

/** What a script gets arrives whole or not at all. */
export function refuseExcess(): never {
  refuse(`more than ${MAX_CAPTURED_BYTES / 2 ** 20} MiB in a pipe or file`);
}

/**
 * Catches the failure of a path that the helper won't serve, while it may well serve the next: `nothing` stands in for
 * the answer. Without any answer nobody knows what is there, and that failure stays one.
 */
export function passOver<Nothing>(nothing: Nothing, tell = (_message: string): void => {}) {
  return (error: unknown): Nothing => {
    if (error instanceof ShellError || errorCode(error) === NO_ANSWER) throw error;
    tell(errorMessage(error));
    return nothing;
  };
}

/** The helper's refusal of a path, which its message often doesn't name. */
export class PathError extends Error {
  constructor(
    message: string,
    readonly path: string,
  ) {
    super(message);
  }
}

const MAX_NAMED_CHANGES = 20;

/**
 * What the helper is told of a run that a failure ended: its message and exit code, and none of the output. `changed`
 * names the files that a script has changed until then, or the agent would make its changes again.
 */
export function failedRun(error: unknown, changed?: readonly string[]): CommandResult {
  const reason = errorMessageOr(error, 'Harness execution failed');
  const isUnnamed = error instanceof PathError && !reason.includes(error.path);
  const message = (isUnnamed ? `${error.path}: ${reason}` : reason) + (changed ? standing(changed) : '');
  const { exitCode, timedOut } = error instanceof ShellError ? error : { exitCode: 1, timedOut: false };
  return result('', `${message}\n`, exitCode, message, timedOut);
}

function standing(changed: readonly string[]): string {
  if (changed.length === 0) return '; the run ended there, before any change';
  const others = changed.length - MAX_NAMED_CHANGES;
  const names = changed.slice(0, MAX_NAMED_CHANGES).join(', ') + (others > 0 ? ` and ${others} more` : '');
  return `; the run ended there, and these changes stand: ${names}`;
}
