/** Interpreter and parser, the part of the harness that the page loads when the first command arrives. */
import { loadParser } from './parser.ts';
import { failedRun } from './results.ts';
import { ShellRunner } from './runner.ts';

export const runner = { ShellRunner, failedRun, loadParser };

export type HarnessRunner = typeof runner;

declare global {
  var quorvexHarnessRunner: HarnessRunner | undefined;
}

globalThis.quorvexHarnessRunner = runner;
