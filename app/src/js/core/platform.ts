import type { ShellBridge } from './bridge.ts';

/** Start-up can't do without these, so every host has them. */
type RequiredOperation =
  'getPlatform' | 'getWsUrl' | 'isWindows11' | 'onClaudeInstallProgress' | 'onCodexInstallProgress';

/**
 * What the host offers. The page comes from the app origin and may be newer than the host around it, so every other
 * operation is called with `?.` and has a fallback.
 */
export type OfferedBridge = Pick<ShellBridge, RequiredOperation> & Partial<ShellBridge>;

/** The page's only way to the host; undefined when it runs without one. */
export function shellBridge(): OfferedBridge | undefined {
  return Reflect.get(globalThis, 'shellBridge');
}
