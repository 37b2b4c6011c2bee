/*
 * Runs openExternal on real files in a new folder while a test platform records in its shown list
 * what reached the shell. The platform is made anew before each test, so the list holds only the
 * outcome of the current address.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { createTestPlatform, type TestPlatform } from '../testing/test-platform.ts';
import { init, openExternal } from './open-external.ts';

const folder = newFolder();
const program = join(folder, 'run me.sh');
const bundle = join(folder, 'Game.app');
writeFileSync(program, '#!/bin/sh\n', { mode: 0o755 });
mkdirSync(join(bundle, 'Contents'), { recursive: true });

let platform: TestPlatform;

beforeEach(() => {
  platform = createTestPlatform(folder);
  init(platform);
});

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['https://quorvex.example/a b', 'browser: https://quorvex.example/a%20b'],
  [pathToFileURL(folder).href, `opened: ${folder}`],
  [pathToFileURL(program).href, `revealed: ${program}`],
])('%s', async (address, outcome) => {
  await openExternal(address);
  expect(platform.shown).toEqual([outcome]);
});

test('a macOS program is shown in its folder, not started', async () => {
  vi.stubGlobal('process', { ...process, platform: 'darwin' });
  await openExternal(pathToFileURL(bundle).href);
  expect(platform.shown).toEqual([`revealed: ${bundle}`]);
});

// Different checks refuse these: the last two are no addresses, steam and javascript are protocols
// that are not opened, the server is stopped by its host name before the disk is touched, and the
// missing file by stat.
test.each([
  'steam://run/1',
  'file://server/share/run.exe',
  pathToFileURL(join(folder, 'missing')).href,
  'javascript:alert(1)',
  'quorvex',
  7,
])('%s is refused', async (address) => {
  await expect(openExternal(address)).rejects.toThrow();
  expect(platform.shown).toEqual([]);
});

test('the opener has the last word on a folder', async () => {
  // openPath tells of a failure by resolving to a text, which openExternal has to turn into an
  // error.
  platform.shell.openPath = async () => 'No file manager';
  await expect(openExternal(pathToFileURL(folder).href)).rejects.toThrow('No file manager');
});
