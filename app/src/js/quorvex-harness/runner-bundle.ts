/** Interpreter and parser, the part of the harness that the page loads when the first command arrives. */

import { ShellRunner } from './interpreter/runner.ts';
import { loadParser } from './syntax/parser.ts';

export const runner = { ShellRunner, loadParser };

export type HarnessRunner = typeof runner;

declare global {
  var quorvexHarnessRunner: HarnessRunner | undefined;
}

globalThis.quorvexHarnessRunner = runner;
