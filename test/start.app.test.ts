import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type RunningPeers, startPeers } from '../peers/start.ts';
import { type Application, startApplication } from './application.ts';
import { findProcesses } from './processes.ts';

let userData: string;
let peers: RunningPeers;
let application: Application;
let page: Page;

const start = () => startApplication({ userData, services: peers.services });

beforeAll(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-start-'));
  peers = await startPeers({ userData });
  application = start();
  page = await application.page();
  await page.waitForFunction('typeof shellBridge === "object"');
});

afterAll(async () => {
  await peers.close();
  await rm(userData, { recursive: true, force: true });
});

const findHelper = () => findProcesses(userData).find(({ command }) => command.includes('quorvex-infra'));

async function isHelperHealthy(): Promise<boolean> {
  const answer = await fetch(`http://localhost:${peers.services.helperPort}/health`).catch(() => null);
  return answer?.ok ?? false;
}

test('the window shows the page, which reaches the host and only that', async () => {
  expect(await page.title()).toBe('Quorvex Studio');
  expect(await page.evaluate('navigator.userAgent')).toContain('QuorvexStudio/');
  expect(await page.evaluate('shellBridge.getUserDataPath()')).toBe(userData);
  const refusal = "shellBridge.openExternal('ftp://files').catch((error) => error.message)";
  expect(await page.evaluate(refusal)).toBe('Addresses with "ftp:" are not opened');
  expect(await page.evaluate('typeof require')).toBe('undefined');
});

test('a killed helper comes back by itself', async () => {
  const first = findHelper();
  expect(first).toBeDefined();
  process.kill(Number(first?.pid), 'SIGKILL');
  await vi.waitFor(() => expect(findHelper()?.pid).not.toBe(first?.pid));
  await vi.waitFor(async () => expect(await isHelperHealthy()).toBe(true));
});

test('a second start brings the first window back and ends', async () => {
  await page.evaluate('shellBridge.minimize()');
  await page.waitForFunction('document.hidden', { polling: 50 });
  expect(await start().ended).toBe(0);
  await page.waitForFunction('!document.hidden', { polling: 50 });
  expect(findProcesses(userData).filter(({ command }) => command.includes('host.mjs'))).toHaveLength(1);
});

test('a crashed page starts again in the same window', async () => {
  await page.evaluate('globalThis.beforeCrash = true');
  const crashing = page.createCDPSession().then((session) => session.send('Page.crash'));
  crashing.catch(() => {});
  await vi.waitFor(() => expect(application.log()).toContain('render-process-gone:crashed'));
  // Until the page is back, asking it anything fails.
  const isBack = () => page.evaluate('document.readyState === "complete" && !globalThis.beforeCrash');
  await vi.waitFor(async () => expect(await isBack()).toBe(true));
});

test('closing the window leaves no process behind', async () => {
  page.click('#btn-close').catch(() => {});
  expect(await application.ended).toBe(0);
  await vi.waitFor(() => expect(findProcesses(userData)).toEqual([]));
});

test.each(['with its window', 'before it had a window'])(
  'nothing outlives a browser killed %s',
  async (when) => {
    if (when === 'with its window') {
      application = start();
      await application.page();
    } else {
      const QUORVEX_HELPER_SWITCHES = join(userData, 'switches.json');
      await writeFile(QUORVEX_HELPER_SWITCHES, '{ "neverReady": true }');
      application = startApplication({
        userData,
        services: peers.services,
        env: { QUORVEX_HELPER_SWITCHES },
      });
      await vi.waitFor(() => expect(application.log()).toContain('gpu-info-update'));
    }
    const browser = findProcesses(userData).find(({ command }) =>
      command.includes('--remote-debugging-pipe'),
    );
    process.kill(Number(browser?.pid), 'SIGKILL');
    await application.ended;
    await vi.waitFor(() => expect(findProcesses(userData)).toEqual([]));
  },
);
