import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import * as files from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  CODE_MODE_HOST_STUB,
  CODEX_STUB,
  CODEX_VERSION,
  codexAssets,
} from '../../../peers/shared/cli-stubs.ts';
import type { Fault } from '../../../peers/shared/faults.ts';
import { archiveOf } from '../../../peers/site/archive.ts';
import { type RunningPeers, startPeers } from '../../../peers/start.ts';
import type { InstallProgress } from '../../src/js/core/bridge.ts';
import { type LocalServer, serve } from '../testing/local-server.ts';
import { newFolder } from '../testing/new-folder.ts';
import { changeCliFolder } from './cli-installs.ts';
import { downloadCodexBinary, getStatus, init, updateCodexBinary } from './codex-manager.ts';
import { getAssetNames } from './codex-release.ts';

vi.mock('node:fs/promises', { spy: true });

const RELEASE = 'GET /repos/openai/codex/releases/latest';
const DOWNLOAD = 'GET /downloads/:name';
const [MAIN, CODE_MODE_HOST] = codexAssets();

let peers: RunningPeers;
let userDataPath: string;
let home: string;

beforeAll(async () => {
  peers = await startPeers({ userData: newFolder(), installClis: false });
});
afterAll(() => peers.close());

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  userDataPath = newFolder();
  home = newFolder();
  vi.stubEnv('HOME', home);
  vi.stubEnv('CODEX_HOME', ' ');
  vi.stubEnv('USERPROFILE', home);
  start();
});

afterEach(() => {
  peers.faults.github.length = 0;
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  vi.mocked(files.open).mockReset();
});

/** A new run of the application. */
function start(githubApi = peers.services.githubApi): void {
  init({ userDataPath, githubApi, timing: { retryDelayMs: 1 } });
}

const inFolder = (name: string) => join(userDataPath, 'codex', name);
const read = (name: string) => readFileSync(inFolder(name), 'utf8');

function layOldRelease(): void {
  mkdirSync(inFolder(''));
  for (const name of ['codex', 'codex-code-mode-host']) {
    writeFileSync(inFolder(name), '#!/bin/sh\necho old\n', { mode: 0o755 });
  }
  writeFileSync(inFolder('version.json'), '{"version":"old"}');
}

async function install(): Promise<InstallProgress[]> {
  const events: InstallProgress[] = [];
  await changeCliFolder('codex', () => downloadCodexBinary((progress) => events.push(progress)));
  return events;
}

const update = () => changeCliFolder('codex', updateCodexBinary);

describe('an install', () => {
  test('brings both programs of the release, and their record last', async () => {
    expect(await install()).toEqual([
      { percent: 0, status: 'downloading' },
      { percent: 30, status: 'downloading' },
      { percent: 90, status: 'downloading' },
      { percent: 94, status: 'verifying' },
      { percent: 100, status: 'complete' },
    ]);
    expect(readdirSync(inFolder('')).sort()).toEqual(['codex', 'codex-code-mode-host', 'version.json']);
    expect([read('codex'), read('codex-code-mode-host')]).toEqual([CODEX_STUB, CODE_MODE_HOST_STUB]);
    expect(statSync(inFolder('codex')).mode & 0o777).toBe(0o755);
    expect(JSON.parse(read('version.json'))).toEqual({
      version: CODEX_VERSION,
      asset: MAIN,
      downloadedAt: expect.stringMatching(/^\d{4}-.*Z$/),
      runtimeAssets: [MAIN, CODE_MODE_HOST],
    });

    expect(await update()).toBe(false);
    rmSync(inFolder('codex'));
    expect(await update()).toBe(true);
  });

  test.each<[string, Fault[], RegExp]>([
    ['no release', [{ route: RELEASE, effect: 'answer', status: 403 }], /^HTTP 403 fetching http:/],
    [
      'a page',
      [{ route: RELEASE, effect: 'answer', status: 200, body: '<html>' }],
      /^Invalid JSON from http:/,
    ],
    [
      'a release without the program',
      [{ route: RELEASE, effect: 'fields', set: { assets: [] } }],
      new RegExp(`^Codex release asset not found for ${MAIN}$`),
    ],
    [
      'other bytes for the second program',
      [
        { route: DOWNLOAD, effect: 'delay', ms: 0, times: 1 },
        { route: DOWNLOAD, effect: 'answer', status: 200, body: 'something else' },
      ],
      /^Codex checksum verification failed$/,
    ],
    ['a line that always breaks', [{ route: DOWNLOAD, effect: 'cut', bytes: 30 }], /ECONNRESET/],
  ])('that gets %s leaves the former release as it was', async (_, faults, error) => {
    layOldRelease();
    peers.faults.github.push(...faults);
    await expect(install()).rejects.toThrow(error);
    expect(readdirSync(inFolder('')).sort()).toEqual(['codex', 'codex-code-mode-host', 'version.json']);
    expect([read('codex'), read('codex-code-mode-host')].join()).not.toMatch(/Stand-in/);
    expect(await getStatus()).toMatchObject({ installed: true, version: 'old' });

    peers.faults.github.length = 0;
    start();
    expect(await update()).toBe(true);
  });

  test('waits for a virus scanner that looks into each new program', async () => {
    const { open } = await vi.importActual<typeof files>('node:fs/promises');
    const seen = new Set<unknown>();
    vi.mocked(files.open).mockImplementation(async (path, flags) => {
      if (flags !== 'r+' || seen.has(path)) return open(path, flags);
      seen.add(path);
      throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
    });
    await install();
    expect([seen.size, read('codex')]).toEqual([2, CODEX_STUB]);
  });

  test('that was cut off by a crash does not keep the helper waiting', async () => {
    layOldRelease();
    const unfinished = inFolder(`${MAIN}.tmp`);
    writeFileSync(unfinished, '');
    start();
    await vi.waitFor(() => expect(existsSync(unfinished)).toBe(false));
    expect(read('codex')).toContain('old');
  });
});

