import { loadBundle } from '../ui/load-bundle.ts';
import type { HarnessRunner } from './runner-bundle.ts';

/** The bundle beside the page that holds interpreter and parser. */
const BUNDLE = 'harness.js';
const FAILURE = 'Quorvex Harness failed to load';

export function loadRunnerBundle(): Promise<HarnessRunner> {
  return loadBundle(BUNDLE, () => globalThis.quorvexHarnessRunner, FAILURE);
}
