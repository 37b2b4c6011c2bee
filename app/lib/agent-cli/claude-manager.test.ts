import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { CLAUDE_STUB, CLAUDE_VERSION } from '../../../peers/shared/cli-stubs.ts';
import type { Fault } from '../../../peers/shared/faults.ts';
import { type RunningPeers, startPeers } from '../../../peers/start.ts';
import type { InstallProgress } from '../../src/js/core/bridge.ts';
import * as secrets from '../system/secrets.ts';
import { newFolder } from '../testing/new-folder.ts';
import { createTestPlatform } from '../testing/test-platform.ts';
import { getPlatformKey } from './claude-distribution.ts';
import {
  acceptChecksumMismatch,
  downloadClaudeBinary,
  getClaudeBinaryPath,
  getSavedApiKey,
  getStatus,
  init,
  saveApiKey,
  updateClaudeBinary,
} from './claude-manager.ts';
import { changeCliFolder } from './cli-installs.ts';

const MANIFEST = 'GET /claude-code-releases/:version/manifest.json';
const PROGRAM = 'GET /claude-code-releases/:version/:platform/:file';

let peers: RunningPeers;
let userDataPath: string;
let home: string;
let program: string;

beforeAll(async () => {
  peers = await startPeers({ userData: newFolder(), installClis: false });
});
afterAll(() => peers.close());

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  userDataPath = newFolder();
  home = newFolder();
  vi.stubEnv('HOME', home);
  const { safeStorage } = createTestPlatform(userDataPath);
  secrets.init({ userDataPath, safeStorage, ready: Promise.resolve() });
  start();
  program = getClaudeBinaryPath();
});

