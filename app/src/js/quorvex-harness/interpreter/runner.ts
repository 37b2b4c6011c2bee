import type { CommandInput, CommandResult } from '../command.ts';
import { dispatchCommand, isSupportedCommand } from '../commands/index.ts';
import { noInput } from '../input.ts';
import { MAX_OUTPUT_BYTES } from '../limits.ts';
import { capResult } from '../output.ts';
import { ShellError } from '../results.ts';
import type { HarnessParser } from '../syntax/parser.ts';
import { prepareCommand } from '../syntax/prepare.ts';
import type { ShellNode } from '../syntax/tree.ts';
import { evaluateTestArgs } from './conditions.ts';
import { runSequence } from './execution.ts';
import { type FileOperation, type FileRequest, FileRequests } from './file-requests.ts';
import { createYieldController } from './yield.ts';

/** What the runner needs of the bridge to the helper. */
export interface HarnessServices {
  loadParser(): Promise<HarnessParser>;
  /** One file operation on behalf of a request; gives the helper's answer or fails with its message. */
  requestFS(requestId: string, request: FileRequest): Promise<unknown>;
}

export interface RunnerOptions {
  /** The helper's id of the request, passed back as it came. */
  requestId: string;
  workdir: string;
  timeoutMs: number;
  maxOutputBytes: number;
  env?: Readonly<Record<string, string>>;
}

/** Function calls and `eval` inside each other; the page's own stack would bear several times as many. */
const MAX_NESTING = 200;

/** Interprets the command lines of one request: its variables, functions, working folder and limits. */
export class ShellRunner extends FileRequests {
  workdir: string;
  readonly env: Map<string, string>;
  readonly functions = new Map<string, ShellNode>();
  /** `$?` */
  lastExitCode = 0;
  private outputBudget: number;
  private nesting = 0;
  private readonly deadlineAt: number;
  private readonly pause = createYieldController();

  constructor(
    private readonly harness: HarnessServices,
    private readonly options: RunnerOptions,
  ) {
    super();
    const { workdir, timeoutMs, maxOutputBytes, env = {} } = options;
    this.workdir = workdir;
    this.outputBudget = maxOutputBytes;
    this.deadlineAt = Date.now() + timeoutMs;
    this.env = new Map([
      ['PWD', workdir],
      ['HOME', ''],
      ['TMPDIR', '/tmp'],
      ['TEMP', '/tmp'],
      ['TMP', '/tmp'],
      ...Object.entries(env),
    ]);
  }

  /** The budget of each stream where the interpreter stands now: larger while the output goes to a reader of its own. */
  get maxOutputBytes(): number {
    return this.outputBudget;
  }

  /** Runs a command line; `eval` enters here again. */
  async run(commandLine: string): Promise<CommandResult> {
    const { parseScript } = await this.harness.loadParser();
    const statements = parseScript(prepareCommand(commandLine));
    const last = await this.nested(() => runSequence(this, statements, noInput()));
    if (last.signal === 'exit' || last.signal === 'return') {
      last.signal = undefined;
      last.signalDepth = undefined;
    }
    return capResult(last, this.maxOutputBytes);
  }

  dispatchCommand(name: string, args: readonly string[], input: CommandInput): Promise<CommandResult> {
    return dispatchCommand(this, name, args, input);
  }

  isSupportedCommand(name: string): boolean {
    return isSupportedCommand(name);
  }

  evaluateTestCommand(args: readonly string[]): Promise<boolean> {
    return evaluateTestArgs(this, args);
  }

  // ---- time

  checkTimeout(): void {
    if (Date.now() > this.deadlineAt) throw new ShellError('harness execution timed out', 124, true);
  }

  async yieldToUI(): Promise<void> {
    this.checkTimeout();
    await this.pause();
    this.checkTimeout();
  }

  wait(milliseconds: number): Promise<boolean> {
    const untilDeadline = Math.max(0, this.deadlineAt - Date.now());
    const inTime = milliseconds < untilDeadline;
    return new Promise((resolve) => setTimeout(() => resolve(inTime), inTime ? milliseconds : untilDeadline));
  }

  // ---- scopes

  /** Runs an action whose output is read by a command, a file or a word: the response's budget isn't its limit. */
  async captured<T>(action: () => Promise<T>): Promise<T> {
    const budget = this.outputBudget;
    this.outputBudget = MAX_OUTPUT_BYTES;
    try {
      return await action();
    } finally {
      this.outputBudget = budget;
    }
  }

  /** Keeps a function that calls itself, or an `eval` of itself, within the page's stack. */
  async nested<T>(action: () => Promise<T>): Promise<T> {
    if (this.nesting >= MAX_NESTING) throw new ShellError(`maximum nesting level exceeded (${MAX_NESTING})`);
    this.nesting++;
    try {
      return await action();
    } finally {
      this.nesting--;
    }
  }

  /** Puts variables, functions and working folder back afterwards. Changes to files stay. */
  async withSubshell<T>(action: () => Promise<T>): Promise<T> {
    const { workdir } = this;
    const env = [...this.env];
    const functions = [...this.functions];
    try {
      return await action();
    } finally {
      this.workdir = workdir;
      refill(this.env, env);
      refill(this.functions, functions);
    }
  }

  protected async requestFile(path: string, operation: FileOperation): Promise<unknown> {
    this.checkTimeout();
    const { requestId } = this.options;
    const answer = await this.harness.requestFS(requestId, { workdir: this.workdir, path, ...operation });
    this.checkTimeout();
    return answer;
  }
}

function refill<Value>(map: Map<string, Value>, entries: readonly (readonly [string, Value])[]): void {
  map.clear();
  for (const [name, value] of entries) map.set(name, value);
}
