/*
 * Walks a new user through the setup screens, once for each provider, and then starts the
 * application from its script in first-run mode. The two provider tests begin with a profile from
 * newUser and meet at getFirstAnswer, which sends the first message and reads the model's label.
 * Faults are laid in before the step that meets them, and each screen is awaited before the next
 * press, so the order of the calls is the order of the user's way. The last test works without the
 * shared run: it starts and ends its own process and reads that process's output.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import { findFreePort } from '../peers/shared/free-port.ts';
import { type AppRun, startRun } from './app-kit.ts';
import { startApplication } from './application.ts';
import { newUser, signInByBrowser } from './first-run-steps.ts';
import { say } from './turn-steps.ts';

let run: AppRun;

// The last test doesn't set the run, so on its own it comes here with none.
afterEach(() => run?.close());

/**
 * The turn names no prompt, and "hello" gets its answer all the same.
 */
const QUICK: HelperSwitches = { pace: 1, turns: [{ steps: [say('Your first answer.')] }] };

async function waitForScreen(id: string): Promise<void> {
  await run.page.waitForSelector(`#${id}`, { visible: true });
}

/** A reload finds the user where they were. */
async function reloadOn(id: string): Promise<void> {
  // The screen has to be there before the reload, which could otherwise overtake the step that
  // leads to it.
  await waitForScreen(id);
  await run.reload();
  await waitForScreen(id);
}

async function getFirstAnswer(): Promise<void> {
  await run.click('#btn-start-chat');
  await run.send('hello');
  await run.waitForText('Your first answer.');
  const model = await run.page.$eval('#composer-model-label', (label) => label.textContent);
  // Either provider's label will do here; the callers check which provider the chat has.
  expect(model).toMatch(/^(Claude|GPT)/);
}

test('with Codex: from the browser sign-in to the first answer, through reloads and a cut download', async () => {
  // The download breaks off after 150 bytes, once. The install button is pressed a single time
  // below, so the application has to get over the cut without the user.
  const cut = { route: 'POST /setup/install-codex', effect: 'cut', bytes: 150, times: 1 } as const;
  run = await startRun(newUser({ ...QUICK, faults: [cut] }));
  await reloadOn('setup-splash-screen');
  // The window's buttons stay within reach.
  await run.click('#btn-maximize');
  await signInByBrowser(run);

  await reloadOn('setup-install-screen');
  await run.click('#btn-install-claude');
  await reloadOn('setup-auth-screen');
  await run.click('#btn-auth-provider-codex');

  await waitForScreen('plugin-setup-screen');
  const bootstrapFile = join(run.userData, 'quorvex-plugin-bootstrap.json');
  // Written while the screen is already open, so that it is the reload that finds the file and
  // removes it. The removal may come later than the screen, hence the wait.
  await writeFile(bootstrapFile, '{"apiKey":"left by a crash"}');
  await reloadOn('plugin-setup-screen');
  await vi.waitFor(() => expect(existsSync(bootstrapFile)).toBe(false));
  await run.click('#btn-install-plugin-setup');
  await run.click('#btn-close-roblox-studio-setup');
  await getFirstAnswer();
  expect(await run.page.evaluate('app.activeChat.provider')).toBe('codex');

  // Once the setup is done, a reload leads to the chats and not back to a setup screen.
  await run.reload();
  await run.page.waitForSelector('#btn-new-chat', { visible: true });
});

test('with Claude: from a pasted key to the first answer, past an older helper and a wrong checksum', async () => {
  // An older helper doesn't know these three routes and answers 404, and the setup has to go on
  // without them. The list is readonly through "as const", so it is spread into a new array for
  // the switches.
  const faults = [
    { route: 'POST /setup/reinstall-claude', effect: 'answer', status: 404 },
    { route: 'GET /setup/studio-mcp/status', effect: 'answer', status: 404 },
    { route: 'POST /setup/enable-studio-mcp', effect: 'answer', status: 404 },
  ] as const;
  run = await startRun(newUser({ ...QUICK, faults: [...faults] }));
  // The request itself succeeds with a 200, but the body is not the file that the checksum belongs
  // to. It happens once, so the retry button gets the real file.
  run.peers.faults.claude.push({
    route: 'GET /claude-code-releases/:version/:platform/:file',
    effect: 'answer',
    status: 200,
    headers: { 'Content-Type': 'application/octet-stream' },
    body: 'something else',
    times: 1,
  });
  await run.click('#btn-splash-use-key');
  await run.page.type('#input-setup-api-key', run.peers.accountKey);
  await run.page.waitForSelector('#btn-save-setup-api-key:enabled');
  await run.page.keyboard.press('Enter');

  await run.click('#btn-install-provider-claude');
  await run.click('#btn-install-claude');
  await run.click('#btn-checksum-retry');
  await run.click('#btn-auth-provider-claude');
  await run.waitForText('Claude terminal opened.', '#auth-recheck-status');
  // The stub's marker file goes when the sign-in in the terminal is done. Checking again before
  // that could still find the user signed out.
  await vi.waitFor(() => expect(existsSync(join(run.userData, 'claude', 'signed-out'))).toBe(false));
  await run.click('#btn-recheck-auth');

  await run.click('#btn-plugin-already-installed');
  await run.click('#btn-skip-studio-restart-setup');
  await run.click('#btn-complete-advanced-input-setup:enabled');
  await getFirstAnswer();
  expect(await run.page.evaluate('app.activeChat.provider')).toBe('claude');
});

test('the terminal of a first run shows a key that the site takes, its log file none', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'quorvex-first-run-'));
  // Registered at once, so the folder also goes when a later step fails. The retries help with
  // files that a process still holds for a moment.
  onTestFinished(() => rm(userData, { recursive: true, force: true, maxRetries: 5 }));
  const application = startApplication({
    entry: resolve('scripts', 'start.mjs'),
    args: ['--first-run'],
    userData,
    services: {},
    env: { QUORVEX_HELPER_PORT: String(await findFreePort()) },
  });
  try {
    // This start builds the application first.
    await vi.waitFor(() => expect(application.log()).toContain('ws_open'));
    const [, key = ''] = /this key of the local site: (\S+)/.exec(application.log()) ?? [];
    // The lookahead stops before the path of the crash report, which leaves the site's base
    // address.
    const [site] = /http:\S+(?=\/api\/crash-report)/.exec(application.log()) ?? [];
    const answer = await fetch(`${site}/api/ai/credits`, { headers: { Authorization: `Bearer ${key}` } });
    // A 200 shows that the printed key is one that the site accepts, and not just some text of
    // that shape.
    expect(answer.status).toBe(200);
    // The first run makes a folder of its own inside the given one, and its log lies there.
    const [folder = ''] = await readdir(userData);
    const log = await readFile(join(userData, folder, 'quorvex-renderer.log'), 'utf8');
    expect(log).not.toContain(key);
  } finally {
    application.host.kill('SIGTERM');
    // The folder is cleared as the process ends, so looking into it earlier would still find
    // files.
    await application.ended;
  }
  expect(await readdir(userData)).toEqual([]);
});
