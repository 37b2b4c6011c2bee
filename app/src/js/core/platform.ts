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

/** A path below a folder that the host has named, with that folder's own separator. Empty without a folder. */
export function pathBelow(folder: string | undefined, ...names: string[]): string {
  const base = folder?.replace(/[/\\]+$/, '');
  return base ? [base, ...names].join(base.includes('\\') ? '\\' : '/') : '';
}
