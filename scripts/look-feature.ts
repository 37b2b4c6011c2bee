/** What a file in `look/` beside this one exports as `look`. */
import type { AppRun, RunOptions } from '../test/app-kit.ts';

/** Brings a state about from the freshly loaded page, once for each size of the window. */
export type Show = (run: AppRun) => unknown;

export interface FeatureLook {
  /** The file's states share one start of the application, and so one profile. */
  start?: RunOptions;
  /** A state with a `start` of its own gets a new application and profile for each picture. */
  states: Record<string, Show | { start: RunOptions; show?: Show }>;
}
