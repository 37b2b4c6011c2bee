/** Asks a command-line program something and waits for its answer, without a shell wherever that is possible. */
import { type ExecFileException, exec, execFile } from 'node:child_process';
import { errorMessage } from '../system/errors.ts';

export interface CommandOutcome {
  /** It ran to its end, in time and with status 0. */
  ok: boolean;
  stdout: string;
  stderr: string;
  /** Why it is not ok, empty otherwise. */
  failure: string;
}

export interface CommandOptions {
  timeoutMs?: number;
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** Standard input, empty unless given. */
  input?: string;
}

/** Never fails: what goes wrong stands in the outcome. */
export function runCommand(
  file: string,
  args: readonly string[],
  { timeoutMs = 0, cwd, env, input }: CommandOptions = {},
): Promise<CommandOutcome> {
  // A program that shrugs off a request to end would keep whoever waits for the answer waiting.
  const options = { cwd, env, timeout: timeoutMs, killSignal: 'SIGKILL', windowsHide: true } as const;
  return new Promise((resolve) => {
    const done = (error: ExecFileException | null, stdout: string, stderr: string) =>
      resolve({ ok: !error, stdout, stderr, failure: error ? describe(error, timeoutMs) : '' });
    try {
      const child = needsInterpreter(file)
        ? exec([file, ...args].map((part) => `"${part}"`).join(' '), options, done)
        : execFile(file, args, options, done);
      // It may end without reading its input.
      child.stdin?.on('error', () => {}).end(input);
    } catch (error) {
      // Some failures to start are thrown, others told.
      resolve({ ok: false, stdout: '', stderr: '', failure: errorMessage(error) });
    }
  });
}

/** On Windows installers also leave scripts, such as npm's `claude.cmd`, which only the command interpreter runs. */
function needsInterpreter(file: string): boolean {
  return process.platform === 'win32' && !file.toLowerCase().endsWith('.exe');
}

function describe(error: ExecFileException, timeoutMs: number): string {
  const outOfTime = error.killed && error.signal === 'SIGKILL' && timeoutMs > 0;
  return outOfTime ? `No answer within ${timeoutMs / 1000} seconds` : error.message.trim();
}

/** What a failed command has to say: all that it printed, or why it could not run. */
export function explainOutcome({ stdout, stderr, failure }: CommandOutcome): string {
  return `${stderr}\n${stdout}`.trim() || failure;
}
