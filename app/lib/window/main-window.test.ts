import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { HostWindowOptions } from '../../platform/host-platform.ts';
import { readLaunch } from '../config.ts';
import * as settingsStore from '../settings-store.ts';
import { newFolder } from '../testing/new-folder.ts';
import {
  createTestPlatform,
  type PageAnswer,
  type TestPlatform,
  type TestWindow,
} from '../testing/test-platform.ts';
import { createMainWindow, init, isTrustedCaller, noteCallOfPage } from './main-window.ts';
import * as openExternal from './open-external.ts';

vi.mock('./open-external.ts', { spy: true });

const APP_PAGE = 'https://app.quorvex.example/';
const SHIPPED_PAGE = 'shipped page';

let platform: TestPlatform;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const folder = newFolder();
  platform = createTestPlatform(folder);
  settingsStore.init(folder);
  openExternal.init(platform);
  vi.mocked(openExternal.openExternal).mockClear();
});

/** What was handed to the system, which shows a file or folder only a while later. */
const handedOver = () => vi.mocked(openExternal.openExternal).mock.calls.flat();

afterEach(() => vi.useRealTimers());

async function open(options: {
  isPackaged: boolean;
  appPage?: PageAnswer;
  /** False when the document comes without a script that works. */
  starts?: boolean;
  args?: string[];
}): Promise<TestWindow> {
  const { isPackaged, appPage = 200, starts = true, args = [] } = options;
  const launch = readLaunch({ argv: args, env: {}, isPackaged, isPackagedBuild: isPackaged });
  platform.answerFor = (url) => (url.startsWith(APP_PAGE) ? appPage : 200);
  init({ platform, launch });
  createMainWindow().webContents.on('did-finish-load', () => starts && noteCallOfPage());
  await vi.advanceTimersByTimeAsync(0);
  const [window] = platform.windows;
  if (!window) throw new Error('No window was created');
  return window;
}

const places = (window: TestWindow) =>
  window.loads.map((url) =>
    url.startsWith(APP_PAGE) ? APP_PAGE : url.replace(/.*index\.html$/, SHIPPED_PAGE),
  );

test('a packaged launch loads the newest page, a development launch the shipped one', async () => {
  const packaged = await open({ isPackaged: true });
  expect(packaged.loads).toEqual([`${APP_PAGE}?v=${Date.now()}`]);
  platform.windows.length = 0;
  expect(places(await open({ isPackaged: false }))).toEqual([SHIPPED_PAGE]);
});

test.each(['unreachable', 502, 404] as const)(
  'when the app origin answers %s, the shipped page stands in and one more attempt follows',
  async (appPage) => {
    const window = await open({ isPackaged: true, appPage });
    expect(places(window)).toEqual([APP_PAGE, SHIPPED_PAGE]);
    await vi.advanceTimersByTimeAsync(500);
    expect(places(window)).toEqual([APP_PAGE, SHIPPED_PAGE, APP_PAGE, SHIPPED_PAGE]);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(window.loads).toHaveLength(4);
  },
);

