import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import * as files from 'node:fs/promises';
import https from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCertificate } from '../../../peers/certificate.ts';
import { type LocalServer, serve } from '../testing/local-server.ts';
import { formatNetworkError, getPluginStatus, init, installPlugin } from './plugin.ts';
import { computeComparablePluginHash } from './plugin-source.ts';

vi.mock('node:fs/promises', { spy: true });

const SOURCE = '\nprint("plugin")';
const HASH = computeComparablePluginHash(SOURCE);

/** What the site answers: a text, or a status. */
type Answers = Record<string, string | number>;

let site: LocalServer;
let answers: Answers;
let asked: string[];
let folder: string;
let pluginPath: string;

beforeEach(async () => {
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  folder = mkdtempSync(join(tmpdir(), 'quorvex-plugin-'));
  pluginPath = join(folder, 'Roblox/Plugins/QuorvexPlugin.lua');
  answers = {
    '/plugin/version': JSON.stringify({ version: '2.4', hash: HASH }),
    '/plugin/StudioPlugin.lua': SOURCE,
  };
  asked = [];
  site = await serve(answer);
  setUp(site);
});

afterEach(async () => {
  await site.close();
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
  vi.mocked(files.readFile).mockReset();
});

const answer: Parameters<typeof serve>[0] = ({ url = '' }, response) => {
  asked.push(url);
  const body = answers[url] ?? 404;
  if (typeof body === 'number') response.writeHead(body).end();
  else response.end(body);
};

function setUp({ url }: LocalServer): void {
  const pluginsFolder = join(folder, 'Roblox/Plugins');
  init({ userDataPath: folder, siteUrl: url, pluginsFolder, retryDelayMs: 1 });
}

test('a virus scanner that looks into each new file for a moment costs neither the key nor the plugin', async () => {
  writeFileSync(join(folder, 'quorvex-plugin-bootstrap.json'), '{"apiKey": "qvx_key"}');
  const { readFile } = await vi.importActual<typeof files>('node:fs/promises');
  const seen = new Set<unknown>();
  vi.mocked(files.readFile).mockImplementation(async (path, options) => {
    if (seen.has(path)) return readFile(path, options);
    seen.add(path);
    throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
  });
  expect(await installPlugin()).toMatchObject({ success: true });
  expect(readFileSync(pluginPath, 'utf8')).toContain('qvx_key');
  expect(seen.size).toBe(2);
});

test('the plugin is installed with the key of the account and counts as current until a newer one is out', async () => {
  expect(await getPluginStatus()).toEqual({ installed: false });
  writeFileSync(join(folder, 'quorvex-plugin-bootstrap.json'), '{"apiKey": " qvx_key "}');

  expect(await installPlugin()).toEqual({ success: true, version: '2.4', hash: HASH, path: pluginPath });
  expect(readFileSync(pluginPath, 'utf8')).toMatch(
    /"Quorvex_Identifier", "qvx_key"\) end \nprint\("plugin"\)$/,
  );
  const current = {
    installed: true,
    localHash: HASH,
    localVersion: HASH,
    latestHash: HASH,
    latestVersion: '2.4',
    updateAvailable: false,
  };
  asked = [];
  expect(await Promise.all([getPluginStatus(), getPluginStatus()])).toEqual([current, current]);
  expect(asked).toEqual(['/plugin/version']);

  answers['/plugin/version'] = '{"version": "2.5"}';
  expect(await getPluginStatus()).toMatchObject({ latestHash: '2.5', updateAvailable: true });
  answers['/plugin/version'] = '{}';
  const nothingNamed = { latestHash: null, latestVersion: null, updateAvailable: false };
  expect(await getPluginStatus()).toMatchObject(nothingNamed);
  answers['/plugin/version'] = 404;
  expect(Object.keys(await getPluginStatus())).toEqual(['installed', 'localHash', 'localVersion']);
});

test.each<[string, Answers, RegExp, number]>([
  ['other bytes than announced', { '/plugin/StudioPlugin.lua': 'x' }, /^Downloaded plugin hash mismatch/, 2],
  ['no version record', { '/plugin/version': 404 }, /^HTTP 404 fetching http:.*\/plugin\/version$/, 1],
  ['an error that may pass', { '/plugin/version': 503 }, /^HTTP 503 fetching/, 3],
  ['a page in place of the record', { '/plugin/version': '<html>' }, /^Invalid JSON from http:/, 1],
])('a site that sends %s leaves the installed plugin alone', async (_, wrong, error, requests) => {
  await installPlugin();
  const installed = readFileSync(pluginPath);
  asked = [];
  Object.assign(answers, wrong);
  expect(await installPlugin()).toEqual({ success: false, error: expect.stringMatching(error) });
  expect(asked).toHaveLength(requests);
  expect(readFileSync(pluginPath)).toEqual(installed);
});

test.each([
  ['/files/plugin.lua', '/files/plugin.lua'],
  ['  ', '/plugin/StudioPlugin.lua'],
  ['http://[', '/plugin/StudioPlugin.lua'],
])('the download address %j leads to %s', async (address, path) => {
  answers['/plugin/version'] = JSON.stringify({ download_url: address });
  answers[path] = SOURCE;
  expect(await installPlugin()).toMatchObject({ success: true, version: HASH });
  expect(asked.at(-1)).toBe(path);
});

test('a site on https never leads to a source on plain http', async () => {
  const certificate = createCertificate();
  https.globalAgent.options.ca = certificate.cert;
  const secure = await serve(answer, certificate);
  try {
    setUp(secure);
    answers['/plugin/version'] = JSON.stringify({ download_url: `${site.url}/plugin/StudioPlugin.lua` });
    expect(await installPlugin()).toMatchObject({
      success: false,
      error: expect.stringContaining('only https:'),
    });
    expect(existsSync(pluginPath)).toBe(false);
  } finally {
    delete https.globalAgent.options.ca;
    await secure.close();
  }
});

test('a failure is told with its causes, each once', () => {
  const cause = new Error('connect failed', { cause: new Error('fetch failed') });
  expect(formatNetworkError(new Error('fetch failed', { cause }))).toBe('fetch failed - connect failed');
  expect(formatNetworkError(new Error(' '))).toBe('Unknown network error');
});
