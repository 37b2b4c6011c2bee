/** The settings page of the whole application: what it keeps, refuses, finds and updates. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningPeers, startPeers } from '../peers/start.ts';
import { type Application, startApplication } from './application.ts';

let userData: string;
let peers: RunningPeers;
let application: Application;
let page: Page;

const untilConnected = () => page.waitForFunction('globalThis.app?.wsManager.state === "open"');

beforeAll(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-settings-'));
  peers = await startPeers({ userData });
  application = startApplication({
    userData,
    services: peers.services,
    env: { QUORVEX_DEV_ACCOUNT_KEY: peers.accountKey },
  });
  page = await application.page();
  await untilConnected();
});

afterAll(async () => {
  page?.evaluate('shellBridge.close()').catch(() => {});
  await application?.ended;
  await peers?.close();
  await rm(userData, { recursive: true, force: true });
});

const untilClosed = () => page.waitForSelector('#settings-modal', { hidden: true });

/** The sidebar comes back a frame after the settings close; a click before that falls through. */
async function pressNewChat(): Promise<void> {
  await page.waitForFunction(() => {
    const button = document.getElementById('btn-new-chat');
    const box = button?.getBoundingClientRect();
    return box && button?.contains(document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2));
  });
  await page.click('#btn-new-chat');
}
const fieldValue = (id: string) => page.$eval(`#${id}`, (field) => Reflect.get(field, 'value'));

async function retype(id: string, text: string): Promise<void> {
  await page.$eval(`#${id}`, (field) => field instanceof HTMLInputElement && field.select());
  await page.type(`#${id}`, text);
}

test('the prompt and the look of scripts outlast the page', async () => {
  await page.click('#btn-settings');
  await page.type('#input-custom-prompt', 'Never touch <b>ServerStorage</b>.');
  await page.click('#btn-save-settings');
  await untilClosed();

  await page.click('#btn-settings');
  await page.click('[data-settings-section="appearance"]');
  await page.click('.theme-card[data-diff-theme="quorvex"]');
  await page.evaluate('localStorage.removeItem("quorvex_custom_prompt")');
  await page.reload();
  await untilConnected();
  await page.click('#btn-settings');
  expect(await fieldValue('input-custom-prompt')).toBe('Never touch <b>ServerStorage</b>.');
  expect(await page.evaluate('document.body.dataset.diffTheme')).toBe('quorvex');
  await page.click('#btn-cancel-settings');
});

test('a prompt that the helper refuses stays in its field', async () => {
  const refuse = 'app.projectManager.syncManager.saveHelperSettings = async () => false';
  await page.click('#btn-settings');
  await page.evaluate(refuse);
  await page.type('#input-custom-prompt', ' And more.');
  await page.click('#btn-save-settings');
  await page.click('#btn-ok-app-alert');
  expect(await fieldValue('input-custom-prompt')).toMatch(/And more\.$/);
  await page.reload();
  await untilConnected();
});

test('a wrong key is not saved, and leaves the one in use valid', async () => {
  await page.click('#btn-settings');
  await retype('input-api-key', 'qvx_wrong_key');
  await page.waitForSelector('#input-api-key.input-invalid');
  await page.click('#btn-save-settings');
  expect(await page.$('#settings-modal.hidden')).toBeNull();
  await page.click('#btn-cancel-settings');

  await pressNewChat();
  await page.type('#input-message', 'hello');
  await page.waitForFunction(() => {
    document.getElementById('btn-send')?.click();
    return document.querySelector('.message.user') !== null;
  });
  await page.click('#btn-settings');
  expect(await fieldValue('input-api-key')).toBe(peers.accountKey);
  expect(await page.$('#input-api-key.input-invalid')).toBeNull();
});

test('a search shows the rows that match, wherever they are', async () => {
  await page.type('#settings-search-input', 'automatic');
  const shown = () =>
    page.$$eval('.settings-row', (rows) =>
      rows.flatMap((row) => {
        const title = row.querySelector('.settings-row-title')?.textContent ?? '';
        return row.checkVisibility() ? [title] : [];
      }),
    );
  expect(await shown()).toEqual(['Codex Playtest Subagent']);
  await retype('settings-search-input', 'no such setting');
  expect(await shown()).toEqual([]);
  await page.waitForSelector('#settings-search-empty', { visible: true });
  await page.keyboard.press('Escape');
  expect(await shown()).toEqual(['Quorvex API Key', 'System Prompt']);
});

test('both agent CLIs are updated from the system tools', async () => {
  await page.click('[data-settings-section="system"]');
  await page.click('#btn-upgrade-claude');
  await page.click('#btn-upgrade-codex');
  await page.waitForSelector('#upgrade-claude-status.success');
  await page.waitForSelector('#upgrade-codex-status.success');
  const text = await page.$eval('#upgrade-codex-status-text', (status) => status.textContent);
  expect(text).toMatch(/Updated version: \S+\nCodex CLI updated successfully\.$/);
  expect(await page.$eval('#btn-upgrade-codex', (button) => button.textContent)).toBe('Check for Updates');
});

test('without an account key a chat leads to the settings, and goes on with one', async () => {
  await page.click('[data-settings-section="general"]');
  await retype('input-api-key', ' ');
  await page.click('#btn-save-settings');
  await untilClosed();
  await pressNewChat();
  await page.type('#input-message', 'hello');
  await page.keyboard.press('Enter');
  await page.click('.open-settings-btn');
  await retype('input-api-key', peers.accountKey);
  await page.click('#btn-save-settings');
  await untilClosed();
  await page.focus('#input-message');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.message.user');
});
