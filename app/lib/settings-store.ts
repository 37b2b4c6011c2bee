import { join } from 'node:path';
import { errorMessage } from '../src/js/core/errors.ts';
import { inOrder } from './system/in-order.ts';
import { KeptFile } from './system/kept-file.ts';

const DEFAULTS = Object.freeze({ transparencyEnabled: false });

type SettingName = keyof typeof DEFAULTS;

let settingsPath = '';
let file: KeptFile;

export function init(userDataPath: string): void {
  settingsPath = join(userDataPath, 'quorvex-settings.json');
  file = new KeptFile(settingsPath);
}

export function normalizeBoolean(value: unknown, fallback = false): boolean {
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return value !== 0;
  if (typeof value !== 'string') return fallback;
  const word = value.trim().toLowerCase();
  if (['true', '1', 'yes', 'on'].includes(word)) return true;
  if (['false', '0', 'no', 'off'].includes(word)) return false;
  return fallback;
}

export function getSetting(name: SettingName, fallback: boolean = DEFAULTS[name]): boolean {
  const stored = Object.entries(file.readNow() ?? {}).find(([key]) => key === name);
  return stored ? normalizeBoolean(stored[1], fallback) : fallback;
}

/** Keeps every other entry of the file. A failure is logged and leaves the file as it was. */
export function setSetting(name: SettingName, value: unknown): Promise<void> {
  return inOrder(settingsPath, async () => {
    try {
      const settings = { ...(await file.read()), [name]: normalizeBoolean(value) };
      await file.write(JSON.stringify(settings, null, 2));
    } catch (error) {
      console.error('[settings-store] Failed to write settings:', errorMessage(error));
    }
  });
}