test('an app origin that never answers gives way to the shipped page, a slow page does not', async () => {
  const silent = await open({ isPackaged: true, appPage: 'silent' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(places(silent)).toEqual([APP_PAGE, SHIPPED_PAGE]);

  platform.windows.length = 0;
  const slow = await open({ isPackaged: true, appPage: 'silent' });
  await vi.advanceTimersByTimeAsync(12_000);
  slow.webContents.emit('did-navigate', {}, APP_PAGE, 200);
  await vi.advanceTimersByTimeAsync(5000);
  slow.webContents.emit('did-finish-load');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(places(slow)).toEqual([APP_PAGE]);
});

test('a document without a script that works gives way, also when the page had loaded itself anew', async () => {
  const window = await open({ isPackaged: true, starts: false });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(places(window)).toEqual([APP_PAGE, SHIPPED_PAGE]);
  window.webContents.emit('did-navigate', {}, APP_PAGE, 200);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(places(window)).toEqual([APP_PAGE, SHIPPED_PAGE, APP_PAGE, SHIPPED_PAGE]);
});

test('a cache that is never cleared does not keep the page away', async () => {
  const { BrowserWindow } = platform;
  platform.BrowserWindow = class extends BrowserWindow {
    constructor(options: HostWindowOptions) {
      super(options);
      this.webContents.session.clearCache = () => new Promise(() => {});
    }
  };
  const window = await open({ isPackaged: true });
  await vi.advanceTimersByTimeAsync(5000);
  expect(places(window)).toEqual([APP_PAGE]);
});

test('crashes bring the page back once for all that come before it has loaded', async () => {
  const window = await open({ isPackaged: true });
  const crash = () => window.webContents.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
  crash();
  await vi.advanceTimersByTimeAsync(400);
  crash();
  await vi.advanceTimersByTimeAsync(5000);
  expect(window.loads).toHaveLength(2);
  crash();
  await vi.advanceTimersByTimeAsync(500);
  expect(window.loads).toHaveLength(3);
});

test('a page that dies again while it comes back is loaded until it stays', async () => {
  const window = await open({ isPackaged: false });
  const answers: PageAnswer[] = ['crashing', 'crashing'];
  platform.answerFor = () => answers.shift() ?? 200;
  window.webContents.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(window.loads).toHaveLength(4);
});

test('a load that a newer one replaced, and a failed frame inside the page, are no failures', async () => {
  const window = await open({ isPackaged: true });
  window.webContents.emit('did-fail-load', {}, -3, 'ERR_ABORTED', APP_PAGE, true);
  window.webContents.emit(
    'did-fail-load',
    {},
    -102,
    'ERR_CONNECTION_REFUSED',
    'https://frame.example/',
    false,
  );
  await vi.advanceTimersByTimeAsync(5000);
  expect(window.loads).toHaveLength(1);
});

test('the window appears at its first paint and tells each loaded page where it runs', async () => {
  const window = await open({ isPackaged: true });
  expect(window.calls).toEqual([]);
  window.emit('ready-to-show');
  expect(window.calls).toEqual(['show']);

  const { webContents } = window;
  const channels = ['platform', 'platform-details', 'transparency-setting'];
  expect(webContents.sent.map(([channel]) => channel)).toEqual(channels);
  await settingsStore.setSetting('transparencyEnabled', true);
  webContents.emit('did-finish-load');
  expect(webContents.sent.at(-1)).toEqual(['transparency-setting', false]);
});

test.each([
  // arguments, packaged, allowed, opened at the start
  [[], false, true, false],
  [['--dev'], true, false, true], // the framework then opens nothing
  [['--debug'], true, true, true],
])('developer tools with %j, packaged %s', async (args, isPackaged, allowed, opened) => {
  const window = await open({ isPackaged, args });
  expect(window.options.webPreferences?.devTools).toBe(allowed);
  expect(window.webContents.devToolsOpened).toBe(opened);
});

test('links lead to the browser, and nothing else takes the window away from the page', async () => {
  const { webContents } = await open({ isPackaged: true });
  const navigate = (address: string) => {
    const preventDefault = vi.fn();
    webContents.emit('will-navigate', { preventDefault }, address);
    return preventDefault.mock.calls.length === 0;
  };
  expect(navigate('https://quorvex.example/dashboard')).toBe(true);
  expect(navigate('https://evil.example/')).toBe(false);
  expect(navigate('file:///etc/passwd')).toBe(false);
  expect(webContents.openWindow({ url: 'https://news.example/' })).toEqual({ action: 'deny' });
  expect(webContents.openWindow({ url: 'file:///etc/passwd' })).toEqual({ action: 'deny' });
  expect(handedOver()).toEqual(['https://evil.example/', 'https://news.example/']);
  expect(platform.shown).toEqual(['browser: https://evil.example/', 'browser: https://news.example/']);

  const child = webContents.openWindow({ url: 'about:blank' });
  expect(child).toMatchObject({ action: 'allow' });
  expect(JSON.stringify(child)).not.toContain('preload.cjs');
});

test('no new window shows a local page, which could read every file', async () => {
  const { webContents } = await open({ isPackaged: false });
  const file = 'file:///home/me/page.html';
  expect(webContents.openWindow({ url: file })).toEqual({ action: 'deny' });
  webContents.emit('did-create-window', new platform.BrowserWindow({}));
  const preventDefault = vi.fn();
  platform.windows.at(-1)?.webContents.emit('will-navigate', { preventDefault }, file);
  expect(preventDefault).toHaveBeenCalled();
});

test("a server's redirect is held to the same list", async () => {
  const { webContents } = await open({ isPackaged: true });
  expect(webContents.redirect('https://quorvex.example/login')).toBe(true);
  expect(webContents.redirect('https://frame.example/', false)).toBe(true);
  expect(webContents.redirect('https://evil.example/')).toBe(false);
  expect(webContents.redirect('file:///etc/passwd')).toBe(false);
  expect(handedOver()).toEqual(['https://evil.example/']);
});

test('an app origin that leads elsewhere gives way to the shipped page, and no browser opens', async () => {
  const window = await open({ isPackaged: true, appPage: { redirect: 'https://hotel.example/login' } });
  expect(places(window)).toEqual([APP_PAGE, SHIPPED_PAGE]);
  expect(platform.shown).toEqual([]);
});

test.each([
  // permission, who asks, from the main frame, granted
  ['notifications', APP_PAGE, true, true],
  ['loopback-network', APP_PAGE, true, true],
  ['media', APP_PAGE, true, false],
  ['openExternal', APP_PAGE, true, false],
  ['notifications', APP_PAGE, false, false],
  ['loopback-network', 'https://evil.example/', true, false],
])('%s for %s, main frame %s: %s', async (permission, requestingUrl, isMainFrame, granted) => {
  const { webContents } = await open({ isPackaged: true });
  const details = { requestingUrl, isMainFrame };
  const answers: boolean[] = [];
  for (const asking of [webContents, { another: 'window' }]) {
    webContents.requestPermission(asking, permission, (answer) => answers.push(answer), details);
    answers.push(webContents.checkPermission(asking, permission, requestingUrl, details));
  }
  expect(answers).toEqual([granted, granted, false, false]);
});

test.each([
  // how the app origin answers, the origin that is checked, granted
  [200, APP_PAGE, true],
  [200, 'https://evil.example/', false],
  [200, 'file:///', false],
  ['unreachable', 'file:///', true],
] as const)('a check that names no frame goes by the origin: %s, %s', async (appPage, origin, granted) => {
  const { webContents } = await open({ isPackaged: true, appPage });
  await vi.advanceTimersByTimeAsync(500);
  expect(webContents.checkPermission(null, 'notifications', origin, { isMainFrame: false })).toBe(granted);
});

test('only our own page in the main frame may call the host', async () => {
  const { webContents } = await open({ isPackaged: true });
  const { mainFrame } = webContents;
  expect(isTrustedCaller({ senderFrame: mainFrame, sender: webContents })).toBe(true);
  expect(isTrustedCaller({ senderFrame: { url: mainFrame.url }, sender: webContents })).toBe(false);
  expect(isTrustedCaller({ senderFrame: null, sender: webContents })).toBe(false);
  mainFrame.url = 'https://evil.example/';
  expect(isTrustedCaller({ senderFrame: mainFrame, sender: webContents })).toBe(false);
});
