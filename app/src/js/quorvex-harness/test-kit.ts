/*
 * Runs command lines against files in memory and compares what they print. Each case becomes a
 * vitest test with a disk and a shell of its own, so nothing a command writes reaches the next
 * case. The shell cuts the line into stages at the pipes, looks each stage's name up in the
 * command table, and hands its standard output to the next stage as input. Errors thrown on the
 * way become an ordinary result only in the `run` that wraps the shell's own.
 */
import { expect, test } from 'vitest';
import type { CommandInput, CommandResult, Shell } from './command.ts';
import { commands } from './commands/index.ts';
import { inputOf, noInput } from './input.ts';
import { MemoryFiles } from './memory-files.ts';
import { result, ShellError } from './results.ts';

/** Command line, standard output, standard error (default none), exit code (default 0). */
export type ShellCase = readonly [line: string, stdout: string, stderr?: string, exitCode?: number];

/**
 * Registers one test per case. Every case starts with a fresh copy of the files in `/work`.
 * A failure that ends the run shows as the bridge reports it: no output, the message, its exit code.
 */
export function testCommands(files: Readonly<Record<string, string>>, cases: readonly ShellCase[]): void {
  // Defaults are filled in before the table reaches vitest, so a case of two strings expects empty
  // standard error and exit code 0. Rows are objects because the `$line` title reads a property by
  // name.
  test.each(cases.map(([line, stdout, stderr = '', exitCode = 0]) => ({ line, stdout, stderr, exitCode })))(
    '$line',
    async ({ line, ...expected }) => {
      // Only the three compared fields are taken, since a result can also carry a message, which
      // `toEqual` would count as a difference.
      const { stdout, stderr, exitCode } = await createTestShell(files).run(line);
      expect({ stdout, stderr, exitCode }).toEqual(expected);
    },
  );
}

export interface TestShell {
  readonly shell: Shell;
  /** What is on the disk now, and which requests were made. */
  readonly files: MemoryFiles;
  run(line: string): Promise<CommandResult>;
}

export function createTestShell(files: Readonly<Record<string, string>> = {}): TestShell {
  const disk = new MemoryFiles(files);
  const shell = new PlainShell(disk);
  return {
    shell,
    files: disk,
    // The shell's `run` is async, so whatever a command throws arrives here as a rejection. The
    // new result replaces everything: standard output and error gathered from earlier stages are
    // dropped.
    run: (line) =>
      shell.run(line).catch((error: unknown) => {
        const message = error instanceof Error ? error.message : String(error);
        // A `ShellError` brings its own exit code; anything else that is thrown counts as 1.
        const code = error instanceof ShellError ? error.exitCode : 1;
        return result('', `${message}\n`, code, message);
      }),
  };
}

/** Quoted words and plain pipes only, until the interpreter takes its place. */
class PlainShell implements Shell {
  workdir = '/work';
  readonly env = new Map([
    ['PWD', '/work'],
    ['HOME', ''],
    ['TMPDIR', '/tmp'],
    ['TEMP', '/tmp'],
    ['TMP', '/tmp'],
  ]);
  readonly functions = new Map<string, unknown>();
  readonly timeoutMs = 2_000;
  readonly maxOutputBytes = 1_048_576;
  private readonly client;

  constructor(disk: MemoryFiles) {
    // A function is passed instead of the string, so the folder can be read at the time of a
    // request, after `workdir` has changed.
    this.client = disk.client(() => this.workdir);
  }

  /**
   * These members are arrow functions held in fields, so they keep their `this` when a command
   * takes them off the shell.
   */
  now = () => Date.now();
  wait = (milliseconds: number) => new Promise<void>((resolve) => setTimeout(resolve, milliseconds));
  yieldToUI = async () => {};
  isSupportedCommand = (name: string) => commands.has(name);
  evaluateTestCommand = async () => false;

  /**
   * An empty path is reported as not existing, while the file operations below throw for it
   * through `named`.
   */
  stat: Shell['stat'] = async (path) =>
    path === '' ? { exists: false, isDirectory: false, size: 0, path } : this.client.stat(path);
  readFile: Shell['readFile'] = async (path) => this.client.readFile(named(path));
  writeFile: Shell['writeFile'] = async (path, ...rest) => this.client.writeFile(named(path), ...rest);
  listDir: Shell['listDir'] = async (path) => this.client.listDir(named(path));
  mkdir: Shell['mkdir'] = async (path, recursive) => this.client.mkdir(named(path), recursive);
  deletePath: Shell['deletePath'] = async (path, recursive) => this.client.deletePath(named(path), recursive);
  rename: Shell['rename'] = async (path, target) => this.client.rename(named(path), named(target));
  touch: Shell['touch'] = async (path) => this.client.touch(named(path));

  /**
   * Stages run one after the other, each to its end. The exit code and standard output are those
   * of the last stage, but standard error is collected from all: if the first fails with 127 and
   * the second succeeds, the result is 0 with the first one's message.
   */
  async run(line: string): Promise<CommandResult> {
    let input = noInput();
    let stderr = '';
    let last = result();
    for (const [name = '', ...args] of splitCommands(line)) {
      last = await this.dispatchCommand(name, args, input);
      input = inputOf(last.stdout);
      stderr += last.stderr;
    }
    return { ...last, stderr };
  }

  /**
   * An unknown name gives a result with 127 and doesn't throw, so later stages still run. The name
   * goes along as the last argument, which lets one function serve several names.
   */
  async dispatchCommand(name: string, args: readonly string[], input: CommandInput): Promise<CommandResult> {
    const command = commands.get(name);
    return command ? command(this, args, input, name) : result('', `${name}: command not supported\n`, 127);
  }
}

function named(path: string): string {
  if (path === '') throw new ShellError('No such file or directory');
  return path;
}

/**
 * `echo 'a|b' | wc` becomes `[['echo', 'a|b'], ['wc']]`. An empty line still yields one stage
 * without words, which `run` sees as the name ''.
 */
function splitCommands(line: string): string[][] {
  const stages: string[][] = [[]];
  for (const [word] of line.matchAll(/\||(?:'[^']*'|"[^"]*"|[^\s|'"])+/g)) {
    // The comparison comes before the quotes are removed, so a quoted `'|'` remains an argument.
    // Neighbouring pieces form one word, and `''` stays as an empty argument because `??` passes
    // over undefined only, not over an empty string.
    if (word === '|') stages.push([]);
    else
      stages.at(-1)?.push(word.replace(/'([^']*)'|"([^"]*)"/g, (_all, single, double) => single ?? double));
  }
  return stages;
}
