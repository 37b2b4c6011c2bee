import { expect, test } from 'vitest';
import type { CommandResult } from '../command.ts';
import { ShellRunner } from '../interpreter/runner.ts';
import { loadParser } from '../syntax/parser.ts';
import { MemoryFiles } from './memory-files.ts';

// Loading takes as long as many tests together, so no test has to wait for it.
const parser = await loadParser();

/** Command line, standard output, standard error (default none), exit code (default 0). */
export type ShellCase = readonly [line: string, stdout: string, stderr?: string, exitCode?: number];

/**
 * Registers one test per case. Every case starts with a fresh copy of the files in `/work`.
 * A failure that ends the run shows as the bridge reports it: no output, the message, its exit code.
 */
export function testCommands(files: Readonly<Record<string, string>>, cases: readonly ShellCase[]): void {
  test.each(cases.map(([line, stdout, stderr = '', exitCode = 0]) => ({ line, stdout, stderr, exitCode })))(
    '$line',
    async ({ line, ...expected }) => {
      const { stdout, stderr, exitCode } = await createTestShell(files).run(line);
      expect({ stdout, stderr, exitCode }).toEqual(expected);
    },
  );
}

export interface TestShell {
  readonly shell: ShellRunner;
  /** What is on the disk now, and which requests were made. */
  readonly files: MemoryFiles;
  run(line: string): Promise<CommandResult>;
}

export function createTestShell(
  files: Readonly<Record<string, string>> = {},
  limits: { timeoutMs?: number; maxOutputBytes?: number; workdir?: string } = {},
): TestShell {
  const disk = new MemoryFiles(files);
  const shell = new ShellRunner(
    { loadParser: async () => parser, requestFS: (_requestId, request) => disk.answer(request) },
    { requestId: 'test', workdir: '/work', timeoutMs: 60_000, maxOutputBytes: 1_048_576, ...limits },
  );
  return { shell, files: disk, run: (line) => shell.run(line) };
}
