import { loadScript } from '../ui/load-bundle.ts';
import type { HarnessRunner } from './runner-bundle.ts';

/** The bundle beside the page that holds interpreter and parser. */
const BUNDLE = 'harness.js';
const FAILURE = 'Quorvex Harness failed to load';

export async function loadRunnerBundle(): Promise<HarnessRunner> {
  if (!globalThis.quorvexHarnessRunner) await loadScript(BUNDLE, FAILURE);
  const { quorvexHarnessRunner } = globalThis;
  if (!quorvexHarnessRunner) throw new Error(FAILURE);
  return quorvexHarnessRunner;
}