describe('a release', () => {
  let github: LocalServer;
  let assets: object[];
  let archive: Buffer;

  beforeEach(async () => {
    github = await serve(({ url }, response) => {
      response.end(url === '/main' ? archive : JSON.stringify({ tag_name: 'v1', assets }));
    });
    start(github.url);
  });
  afterEach(() => github.close());

  test('without a code-mode host and without a digest is installed, and its record says so', async () => {
    archive = archiveOf('codex-of-another-name', CODEX_STUB);
    assets = [{ name: MAIN, browser_download_url: `${github.url}/main`, digest: 'sha256: ' }];
    expect((await install()).map((event) => 'percent' in event && event.percent)).toEqual([0, 90, 94, 100]);
    expect(read('codex')).toBe(CODEX_STUB);
    expect(JSON.parse(read('version.json'))).toMatchObject({ runtimeAssets: [MAIN] });
  });

  test.each(['codex', 'codex-manifest.json', 'codex-sources.tar.gz'])(
    'that holds only %s leaves the working program alone',
    async (name) => {
      layOldRelease();
      archive = archiveOf(name, CODEX_STUB);
      assets = [{ name: MAIN, browser_download_url: `${github.url}/main` }];
      await expect(install()).rejects.toThrow('Downloaded archive did not contain expected codex binary');
      expect(read('codex')).toContain('old');
    },
  );
});

test.each([
  ['win32', 'x64', 'codex-x86_64-pc-windows-msvc.exe'],
  ['darwin', 'arm64', 'codex-aarch64-apple-darwin.tar.gz'],
  ['linux', 'ia32', 'codex-x86_64-unknown-linux-musl.tar.gz'],
] as const)('%s on %s gets %s', (platform, arch, name) => {
  expect(getAssetNames(platform, arch)).toEqual({
    main: name,
    codeModeHost: name.replace('codex-', 'codex-code-mode-host-'),
  });
});

describe('the status', () => {
  const token = (claims: object) => `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.x`;

  function signIn(auth: unknown): string {
    const authPath = join(home, '.codex/auth.json');
    mkdirSync(join(home, '.codex'), { recursive: true });
    writeFileSync(authPath, typeof auth === 'string' ? auth : JSON.stringify(auth));
    return authPath;
  }

  test('names the account as long as the CLI is signed in', async () => {
    const authPath = signIn({
      tokens: {
        id_token: token({ email: 'ä@example.com' }),
        access_token: token({
          'https://api.openai.com/auth': { chatgpt_plan_type: ' ProLite ', chatgpt_account_id: 'acc-1' },
        }),
      },
      last_refresh: '2026-01-02',
    });
    const nobody = { accountPlanRaw: null, accountPlan: null, accountEmail: null, accountId: null };
    const signedOut = { authenticated: false, ...nobody, authPath, lastRefresh: null };
    expect(await getStatus()).toEqual({ installed: false, version: null, testOutput: null, ...signedOut });

    await install();
    expect(await getStatus()).toEqual({
      installed: true,
      version: CODEX_VERSION,
      authenticated: true,
      testOutput: null,
      accountPlanRaw: 'prolite',
      accountPlan: 'Pro Lite',
      accountEmail: 'ä@example.com',
      accountId: 'acc-1',
      authPath,
      lastRefresh: '2026-01-02',
    });

    writeFileSync(inFolder('signed-out'), '');
    expect(await getStatus()).toMatchObject({ testOutput: 'Not logged in', ...signedOut });
  });

  test('after an install is that of the new release, also when the former one still answers', async () => {
    layOldRelease();
    writeFileSync(inFolder('codex'), '#!/bin/sh\nsleep 1\n');
    const earlier = getStatus();
    await install();
    expect(await getStatus()).toMatchObject({ version: CODEX_VERSION });
    expect(await earlier).toMatchObject({ version: 'old' });
  });

  test('passes over a damaged sign-in file without a word of its content', async () => {
    signIn('{"tokens": {"id_token": secret');
    expect(await getStatus()).toMatchObject({ authPath: null });
    expect(JSON.stringify(vi.mocked(console.warn).mock.calls)).toMatch(
      /^(?=.*Failed to read Codex)(?!.*secret)/,
    );
  });
});
