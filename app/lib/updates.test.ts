import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { createTestPlatform, type TestPlatform } from './testing/test-platform.ts';
import { checkAppUpdate, compareVersions, init } from './updates.ts';
import * as external from './window/open-external.ts';

let answer = { status: 200, body: '' };
const server = createServer((_request, response) => {
  response.writeHead(answer.status, { location: '/elsewhere' }).end(answer.body);
});
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
const { port } = server.address() as AddressInfo;
afterAll(() => void server.close());

let platform: TestPlatform;

beforeEach(() => {
  platform = createTestPlatform(tmpdir());
  external.init(platform);
  const siteUrl = 'https://quorvex.example';
  init({ dialog: platform.dialog, releasesUrl: `http://127.0.0.1:${port}/releases`, siteUrl });
});

test.each([
  ['1.3.10', '1.3.3', 1],
  ['1.2.9', '1.3.3', -1],
  ['1.3', '1.3.0', 0],
  ['1.3rc1.x', '1.3', 0],
])('version %s against %s: %s', (a, b, order) => {
  expect(compareVersions(a, b)).toBe(order);
});

test.each([
  [200, '{"version":"1.3.10"}', ['Quorvex Studio 1.3.10 is available\nYou are running version 1.3.3. ']],
  [200, '{"version":"1.4.0","notes":"Faster"}', ['Quorvex Studio 1.4.0 is available\nFaster']],
  [200, '{"version":"1.3.3.0"}', []],
  [200, '{"version":2}', []],
  [200, '<html>', []],
  [302, '{"version":"9.0.0"}', []],
  [503, '', []],
])('an answer of %s with %s', async (status, body, offers) => {
  answer = { status, body };
  platform.pressedButton = 1;
  await checkAppUpdate('1.3.3');
  expect(platform.shown).toEqual(offers.map((offer) => expect.stringContaining(offer)));
});

test('"Download Update" opens the download page', async () => {
  answer = { status: 200, body: '{"version":"2.0.0"}' };
  await checkAppUpdate('1.3.3');
  expect(platform.shown.at(-1)).toBe('browser: https://quorvex.example/download');
});
