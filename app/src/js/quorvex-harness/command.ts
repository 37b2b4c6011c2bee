/**
 * The contract between the interpreter and its commands. Types only: a command needs this module, the helpers
 * beside it (`results`, `input`, `text`, `paths`, `patterns`) and nothing else of the interpreter.
 */

import type { Trust } from './interpreter/trust.ts';

/** Standard input. One record is shared by everything that reads the same stream, so `position` advances. */
export interface CommandInput {
  readonly text: string;
  /** False when nothing is piped or redirected in. A pipe that delivered nothing is present and empty. */
  readonly present: boolean;
  /** The file that is read, if there is one. */
  readonly path?: string;
  /** Index of the first UTF-16 unit of `text` that no command has read yet. */
  position: number;
}

export type ControlSignal = 'break' | 'continue' | 'exit' | 'return';

export interface CommandResult {
  stdout: string;
  stderr: string;
  exitCode: number;
  /** Message of an error that ended the whole run. */
  error: string;
  timedOut: boolean;
  /** A stream was cut to the output budget. */
  truncated: boolean;
  signal?: ControlSignal;
  /** Loop levels that `break` or `continue` still has to leave. */
  signalDepth?: number;
}

export interface DirectoryEntry {
  name: string;
  /** The path that was listed, a slash and the name. */
  path: string;
  isDirectory: boolean;
}

export interface FileStat {
  exists: boolean;
  isDirectory: boolean;
  /** Size in bytes. */
  size: number;
  /** The resolved path. */
  path: string;
}

/**
 * Files as the helper serves them. Paths go out as given and are resolved against the shell's working folder.
 * A refusal is thrown, and is the interpreter's to catch: its statement fails, or the whole run ends.
 * The empty path never reaches the helper: it doesn't exist, and everything but `stat` fails.
 */
export interface FileClient {
  readFile(path: string): Promise<string>;
  writeFile(path: string, content: string, append?: boolean): Promise<void>;
  listDir(path: string): Promise<DirectoryEntry[]>;
  stat(path: string): Promise<FileStat>;
  mkdir(path: string, recursive: boolean): Promise<void>;
  deletePath(path: string, recursive: boolean): Promise<void>;
  rename(path: string, targetPath: string): Promise<void>;
  touch(path: string): Promise<void>;
}

/** What `set` can turn on. */
export type ShellFlag = 'errexit' | 'nounset' | 'pipefail' | 'noglob';

/** What a command sees of the interpreter that runs it. */
export interface Shell extends FileClient {
  /** The working folder; `cd` replaces it. */
  workdir: string;
  readonly env: Map<string, string>;
  /** Function bodies by name; commands only remove them. */
  readonly functions: Map<string, unknown>;
  /** Output budget of each stream, in bytes of UTF-8. A command may stop collecting output beyond it. */
  readonly maxOutputBytes: number;
  flags: Set<ShellFlag>;
  /** `$1` and the following. */
  positional: readonly string[];
  /** `$?` */
  readonly lastExitCode: number;
  /** Says how exact an answer has to be, and is told when it isn't. */
  readonly trust: Trust;
  /** A redirection around the running command writes this file, which nobody can read or change until it is done. */
  isOpen(path: string): boolean;
  /** A real timer. False when the deadline came first and ended the wait. */
  wait(milliseconds: number): Promise<boolean>;
  /**
   * Gives the page a turn when the last one is long enough ago, and fails once the deadline has passed.
   * Cheap: call it before every file and every 1,000 lines of any loop over text.
   */
  yieldToUI(): Promise<void>;
  /** Runs a command line in this shell; an `exit` in it is passed on. */
  evaluate(commandLine: string, input: CommandInput): Promise<CommandResult>;
  /** Runs one command of the table, as `xargs` and `env` do. Shell functions are not consulted. */
  dispatchCommand(name: string, args: readonly string[], input: CommandInput): Promise<CommandResult>;
  isSupportedCommand(name: string): boolean;
  /** Truth of the arguments of `test`. */
  evaluateTestCommand(args: readonly string[]): Promise<boolean>;
}

/** `name` is the name that the command was called by: `grep` or `rg`, `head` or `tail`. */
export type CommandHandler = (
  shell: Shell,
  args: readonly string[],
  input: CommandInput,
  name: string,
) => Promise<CommandResult> | CommandResult;

export type CommandTable = Readonly<Record<string, CommandHandler>>;
