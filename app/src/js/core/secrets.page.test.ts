/*
 * Runs `openSecrets` against a stubbed `shellBridge` and a plain account key in local storage.
 * Storage and bridge are prepared first, because opening reads both. The tests then compare the
 * value in force, the calls to the host and what is left in storage. Values apply at once while
 * the writes finish later, so checks of a write's outcome wait first.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { openSecrets } from './secrets.ts';

afterEach(() => {
  localStorage.clear();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test.each([
  ['moves to the host', {}, { success: true }, 'plain', null],
  ['stays while the host refuses it', {}, { success: false, error: 'locked' }, 'plain', 'plain'],
  ['gives way to the one that the host has', { quorvex_api_key: 'newer' }, { success: true }, 'newer', null],
])('a plain account key of an earlier version %s', async (_case, secrets, result, inForce, left) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  localStorage.setItem('quorvex_api_key', 'plain');
  const writeSecret = vi.fn(async () => result);
  vi.stubGlobal('shellBridge', { readSecrets: async () => ({ persistent: true, secrets }), writeSecret });

  const { get } = await openSecrets(vi.fn());
  expect(get('quorvex_api_key')).toBe(inForce);
  // `openSecrets` doesn't await the adoption. One timer turn lets the write settle and the plain
  // key be removed, or kept after a refusal.
  await new Promise((resolve) => setTimeout(resolve));
  expect(localStorage.getItem('quorvex_api_key')).toBe(left);
});

test('without protected storage a plain account key outlasts every start, until the user changes it', async () => {
  localStorage.setItem('quorvex_api_key', 'plain');
  const start = (secrets: Record<string, string>) => {
    const writeSecret = async () => ({ success: true });
    vi.stubGlobal('shellBridge', { readSecrets: async () => ({ persistent: false, secrets }), writeSecret });
    return openSecrets(vi.fn());
  };
  // A reload finds it with the host, a restart doesn't.
  for (const isReload of [false, true, false]) {
    const { get, set } = await start(isReload ? { quorvex_api_key: 'plain' } : {});
    // Saving the value already in force returns early, before the plain key would be removed. The
    // restart in the third round depends on that.
    set('quorvex_api_key', 'plain');
    await new Promise((resolve) => setTimeout(resolve));
    expect(get('quorvex_api_key')).toBe('plain');
  }
  // A different value does remove the plain key, so the next start with an empty host finds
  // nothing.
  (await start({})).set('quorvex_api_key', 'other');
  expect((await start({})).get('quorvex_api_key')).toBe('');
});

test('secrets that cannot be read sign the user out, and no older key takes their place', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  localStorage.setItem('quorvex_api_key', 'plain');
  const writeSecret = vi.fn(async () => ({ success: true }));
  vi.stubGlobal('shellBridge', { readSecrets: () => Promise.reject(new Error('locked')), writeSecret });

  expect((await openSecrets(vi.fn())).get('quorvex_api_key')).toBe('');
  expect(writeSecret).not.toHaveBeenCalled();
  expect(localStorage.getItem('quorvex_api_key')).toBe('plain');
});

test('a write that the host refuses is told, and saving the same value tries again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const writeSecret = vi.fn(async () => ({ success: true })).mockResolvedValueOnce({ success: false });
  vi.stubGlobal('shellBridge', { readSecrets: async () => ({ persistent: true, secrets: {} }), writeSecret });
  const onNotStored = vi.fn();
  const secrets = await openSecrets(onNotStored);

  secrets.set('name', 'value');
  await vi.waitFor(() => expect(onNotStored).toHaveBeenCalledOnce());
  // The failed name is still marked, so this equal value is written again. `keep` clears the mark
  // before it awaits, so the third call returns early: two writes in all.
  secrets.set('name', 'value');
  secrets.set('name', 'value');
  expect(writeSecret).toHaveBeenCalledTimes(2);
});
