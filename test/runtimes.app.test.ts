/** The agent CLIs as a whole run meets them: updates at the start, a host that dies, a page that goes on asking. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { CLAUDE_VERSION, CODEX_VERSION, codexAssets } from '../peers/shared/cli-stubs.ts';
import { type RunningPeers, startPeers } from '../peers/start.ts';
import { type Application, startApplication } from './application.ts';
import { findProcesses } from './processes.ts';

const CLAUDE_PROGRAM = 'GET /claude-code-releases/:version/:platform/:file';
const [CODEX_ASSET] = codexAssets();

let userData: string;
let peers: RunningPeers;
let application: Application;
let page: Page;

async function start(): Promise<void> {
  // The sign-in files of whoever runs the tests would answer for the stand-ins.
  const env = { HOME: join(userData, 'home'), CODEX_HOME: '', ANTHROPIC_API_KEY: '' };
  application = startApplication({ userData, services: peers.services, env });
  page = await application.page();
  await page.waitForFunction('typeof shellBridge === "object"');
}

const inClis = (path: string) => join(userData, path);
const read = (path: string) => readFileSync(inClis(path), 'utf8');
const endAll = () => {
  for (const { pid } of findProcesses(userData)) process.kill(pid, 'SIGKILL');
};

beforeAll(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-runtimes-'));
  peers = await startPeers({ userData, installClis: false });
  mkdirSync(join(userData, 'home'));
  for (const cli of ['claude', 'codex']) {
    mkdirSync(inClis(cli));
    writeFileSync(inClis(`${cli}/${cli}`), '#!/bin/sh\necho old\n', { mode: 0o755 });
    writeFileSync(inClis(`${cli}/version.json`), '{"version":"old"}');
  }
});

afterAll(async () => {
  endAll();
  await peers.close();
  await rm(userData, { recursive: true, force: true });
});

test('a host that dies during its updates leaves both CLIs working', async () => {
  peers.faults.claude.push({ route: CLAUDE_PROGRAM, effect: 'stall', bytes: 20 });
  peers.faults.github.push({ route: 'GET /downloads/:name', effect: 'stall', bytes: 20 });
  await start();
  await vi.waitFor(() => expect(read('claude/claude.tmp')).toHaveLength(20));
  const status = 'Promise.all([shellBridge.getClaudeCliStatus(), shellBridge.getCodexCliStatus()])';
  const working = { installed: true, version: 'old', authenticated: true };
  expect(await page.evaluate(status)).toMatchObject([working, working]);

  endAll();
  await application.ended;
  expect([read('claude/claude'), read('codex/codex')].join()).toBe(
    '#!/bin/sh\necho old\n,#!/bin/sh\necho old\n',
  );
  // As a later moment of the update would have left it; the helper's own installer waits while it is there.
  writeFileSync(inClis(`codex/${CODEX_ASSET}.tmp`), '');
});

test('an install that the user wants during an update waits for it and goes on', async () => {
  peers.faults.github.length = 0;
  peers.faults.claude.length = 0;
  peers.faults.claude.push({ route: CLAUDE_PROGRAM, effect: 'delay', ms: 2000, times: 1 });
  await start();
  await vi.waitFor(() => expect(application.log()).toContain('Claude CLI update available: old'));
  const install = `new Promise((resolve) => {
    const steps = [];
    shellBridge.onClaudeInstallProgress(({ status }) => steps.push(status));
    shellBridge.installClaudeCli().then((result) => resolve([result.success, steps.at(-1)]));
  })`;
  expect(await page.evaluate(install)).toEqual([true, 'complete']);
  const steps = application.log().match(/Downloading Claude CLI|Claude CLI downloaded/g);
  expect(steps).toEqual([
    'Downloading Claude CLI',
    'Claude CLI downloaded',
    'Downloading Claude CLI',
    'Claude CLI downloaded',
  ]);
  expect(JSON.parse(read('claude/version.json')).version).toBe(CLAUDE_VERSION);
  await vi.waitFor(() => expect(JSON.parse(read('codex/version.json')).version).toBe(CODEX_VERSION));
  await vi.waitFor(() => expect(existsSync(inClis(`codex/${CODEX_ASSET}.tmp`))).toBe(false));
});

test('a CLI that takes its time keeps nobody else waiting', async () => {
  writeFileSync(inClis('codex/codex'), '#!/bin/sh\nsleep 2\n');
  const race = `Promise.race([
    shellBridge.getCodexCliStatus().then(() => 'status'),
    shellBridge.isDirectory('/').then(() => 'folder'),
  ])`;
  expect(await page.evaluate(race)).toBe('folder');
});

test("the user's own Claude key reaches the next helper, and no log", async () => {
  expect(await page.evaluate('shellBridge.saveApiKeyAuth("sk-of-the-user")')).toEqual({ success: true });
  const findHelper = () =>
    findProcesses('ANTHROPIC_API_KEY=sk-of-the-user').find(({ command }) =>
      command.includes('quorvex-infra'),
    );
  expect(findHelper()).toBeUndefined();
  const current = findProcesses(userData).find(({ command }) => command.includes('quorvex-infra'));
  process.kill(Number(current?.pid), 'SIGKILL');
  await vi.waitFor(() => expect(findHelper()).toBeDefined());
  expect(application.log()).not.toContain('sk-of-the-user');
});
