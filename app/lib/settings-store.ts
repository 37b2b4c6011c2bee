import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage, isMissingPath } from '../src/js/core/errors.ts';
import { asRecord } from '../src/js/core/outside-values.ts';
import { inOrder } from './system/in-order.ts';
import { replaceFile } from './system/replace-file.ts';

const DEFAULTS = Object.freeze({ transparencyEnabled: false });

type SettingName = keyof typeof DEFAULTS;

let settingsPath = '';

export function init(userDataPath: string): void {
  settingsPath = join(userDataPath, 'quorvex-settings.json');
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

function readSettings(): object {
  try {
    return asRecord(JSON.parse(readFileSync(settingsPath, 'utf8')));
  } catch (error) {
    if (!isMissingPath(error)) {
      console.error('[settings-store] Failed to read settings:', errorMessage(error));
    }
    return {};
  }
}

export function getSetting(name: SettingName, fallback: boolean = DEFAULTS[name]): boolean {
  const stored = Object.entries(readSettings()).find(([key]) => key === name);
  return stored ? normalizeBoolean(stored[1], fallback) : fallback;
}

/** Keeps every other entry of the file. A failure is logged and leaves the file as it was. */
export function setSetting(name: SettingName, value: unknown): Promise<void> {
  return inOrder(settingsPath, async () => {
    const settings = { ...readSettings(), [name]: normalizeBoolean(value) };
    try {
      await replaceFile(settingsPath, JSON.stringify(settings, null, 2));
    } catch (error) {
      console.error('[settings-store] Failed to write settings:', errorMessage(error));
    }
  });
}
