/**
 * The step of the connection-error dialog that asks for a restart of the application: once a Retry has failed, nothing
 * that the page can do brings the helper back.
 */

import type { ElementId } from '../core/element-ids.ts';
import { type OfferedBridge, shellBridge } from '../core/platform.ts';

type Platform = 'darwin' | 'win32' | 'linux' | 'unknown';

const PLATFORM_BY_USER_AGENT: readonly (readonly [RegExp, Platform])[] = [
  [/macintosh|mac os x/i, 'darwin'],
  [/windows/i, 'win32'],
  [/linux|x11/i, 'linux'],
];

export interface RestartStepCopy {
  title: string;
  body: string;
  /** Closing the window quits the application. */
  canClose: boolean;
}

export function detectPlatform(
  bridge: Partial<Pick<OfferedBridge, 'getPlatform'>> | undefined = shellBridge(),
  userAgent = navigator.userAgent,
): string {
  try {
    const platform = bridge?.getPlatform?.();
    if (platform) return platform;
  } catch {
    // The user agent knows it too.
  }
  return PLATFORM_BY_USER_AGENT.find(([pattern]) => pattern.test(userAgent))?.[1] ?? 'unknown';
}

/** The desktop application's version, which the window carries in its user agent. */
export function shellVersionFromUserAgent(userAgent = navigator.userAgent): string {
  return /QuorvexStudio\/(\d[\da-z.+-]{0,23})/i.exec(userAgent)?.[1] ?? 'unknown';
}

const RETRY_FAILED_MAC = 'Retry could not bring the backend back. Quit Quorvex (Cmd+Q) and reopen it.';
const RETRY_FAILED =
  'Retry could not bring the backend back. Close Quorvex, then open it again from the Start menu or desktop shortcut.';

export function restartStepCopy(platform: string): RestartStepCopy {
  const isMac = platform === 'darwin';
  return { title: 'Restart Quorvex', body: isMac ? RETRY_FAILED_MAC : RETRY_FAILED, canClose: !isMac };
}

const partOf = (page: Document, id: ElementId): HTMLElement | null => page.getElementById(id);

/** False when the page has no such step. */
export function showRestartStep(
  page: Document = document,
  bridge: Partial<OfferedBridge> | undefined = shellBridge(),
  platform = detectPlatform(bridge),
): boolean {
  const step = partOf(page, 'connection-restart-step');
  if (!step) return false;
  const { title, body, canClose } = restartStepCopy(platform);
  partOf(page, 'connection-restart-title')?.replaceChildren(title);
  partOf(page, 'connection-restart-body')?.replaceChildren(body);
  partOf(page, 'btn-connection-close-app')?.classList.toggle('hidden', !canClose || !bridge?.close);
  step.classList.remove('hidden');
  return true;
}

export function hideRestartStep(page: Document = document): void {
  partOf(page, 'connection-restart-step')?.classList.add('hidden');
  partOf(page, 'btn-connection-close-app')?.classList.add('hidden');
}
