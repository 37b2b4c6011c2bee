/*
 * Pins how the helper's HTTP addresses come from its socket, when the site falls back, and how a
 * folder path is encoded. Each table row goes straight into the function, so nothing has to be set
 * up.
 */
import { expect, test } from 'vitest';
import { folderUrl, siteUrlFromConfig, wsUrlToHttpBase, wsUrlToHttpOrigin } from './urls.ts';

// Only a "/ws" at the very end is cut, so a query or a slash after it keeps it; the origin drops
// path, query and hash.
test.each([
  // socket, base for requests, bare origin
  ['ws://localhost:8765/ws', 'http://localhost:8765', 'http://localhost:8765'],
  ['wss://helper.test/ws?a=1#b', 'https://helper.test/ws?a=1#b', 'https://helper.test'],
  ['ws://localhost:8765/ws/', 'http://localhost:8765/ws/', 'http://localhost:8765'],
  ['https://helper.test:99/x/ws', 'https://helper.test:99/x', 'http://helper.test:99'],
  ['  ', 'fallback', ''],
  [null, 'fallback', ''],
])('the helper at %s', (socket, base, origin) => {
  expect(wsUrlToHttpBase(socket, 'fallback')).toBe(base);
  expect(wsUrlToHttpOrigin(socket)).toBe(origin);
});

test.each([
  [{ siteUrl: ' https://site.test// ' }, 'https://site.test'],
  [{ siteUrl: '  ' }, 'fallback'],
  [undefined, 'fallback'],
])('the site of %o', (config, site) => {
  expect(siteUrlFromConfig(config, 'fallback')).toBe(site);
});

test.each([
  ['C:\\Users\\A #1\\quorvex/bin', 'file:///C:/Users/A%20%231/quorvex/bin'],
  ['/home/a%b/quorvex/bin', 'file:///home/a%25b/quorvex/bin'],
])('the folder %s opens as %s', (path, url) => {
  expect(folderUrl(path)).toBe(url);
});
