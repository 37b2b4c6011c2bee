/** Asks a command-line program something and waits for its answer, without a shell wherever that is possible. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { errorMessage } from '../../src/js/core/errors.ts';
import { killProcessTree } from '../system/process-utils.ts';

export interface CommandOutcome {
  /** The command ran to its end, in time and with status 0. */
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

const OUTPUT_LIMIT_CHARACTERS = 1024 * 1024;
const APPLICATION_ENDS = 'The application is ending';

/** For each running command, what ends it. */
const running = new Set<(reason: string) => void>();
let applicationEnds = false;

/** Never fails: what goes wrong stands in the outcome. */
export async function runCommand(
  file: string,
  args: readonly string[],
  { timeoutMs = 0, cwd, env, input }: CommandOptions = {},
): Promise<CommandOutcome> {
  const notStarted = (failure: string) => ({ ok: false, stdout: '', stderr: '', failure });
  if (applicationEnds) return notStarted(APPLICATION_ENDS);
  // In a process group of its own, so that whatever it starts can be ended with it.
  const options = { cwd, env, detached: process.platform !== 'win32', windowsHide: true };
  const parts = [file, ...args];
  try {
    const child = needsInterpreter(file)
      ? spawn(parts.map((part) => `"${part}"`).join(' '), { ...options, shell: true })
      : spawn(file, args, options);
    const outcome = awaitOutcome(child, parts.join(' '), timeoutMs);
    // The command may end without reading its input.
    child.stdin.on('error', () => {}).end(input);
    return await outcome;
  } catch (error) {
    // Some failures to start are thrown, others told.
    return notStarted(errorMessage(error));
  }
}

function awaitOutcome(
  child: ChildProcessWithoutNullStreams,
  commandLine: string,
  timeoutMs: number,
): Promise<CommandOutcome> {
  return new Promise((resolve) => {
    const output = { stdout: '', stderr: '' };
    const settle = (failure: string) => {
      clearTimeout(timer);
      running.delete(end);
      resolve({ ok: !failure, ...output, failure });
    };
    // By force: a program that shrugs off a request to end would stay.
    const end = (reason: string) => {
      if (running.has(end)) killProcessTree(child);
      settle(reason);
    };
    const outOfTime = () => end(`No answer within ${timeoutMs / 1000} seconds`);
    const timer = timeoutMs > 0 ? setTimeout(outOfTime, timeoutMs) : undefined;
    running.add(end);

    child.on('error', (error) => settle(error.message));
    child.on('close', (code) => {
      settle(code === 0 ? '' : `Command failed: ${commandLine}\n${output.stderr}`.trim());
    });
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].setEncoding('utf8').on('data', (text: string) => {
        if (output[name].length < OUTPUT_LIMIT_CHARACTERS) output[name] += text;
        else end('Its output is too long');
      });
    }
  });
}

/** For the exit: ends what runs, and lets no check go on to its next command. */
export function endRunningCommands(): void {
  applicationEnds = true;
  for (const end of running) end(APPLICATION_ENDS);
}

/** On Windows installers also leave scripts, such as npm's `claude.cmd`, which only the command interpreter runs. */
function needsInterpreter(file: string): boolean {
  return process.platform === 'win32' && !file.toLowerCase().endsWith('.exe');
}

/** What a failed command has to say: all that it printed, or why it could not run. */
export function explainOutcome({ stdout, stderr, failure }: CommandOutcome): string {
  return `${stderr}\n${stdout}`.trim() || failure;
}
