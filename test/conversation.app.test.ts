/** Conversations in the whole application, with turns that the helper plays from a script. */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import { type RunningPeers, startPeers } from '../peers/start.ts';
import { type Application, startApplication } from './application.ts';

const say = (text: string) => ({ send: { type: 'agent_text', content: JSON.stringify({ text }) } });

const switches: HelperSwitches = {
  pace: 50,
  turns: [
    {
      prompt: 'coin counter',
      steps: [say('Which colour?'), { until: 'steer' }, say('A blue one, then.'), { end: { type: 'done' } }],
    },
    { prompt: 'gem', steps: [say('Gems too.')] },
    { prompt: 'for ever', steps: [say('I am at it.'), { until: 'stop' }] },
  ],
};

let userData: string;
let peers: RunningPeers;
let application: Application;
let page: Page;

beforeAll(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-conversation-'));
  const switchFile = join(userData, 'switches.json');
  await writeFile(switchFile, JSON.stringify(switches));
  peers = await startPeers({ userData, installClis: false });
  application = startApplication({
    userData,
    services: peers.services,
    env: { QUORVEX_HELPER_SWITCHES: switchFile, QUORVEX_DEV_ACCOUNT_KEY: peers.accountKey },
  });
  page = await application.page();
  await page.waitForFunction('globalThis.app?.wsManager.state === "open"');
});

afterAll(async () => {
  page?.evaluate('shellBridge.close()').catch(() => {});
  await application?.ended;
  await peers?.close();
  await rm(userData, { recursive: true, force: true });
});

async function send(text: string, key: 'Enter' | 'Alt+Enter' = 'Enter'): Promise<void> {
  await page.focus('#input-message');
  await page.keyboard.type(text);
  if (key === 'Alt+Enter') await page.keyboard.down('Alt');
  await page.keyboard.press('Enter');
  if (key === 'Alt+Enter') await page.keyboard.up('Alt');
}

const waitForText = (text: string) =>
  page.waitForFunction(`document.getElementById('messages').innerText.includes(${JSON.stringify(text)})`);

const waitForButton = (title: string) =>
  page.waitForFunction(`document.getElementById('btn-send').title === ${JSON.stringify(title)}`);

test('the first prompt on Quorvex Credits has the runtime installed, and is answered', async () => {
  const isInstalled = () =>
    page.evaluate('shellBridge.getCodexCliStatus().then((status) => status.installed)');
  expect(await isInstalled()).toBe(false);
  await page.click('#btn-new-chat');
  await send('a gem');
  await waitForText('Gems too.');
  expect(await isInstalled()).toBe(true);
});

test('the own subscription stays chosen although the account says otherwise', async () => {
  await page.evaluate('app.setUseQuorvexCredits(false)');
  await page.evaluate('app.settings.refreshActions()');
  expect(await page.evaluate('app.useQuorvexCredits')).toBe(false);
});

test('a prompt is answered, steered and followed by the one that waited', async () => {
  await page.click('#btn-new-chat');
  await send('add a coin counter');
  await waitForText('Which colour?');
  await send('and a gem counter', 'Alt+Enter');
  expect(await page.$eval('#queue-indicator', (list) => list.textContent)).toBe('and a gem counter');
  await send('blue');
  await waitForText('A blue one, then.');
  await waitForText('Gems too.');
  expect(await page.$('#queue-indicator')).toBeNull();
  await waitForButton('Send message');
});

test('two chats run at once, and one of them is stopped', async () => {
  await page.click('#btn-new-chat');
  await send('run for ever');
  await waitForText('I am at it.');
  await page.click('#btn-new-chat');
  await send('another gem');
  await waitForText('Gems too.');
  await waitForButton('Send message');
  expect(await page.evaluate('app.store.get("processingChatIds").size')).toBe(1);

  await page.click('.chat-item:not(.active)');
  await waitForButton('Stop generation (Esc)');
  await page.click('#btn-send');
  await waitForButton('Send message');
  expect(await page.evaluate('app.store.get("processingChatIds").size')).toBe(0);
});
