import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PluginStatus } from '../core/bridge.ts';
import { byId, el } from '../ui/dom.ts';
import { updatePluginStatus } from './plugin-row.ts';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  document.body.append(
    el('div', { id: 'plugin-status' }),
    el('button', { id: 'btn-install-plugin' }, 'Install Plugin'),
  );
});

afterEach(() => {
  document.body.replaceChildren();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test.each<[string, PluginStatus, string, string]>([
  ['no plugin', { installed: false }, 'Not installed', 'Install Plugin'],
  [
    'a plugin that cannot be read',
    { installed: false, error: 'EPERM' },
    'Unable to check status',
    'Install Plugin',
  ],
  [
    'an older plugin',
    { installed: true, localHash: 'aa', latestHash: 'bb', updateAvailable: true },
    'hash aa installed (hash bb available)',
    'Update Plugin',
  ],
])('%s is told as such', async (_, status, text, button) => {
  vi.stubGlobal('shellBridge', { getPluginStatus: async () => status });
  await updatePluginStatus();
  expect([byId('plugin-status').textContent, byId('btn-install-plugin').textContent]).toEqual([text, button]);
});
