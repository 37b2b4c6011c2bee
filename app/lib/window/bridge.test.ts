import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, test, vi } from 'vitest';
import { REQUEST_CHANNELS } from '../../src/js/core/bridge.ts';
import * as codexManager from '../agent-cli/codex-manager.ts';
import { readLaunch } from '../config.ts';
import * as settingsStore from '../settings-store.ts';
import * as secrets from '../system/secrets.ts';
import { newFolder } from '../testing/new-folder.ts';
import { createTestPlatform, type TestPlatform, type TestWindow } from '../testing/test-platform.ts';
import { registerBridge } from './bridge.ts';
import * as mainWindow from './main-window.ts';
import * as openExternal from './open-external.ts';

let folder: string;
let platform: TestPlatform;
let window: TestWindow;

beforeEach(async () => {
  folder = newFolder();
  platform = createTestPlatform(folder);
  const launch = readLaunch({ argv: [], env: {}, isPackaged: false, isPackagedBuild: false });
  settingsStore.init(folder);
  secrets.init({ userDataPath: folder, safeStorage: platform.safeStorage, ready: Promise.resolve() });
  openExternal.init(platform);
  mainWindow.init({ platform, launch });
  registerBridge(platform, launch);
  mainWindow.createMainWindow();
  const [created] = platform.windows;
  if (!created) throw new Error('No window was created');
  window = created;
  await vi.waitFor(() => expect(window.webContents.mainFrame.url).toContain('index.html'));
  window.webContents.sent = [];
});

test('a request from anywhere but the page fails before anything happens', async () => {
  const path = join(folder, 'x.txt');
  const stranger = { senderFrame: { url: pathToFileURL(path).href } };
  for (const channel of Object.values(REQUEST_CHANNELS)) {
    await expect(platform.request(channel, [path, 'text'], stranger)).rejects.toThrow('may not use');
  }
  expect(existsSync(path)).toBe(false);
  expect(window.isDestroyed()).toBe(false);
});

test('a failure carries its bare message, whatever its kind', async () => {
  const failure = platform.request('open-external', ['steam://run/1']);
  await expect(failure).rejects.toThrow(/^Addresses with "steam:" are not opened$/);
  const noPath = platform.request('open-external', ['file:///a%2Fb']);
  await expect(noPath).rejects.toMatchObject({ name: 'Error' });
});

test('the page learns the deployment, the user-data folder and the theme', async () => {
  expect(await platform.request('get-config')).toEqual({
    isTest: false,
    siteUrl: 'https://quorvex.example',
    appUrl: 'https://app.quorvex.example',
    edgeUrl: 'https://quorvex.example/edge',
    releasesUrl: 'https://quorvex.example/releases',
  });
  expect(await platform.request('get-user-data-path')).toBe(folder);
  expect(await platform.request('get-theme')).toBe('dark');
});

test('the folder picker answers the chosen folder or null', async () => {
  expect(await platform.request('select-directory')).toBeNull();
  platform.pickedFolder = '/home/a/game';
  expect(await platform.request('select-directory')).toBe('/home/a/game');
});

test('the window buttons act on the window while there is one', async () => {
  await platform.request('window-maximize');
  expect(window.isMaximized()).toBe(true);
  await platform.request('window-maximize');
  expect(window.isMaximized()).toBe(false);
  await platform.request('window-close');
  await platform.request('confirm-save-before-exit');
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
});

test('the page can bring its window back from the task bar', async () => {
  await platform.request('window-minimize');
  await platform.request('focus-window');
  expect(window.isMinimized()).toBe(false);
  expect(window.calls).toContain('focus');
});

test('events for a page that has gone before its window are dropped', () => {
  window.webContents.destroyed = true;
  expect(() => window.emit('focus')).not.toThrow();
  expect(() => window.emit('query-session-end')).not.toThrow();
});

test('a changed transparency setting is stored, announced and answered', async () => {
  expect(await platform.request('set-transparency-setting', ['yes'])).toBe(true);
  expect(window.webContents.sent).toEqual([['transparency-setting', true]]);
  expect(await platform.request('get-transparency-setting')).toBe(true);
  expect(await platform.request('set-transparency-setting', ['maybe'])).toBe(false);
});

test('a CLI is installed once at a time, and a failure is announced before it is answered', async () => {
  let fail: (reason: Error) => void = () => {};
  const download = vi.spyOn(codexManager, 'downloadCodexBinary');
  download.mockImplementation((report) => {
    report?.({ status: 'downloading', percent: 10 });
    return new Promise((_resolve, reject) => {
      fail = reject;
    });
  });
  const first = platform.request('install-codex-cli');
  expect(await platform.request('install-codex-cli')).toEqual({
    success: false,
    error: 'Install already in progress',
  });
  fail(new Error('Disk full'));
  expect(await first).toEqual({ success: false, error: 'Disk full' });
  expect(window.webContents.sent).toEqual([
    ['codex-install-progress', { status: 'downloading', percent: 10 }],
    ['codex-install-progress', { status: 'error', message: 'Disk full' }],
  ]);

  download.mockResolvedValue('/codex');
  expect(await platform.request('install-codex-cli')).toEqual({ success: true });
});