afterEach(() => {
  peers.faults.claude.length = 0;
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

function start(): void {
  init({
    userDataPath,
    installScriptUrl: peers.services.claudeInstallScript,
    fallbackGcsBase: peers.services.claudeDownloadBase,
    timing: { retryDelayMs: 1, stallTimeoutMs: 300 },
  });
}

const inFolder = (name: string) => join(userDataPath, 'claude', name);

/** An earlier version that is installed and works. */
function layProgram(script = '#!/bin/sh\necho old\n'): void {
  mkdirSync(inFolder(''), { recursive: true });
  writeFileSync(program, script, { mode: 0o755 });
  writeFileSync(inFolder('version.json'), '{"version":"1.0"}');
}

describe('an install', () => {
  test('brings the current version, once', async () => {
    layProgram();
    const events: InstallProgress[] = [];
    expect(await downloadClaudeBinary((progress) => events.push(progress))).toBe(program);
    expect(events).toEqual([
      { percent: 0, status: 'downloading' },
      { percent: 90, status: 'downloading' },
      { percent: 90, status: 'verifying' },
      { percent: 100, status: 'complete' },
    ]);
    expect(readFileSync(program, 'utf8')).toBe(CLAUDE_STUB);
    expect(statSync(program).mode & 0o777).toBe(0o755);
    expect(await getStatus()).toMatchObject({ installed: true, version: CLAUDE_VERSION });

    expect(await updateClaudeBinary()).toBe(false);
    rmSync(program);
    expect(await updateClaudeBinary()).toBe(true);
    expect(existsSync(program)).toBe(true);
  });

  test('survives lines that break or fall silent', async () => {
    peers.faults.claude.push(
      { route: PROGRAM, effect: 'cut', bytes: 10, times: 1 },
      { route: PROGRAM, effect: 'stall', bytes: 10, times: 1 },
    );
    const events: InstallProgress[] = [];
    await downloadClaudeBinary((progress) => events.push(progress));
    expect(events.filter(({ status }) => status === 'retrying')).toEqual([
      { status: 'retrying', attempt: 2, maxAttempts: 3, message: expect.stringContaining('ECONNRESET') },
      {
        status: 'retrying',
        attempt: 3,
        maxAttempts: 3,
        message: 'Download stalled — no data received for 0.3 seconds',
      },
    ]);
    expect(readFileSync(program, 'utf8')).toBe(CLAUDE_STUB);
  });

  const redirect = {
    effect: 'answer',
    headers: { Location: '/claude-code-releases/1/linux-x64/x' },
  } as const;
  test.each<[Fault, RegExp, number]>([
    [{ route: PROGRAM, effect: 'answer', status: 503 }, /^HTTP 503 downloading http:/, 3],
    [{ route: PROGRAM, effect: 'answer', status: 404 }, /^HTTP 404 downloading http:/, 1],
    [{ route: PROGRAM, ...redirect, status: 302 }, /^Too many redirects downloading http:/, 1],
    [{ route: PROGRAM, ...redirect, status: 307 }, /^HTTP 307 downloading http:/, 1],
    [
      { route: PROGRAM, effect: 'headers', headers: { 'content-type': 'text/html; charset=utf-8' } },
      /^Received HTML instead of binary$/,
      1,
    ],
    [
      { route: MANIFEST, effect: 'fields', set: { platforms: {} } },
      /^Platform \S+ not found in manifest$/,
      0,
    ],
    [{ route: MANIFEST, effect: 'bad-gateway' }, /^HTTP 502 fetching http:/, 0],
  ])('that meets %j fails and leaves the former one working', async (fault, error, attempts) => {
    layProgram();
    peers.faults.claude.push(fault);
    const events: InstallProgress[] = [];
    await expect(downloadClaudeBinary((progress) => events.push(progress))).rejects.toThrow(error);
    expect(events.filter(({ status }) => status === 'retrying')).toHaveLength(Math.max(0, attempts - 1));
    expect(readFileSync(program, 'utf8')).toContain('old');
    expect(existsSync(`${program}.tmp`)).toBe(false);
    expect(await getStatus()).toMatchObject({ installed: true, version: '1.0' });

    peers.faults.claude.length = 0;
    expect(await updateClaudeBinary()).toBe(true);
  });

  test('uses the fallback address only as long as the install script names none', async () => {
    const script = 'GET /install.ps1';
    peers.faults.claude.push({ route: script, effect: 'answer', status: 200, body: 'Write-Host', times: 1 });
    peers.faults.claude.push({ route: script, effect: 'answer', status: 500, times: 1 });
    await downloadClaudeBinary();
    expect(console.log).not.toHaveBeenCalledWith(expect.stringContaining('Discovered'), expect.anything());
    await downloadClaudeBinary();
    expect(console.log).toHaveBeenCalledWith(
      expect.stringContaining('Discovered'),
      peers.services.claudeDownloadBase,
    );
  });
});

test('a download with another checksum waits for the word of the user', async () => {
  layProgram();
  const platforms = { [getPlatformKey() ?? '']: { checksum: 'f00' } };
  peers.faults.claude.push({ route: MANIFEST, effect: 'fields', set: { platforms } });
  await expect(downloadClaudeBinary()).rejects.toThrow(/^CHECKSUM_MISMATCH$/);
  expect(readFileSync(program, 'utf8')).toContain('old');

  expect(await acceptChecksumMismatch()).toBe(program);
  expect(readFileSync(program, 'utf8')).toBe(CLAUDE_STUB);
  expect(await getStatus()).toMatchObject({ version: CLAUDE_VERSION });
  const nothingPending = 'No pending checksum mismatch to accept';
  await expect(acceptChecksumMismatch()).rejects.toThrow(nothingPending);

  const install = changeCliFolder('claude', () => downloadClaudeBinary());
  // The install's mismatch is still to come: nobody has seen it yet.
  await expect(acceptChecksumMismatch()).rejects.toThrow(nothingPending);
  await expect(install).rejects.toThrow();
  rmSync(`${program}.tmp`);
  await expect(acceptChecksumMismatch()).rejects.toThrow('Downloaded binary no longer exists');
  await expect(acceptChecksumMismatch()).rejects.toThrow(nothingPending);
});

describe('the status', () => {
  const runs = () => readFileSync(inFolder('runs'), 'utf8').split('\n').length - 1;

  test('tests the sign-in once for all who ask, and again when it may have changed', async () => {
    vi.useFakeTimers({ toFake: ['Date'] });
    try {
      layProgram('#!/bin/sh\necho "$2" >> "$(dirname "$0")/runs"\necho "Please log in" >&2\nexit 1\n');
      const answers = await Promise.all([getStatus(), getStatus()]);
      const signedOut = {
        installed: true,
        version: '1.0',
        authenticated: false,
        needsGitBash: false,
        testOutput: 'Please log in',
      };
      expect(answers).toEqual([signedOut, signedOut]);
      await getStatus();
      expect(readFileSync(inFolder('runs'), 'utf8')).toBe('Reply with just OK\n');
      expect(await getStatus(true)).toEqual(signedOut);
      expect(runs()).toBe(2);

      vi.advanceTimersByTime(5000);
      layProgram('#!/bin/sh\necho >> "$(dirname "$0")/runs"\n');
      expect(await getStatus()).toMatchObject({ authenticated: true, testOutput: null });
      expect(runs()).toBe(3);
      // A new run of the application trusts the last test for a month.
      start();
      await getStatus();
      vi.advanceTimersByTime(31 * 24 * 60 * 60 * 1000);
      expect(runs()).toBe(3);
      await getStatus();
      expect(runs()).toBe(4);
    } finally {
      vi.useRealTimers();
    }
  });

  test('needs no test where the CLI has left its credentials', async () => {
    mkdirSync(join(home, '.claude'));
    writeFileSync(join(home, '.claude/.credentials.json'), '{}');
    expect(await getStatus()).toMatchObject({ installed: false, authenticated: true });
  });
});

describe("the user's own key", () => {
  const settings = () => join(home, '.claude.json');

  test('counts as a sign-in and reaches Claude Code in its own settings', async () => {
    writeFileSync(join(home, 'dotfiles.json'), '{"theme": "dark", "apiKey": "old"}', { mode: 0o640 });
    symlinkSync(join(home, 'dotfiles.json'), settings());
    expect(await getStatus()).toMatchObject({ authenticated: false });

    await saveApiKey(' sk-secret ');
    expect(await getStatus()).toMatchObject({ authenticated: true });
    expect(await getSavedApiKey()).toBe('sk-secret');
    expect(JSON.parse(readFileSync(join(home, 'dotfiles.json'), 'utf8'))).toEqual({
      theme: 'dark',
      apiKey: ' sk-secret ',
    });
    expect(statSync(settings()).mode & 0o777).toBe(0o640);
    expect(await secrets.readSecrets()).toEqual({ persistent: true, secrets: {} });
  });

  test('follows a link to settings that do not exist yet', async () => {
    symlinkSync('dotfiles.json', settings());
    await saveApiKey('sk-secret');
    expect(readFileSync(join(home, 'dotfiles.json'), 'utf8')).toContain('sk-secret');
    expect(lstatSync(settings()).isSymbolicLink()).toBe(true);
  });

  test('is saved even when those settings can be neither read nor told to the log', async () => {
    writeFileSync(settings(), 'sk-other {');
    await saveApiKey('sk-secret');
    expect(await getSavedApiKey()).toBe('sk-secret');
    expect(readFileSync(settings(), 'utf8')).toBe('sk-other {');
    expect(JSON.stringify(vi.mocked(console.error).mock.calls)).toMatch(/^(?=.*claude\.json)(?!.*sk-)/);
  });

  test('moves from the plain file of earlier versions to the protected storage', async () => {
    mkdirSync(inFolder(''));
    writeFileSync(inFolder('api-key'), 'sk-plain\n');
    expect(await Promise.all([getSavedApiKey(), getSavedApiKey()])).toEqual(['sk-plain', 'sk-plain']);
    expect(existsSync(inFolder('api-key'))).toBe(false);
    expect(await getSavedApiKey()).toBe('sk-plain');
  });

  test('stays in that file where no protected storage could keep it', async () => {
    const { safeStorage } = createTestPlatform(userDataPath);
    const none = { ...safeStorage, isEncryptionAvailable: () => false };
    secrets.init({ userDataPath, safeStorage: none, ready: Promise.resolve() });
    mkdirSync(inFolder(''));
    writeFileSync(inFolder('api-key'), 'sk-plain');
    expect(await getSavedApiKey()).toBe('sk-plain');
    expect(existsSync(inFolder('api-key'))).toBe(true);
  });
});
