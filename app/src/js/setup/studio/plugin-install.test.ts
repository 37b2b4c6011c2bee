/*
 * Runs the plugin install against a fake host bridge whose files live in a map, so that the key
 * file can be seen while the host's installer runs and looked for afterwards. The three cases
 * follow the order of the installers: the host succeeds, the helper steps in, or both fail and
 * their reasons end up in one error text.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installPluginWithHelperFallback, persistPluginBootstrapKey } from './plugin-install.ts';

const KEY_FILE = '/data/quorvex-plugin-bootstrap.json';

let files: Map<string, string>;
const installPlugin = vi.fn<() => Promise<unknown>>();

beforeEach(() => {
  files = new Map();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('shellBridge', {
    getUserDataPath: async () => '/data',
    writeFile: async (path: string, text: string) => ({ success: Boolean(files.set(path, text)) }),
    // A map's delete gives false for a path that it doesn't hold, so deleting a missing file
    // counts as a failure here.
    deleteFile: async (path: string) => ({ success: files.delete(path) }),
    installPlugin,
  });
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const helper = (result: object) => async () => ({ success: false, ...result });

test.each([
  ['the host', { success: true, hash: 'a' }, {}, { success: true, installer: 'shell', hash: 'a' }],
  ['the helper', { success: false, error: 'no Studio' }, { success: true }, { installer: 'helper-fallback' }],
  [
    'nobody',
    { success: false, error: 'no Studio' },
    { error: 'Request failed (500)' },
    {
      installer: 'failed',
      error: 'Shell install failed: no Studio. Helper fallback failed: Request failed (500)',
    },
  ],
])('the plugin is installed by %s, and the key file goes', async (_who, shell, fallback, outcome) => {
  // The file is checked inside the installer because it is gone again by the time the outcome
  // arrives.
  installPlugin.mockImplementation(async () => {
    expect(files.get(KEY_FILE)).toBe('{\n  "apiKey": "qvx_1"\n}');
    return shell;
  });
  expect(await persistPluginBootstrapKey(' qvx_1 ')).toBe(true);
  expect(await installPluginWithHelperFallback(helper(fallback))).toMatchObject(outcome);
  expect(files.size).toBe(0);
});
