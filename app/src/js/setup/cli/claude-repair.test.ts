import { afterEach, expect, test, vi } from 'vitest';
import type { SetupResult } from '../../core/contracts/setup.ts';
import {
  claudeCliProbeIndicatesBroken,
  claudeInstallPercent,
  formatClaudeReinstallProgress,
  reinstallClaudeCliViaHelper,
} from './claude-repair.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  [{ installed: false }, true],
  [{ error: 'fork: No such file or directory' }, true],
  [{ output: 'exit status 0xC0000005' }, true],
  [{ output: 'exit status 0xc012' }, false],
  [{ error: 'Not logged in' }, false],
  [{ error: 'exec format error', timed_out: true }, false],
  [{ installed: false, success: true }, false],
])('the probe %j means a broken CLI: %s', (probe, isBroken) => {
  expect(claudeCliProbeIndicatesBroken({ success: false, ...probe })).toBe(isBroken);
});

test.each([
  [
    { stage: 'downloading', bytes_downloaded: 52_428_800, total_bytes: 104_857_600 },
    '50.0 MB / 100.0 MB (50%)',
    55,
  ],
  [{ stage: 'downloading', bytes_downloaded: 30, total_bytes: 10 }, '(100%)', 100],
  [{ stage: 'downloading', bytes_downloaded: 1_048_576, total_bytes: 'many' }, '1.0 MB received', 15],
  [{ stage: 'downloading', bytes_downloaded: -1 }, 'Starting the Claude Code download', 15],
  [{ stage: 'retrying_download' }, '(2/3)', 15],
  [{ stage: 'new', elapsedSeconds: 7 }, '7s elapsed', 5],
])('the progress %j', (progress, text, percent) => {
  expect(formatClaudeReinstallProgress(progress)).toContain(text);
  expect(claudeInstallPercent(progress)).toBe(percent);
});

test.each([
  ['lacks the route', async () => ({ success: false, httpStatus: 405 }), { success: true }],
  ['fails', async () => ({ success: false }), { success: false, error: 'Claude Code reinstall failed' }],
  ['is out of reach', () => Promise.reject(new Error('refused')), { success: false, error: 'refused' }],
])('the host installs only for a helper without the route: one that %s', async (_case, post, result) => {
  vi.stubGlobal('shellBridge', { installClaudeCli: async () => ({ success: true }) });
  expect(await reinstallClaudeCliViaHelper(post)).toMatchObject(result);
});

test('the seconds are counted while the helper is silent, and not after its answer', async () => {
  vi.useFakeTimers();
  const seconds: unknown[] = [];
  const post = () => new Promise<SetupResult>((resolve) => setTimeout(resolve, 2500, { success: true }));
  void reinstallClaudeCliViaHelper(post, {
    onProgress: ({ elapsedSeconds }) => seconds.push(elapsedSeconds),
  });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(seconds).toEqual([0, 1, 2]);
});
