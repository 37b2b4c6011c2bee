/*
 * Puts each address through both page rules, navigation and bridge, once as an installed
 * application and once as a development launch. The two sets of places differ only in isDevLaunch,
 * so a row whose columns differ shows what that flag opens up. The Windows case loads the module a
 * second time with Windows path rules.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { isAllowedNavigation, mayUseBridge, type PagePlaces } from './page-addresses.ts';

const installed: PagePlaces = {
  appUrl: 'https://app.quorvex.example',
  siteUrl: 'https://quorvex.example',
  isDevLaunch: false,
  shippedPage: '/opt/Quorvex Studio/src/index.html',
};
const development: PagePlaces = { ...installed, isDevLaunch: true };

test.each([
  // address, may navigate: installed, development; may use the bridge: installed, development
  ['https://app.quorvex.example/?v=1', true, true, true, true],
  ['https://quorvex.example/download', true, true, true, true],
  ['http://quorvex.example/', false, false, false, false],
  ['https://app.quorvex.example.evil.example/', false, false, false, false],
  ['https://app.quorvex.example:8443/', false, false, false, false],
  ['https://app.quorvex.example@evil.example/', false, false, false, false],
  ['about:blank', true, true, false, false],
  ['javascript:alert(1)', false, false, false, false],
  ['file:///opt/Quorvex%20Studio/src/index.html?x=1#top', false, true, true, true],
  ['file:///home/a/page.html', false, true, false, true],
  ['file:///opt/Quorvex%20Studio/src/../../../home/a/page.html', false, true, false, true],
  ['file://server/share/src/index.html', false, true, false, true],
  ['file://[', false, true, false, false],
  ['  ', false, false, false, false],
  [undefined, false, false, false, false],
])('%s', (address, navigates, navigatesInDevelopment, calls, callsInDevelopment) => {
  expect(isAllowedNavigation(address, installed)).toBe(navigates);
  expect(isAllowedNavigation(address, development)).toBe(navigatesInDevelopment);
  expect(mayUseBridge(String(address), installed)).toBe(calls);
  expect(mayUseBridge(String(address), development)).toBe(callsInDevelopment);
});

test('on Windows the shipped page is known whatever the case of its drive letter', async () => {
  // The real modules are fetched before the mocks are set, as the mocks are built from them.
  // Without resetModules the import below could return the copy already loaded with this system's
  // path functions.
  const [{ win32 }, url] = await Promise.all([import('node:path'), import('node:url')]);
  vi.resetModules();
  vi.doMock('node:path', () => win32);
  vi.doMock('node:url', () => ({ fileURLToPath: (file: URL) => url.fileURLToPath(file, { windows: true }) }));
  onTestFinished(() => {
    vi.doUnmock('node:path');
    vi.doUnmock('node:url');
  });
  const onWindows = await import('./page-addresses.ts');
  const places = { ...installed, shippedPage: String.raw`c:\Quorvex Studio\src\index.html` };
  // The Windows form of relative ignores case, so C: and c: give an empty result, while another
  // drive does not.
  expect(onWindows.mayUseBridge('file:///C:/Quorvex%20Studio/src/index.html', places)).toBe(true);
  expect(onWindows.mayUseBridge('file:///D:/Quorvex%20Studio/src/index.html', places)).toBe(false);
});
