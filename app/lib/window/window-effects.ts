import { execFile } from 'node:child_process';
import os from 'node:os';
import { promisify } from 'node:util';
import type { HostWindow } from '../../platform/host-platform.ts';
import { errorMessage } from '../../src/js/core/errors.ts';

const FIRST_WINDOWS_11_BUILD = 22000;
/** Earlier ones take the call without an error and show nothing, so that the window would be see-through. */
const FIRST_BUILD_WITH_MATERIALS = 22621;
const BACKDROP_MATERIALS = ['acrylic', 'mica', 'tabbed', 'auto'] as const;
const PERSONALIZE_KEY =
  'HKEY_CURRENT_USER\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize';

function buildOf(release: string): number {
  return Number.parseInt(release.split('.')[2] ?? '', 10);
}

export function isWindows11(platform: string = process.platform, release = os.release()): boolean {
  return platform === 'win32' && buildOf(release) >= FIRST_WINDOWS_11_BUILD;
}

/** Gives the window the first backdrop material that the system accepts. Only Windows 11 has them. */
export function applyWindowEffects(
  window: Pick<HostWindow, 'setBackgroundMaterial'>,
  release = os.release(),
): boolean {
  if (process.platform !== 'win32') return false;
  if (!isWindows11('win32', release)) {
    console.log('Error applying Win10 blur:', 'The standard window has no acrylic');
    return false;
  }
  if (buildOf(release) < FIRST_BUILD_WITH_MATERIALS) {
    console.log('Error applying Win11 effects:', `Windows ${release} has no backdrop materials`);
    return false;
  }
  for (const material of BACKDROP_MATERIALS) {
    try {
      window.setBackgroundMaterial(material);
      console.log(`Applied Win11 backgroundMaterial: ${material}`);
      return true;
    } catch (error) {
      console.log(`backgroundMaterial '${material}' failed:`, errorMessage(error));
    }
  }
  return false;
}

/** Reads the switch from what `reg query` prints; null when it isn't there. */
export function readTransparencySwitch(output: string): boolean | null {
  const digits = /EnableTransparency\s+REG_DWORD\s+0x(\d+)/i.exec(output)?.[1];
  return digits === undefined ? null : Number.parseInt(digits, 16) === 1;
}

/** The system-wide transparency switch; on where a system has none. */
export async function isTransparencyEnabled(): Promise<boolean> {
  if (process.platform !== 'win32') return true;
  try {
    const args = ['query', PERSONALIZE_KEY, '/v', 'EnableTransparency'];
    const { stdout } = await promisify(execFile)('reg', args, { timeout: 2000, windowsHide: true });
    const enabled = readTransparencySwitch(stdout);
    if (enabled === null) return true;
    console.log('Windows transparency effects enabled:', enabled);
    return enabled;
  } catch (error) {
    console.log('Could not check transparency setting:', errorMessage(error));
    return true;
  }
}
