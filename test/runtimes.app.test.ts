/** The agent CLIs as a whole run meets them: updates at the start, a host that dies, a page that goes on asking. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { CLAUDE_VERSION, CODEX_VERSION, codexAssets } from '../peers/shared/cli-stubs.ts';
import { type AppRun, prepareRun, startRun } from './app-kit.ts';
import { findProcesses } from './processes.ts';
import { say } from './turn-steps.ts';

const CLAUDE_PROGRAM = 'GET /claude-code-releases/:version/:platform/:file';
const [CODEX_ASSET] = codexAssets();

let run: AppRun;

const inClis = (path: string) => join(run.userData, path);
const read = (path: string) => readFileSync(inClis(path), 'utf8');

afterEach(() => run?.close());

/** Both CLIs are there, in a version that the start updates. */
async function prepareOldClis(): Promise<void> {
  run = await prepareRun({ installClis: false, signedIn: false, until: 'page' });
  // The sign-in files of whoever runs the tests would answer for the stand-ins.
  Object.assign(run.env, { HOME: join(run.userData, 'home'), CODEX_HOME: '', ANTHROPIC_API_KEY: '' });
  mkdirSync(join(run.userData, 'home'));
  for (const cli of ['claude', 'codex']) {
    mkdirSync(inClis(cli));
    writeFileSync(inClis(`${cli}/${cli}`), '#!/bin/sh\necho old\n', { mode: 0o755 });
    writeFileSync(inClis(`${cli}/version.json`), '{"version":"old"}');
  }
}

test('a host that dies during its updates leaves both CLIs working', async () => {
  await prepareOldClis();
  run.peers.faults.claude.push({ route: CLAUDE_PROGRAM, effect: 'stall', bytes: 20 });
  run.peers.faults.github.push({ route: 'GET /downloads/:name', effect: 'stall', bytes: 20 });
  await run.start();
  await vi.waitFor(() => expect(read('claude/claude.tmp')).toHaveLength(20));
  const status = 'Promise.all([shellBridge.getClaudeCliStatus(), shellBridge.getCodexCliStatus()])';
  const working = { installed: true, version: 'old', authenticated: true };
  expect(await run.page.evaluate(status)).toMatchObject([working, working]);

  await run.kill();
  expect([read('claude/claude'), read('codex/codex')].join()).toBe(
    '#!/bin/sh\necho old\n,#!/bin/sh\necho old\n',
  );
});

test('an install that the user wants during an update waits for it and goes on', async () => {
  await prepareOldClis();
  // A host that died during an update has left it; the helper's own installer waits while it is there.
  writeFileSync(inClis(`codex/${CODEX_ASSET}.tmp`), '');
  run.peers.faults.claude.push({ route: CLAUDE_PROGRAM, effect: 'delay', ms: 2000, times: 1 });
  await run.start();
  await vi.waitFor(() => expect(run.application.log()).toContain('Claude CLI update available: old'));
  const install = `new Promise((resolve) => {
    const steps = [];
    shellBridge.onClaudeInstallProgress(({ status }) => steps.push(status));
    shellBridge.installClaudeCli().then((result) => resolve([result.success, steps.at(-1)]));
  })`;
  expect(await run.page.evaluate(install)).toEqual([true, 'complete']);
  const steps = run.application.log().match(/Downloading Claude CLI|Claude CLI downloaded/g);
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
  run = await startRun({ signedIn: false, until: 'page' });
  writeFileSync(inClis('codex/codex'), '#!/bin/sh\nsleep 2\n');
  const race = `Promise.race([
    shellBridge.getCodexCliStatus().then(() => 'status'),
    shellBridge.isDirectory('/').then(() => 'folder'),
  ])`;
  expect(await run.page.evaluate(race)).toBe('folder');
});

test("the user's own Claude key reaches the next helper, and no log", async () => {
  run = await startRun({ signedIn: false, until: 'page' });
  expect(await run.page.evaluate('shellBridge.saveApiKeyAuth("sk-of-the-user")')).toEqual({ success: true });
  const findHelper = () =>
    findProcesses('ANTHROPIC_API_KEY=sk-of-the-user').find(({ command }) =>
      command.includes('quorvex-infra'),
    );
  expect(findHelper()).toBeUndefined();
  const current = findProcesses(run.userData).find(({ command }) => command.includes('quorvex-infra'));
  process.kill(Number(current?.pid), 'SIGKILL');
  await vi.waitFor(() => expect(findHelper()).toBeDefined());
  expect(run.application.log()).not.toContain('sk-of-the-user');
});

test('the first prompt on Quorvex Credits has the runtime installed, and is answered', async () => {
  // The start tries the install in the background; this leaves it to the first prompt.
  const refusal = { route: 'POST /setup/install-codex', effect: 'answer', status: 500, times: 1 } as const;
  const turns = [{ prompt: 'gem', steps: [say('Gems too.')] }];
  run = await startRun({ switches: { pace: 50, turns, faults: [refusal] }, installClis: false });
  await run.page.waitForFunction('!app.setupFlow.getCodexCliBackgroundInstallPromise()');
  const isInstalled = () =>
    run.page.evaluate('shellBridge.getCodexCliStatus().then((status) => status.installed)');
  expect(await isInstalled()).toBe(false);
  await run.ask('a gem');
  await run.waitForText('Gems too.');
  expect(await isInstalled()).toBe(true);
});
