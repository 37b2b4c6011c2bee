/** What somebody has written is never thrown away. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { type AppRun, startRun } from './app-kit.ts';
import { findProcesses } from './processes.ts';
import { say } from './turn-steps.ts';

let run: AppRun;

afterEach(() => run?.close());

const FOR_EVER = { prompt: 'for ever', steps: [say('I am at it.'), { until: 'stop' as const }] };

const waitForDraft = (text: string) =>
  run.page.waitForFunction(
    (wanted) => document.querySelector<HTMLTextAreaElement>('#input-message')?.value === wanted,
    {},
    text,
  );

test('queued prompts stand in their composer after a restart, before what was begun there', async () => {
  run = await startRun({ switches: { turns: [FOR_EVER, { prompt: 'gem', steps: [say('Gems too.')] }] } });
  await run.ask('run for ever');
  await run.waitForText('I am at it.');
  // Like a draft that was sent.
  await run.send('run for ever', 'Alt+Enter');
  await run.send('a gem', 'Alt+Enter');
  await run.page.type('#input-message', 'half a sen');
  await run.restart();
  const all = 'run for ever\n\na gem\n\nhalf a sen';
  await waitForDraft(all);
  await run.newChat();
  await run.click('.chat-item:not(.active)');
  await waitForDraft(all);
  await run.restart();
  await waitForDraft(all);
});

test('a prompt that still waits for the first connection is back in its composer after a restart', async () => {
  const turns = [{ steps: [say('An answer.')] }];
  run = await startRun({ switches: { turns } });
  await run.ask('hello');
  await run.waitForText('An answer.');
  await run.setSwitches({ turns, faults: [{ route: 'GET /health', effect: 'hang' }] });
  await run.page.reload();
  await run.page.waitForSelector('#messages .user', { visible: true });
  for (const prompt of ['Add a gem', 'and a coin']) await run.send(prompt);
  await run.waitForText('and a coin', '#queue-indicator');
  await run.setSwitches({ turns });
  await run.reload();
  await waitForDraft('Add a gem\n\nand a coin');
  expect(await run.page.$$eval('#messages .user', (prompts) => prompts.length)).toBe(1);
});

test('after a crash only what was not sent comes back', async () => {
  const gem = { prompt: 'gem', steps: [say('Gems too.'), { until: 'stop' as const }] };
  run = await startRun({ switches: { turns: [FOR_EVER, gem] } });
  await run.ask('run for ever');
  await run.waitForText('I am at it.');
  for (const prompt of ['a gem', 'a coin']) await run.send(prompt, 'Alt+Enter');
  await run.click('#btn-send');
  await run.waitForText('Gems too.');
  await run.page.evaluate('app.projectManager.syncManager.flushLocalSave()');
  await run.kill();
  await run.start();
  // The crash may have come before the browser had noted which chat was open.
  await run.click('.chat-item');
  await waitForDraft('a coin');
});

test('half-written system prompts outlive a crash, until they are cancelled', async () => {
  run = await startRun();
  const fields = [
    ['#input-custom-prompt', 'app.settings.open()', '#btn-cancel-settings'],
    [
      '#input-folder-custom-prompt',
      'app.projectManager.showCustomPromptModal("default")',
      '#btn-cancel-folder-custom-prompt',
    ],
  ] as const;
  const show = async (code: string, field: string) => {
    await run.page.evaluate(`void ${code}`);
    await run.page.waitForSelector(field);
    return run.page.$eval(field, (element) => (element as HTMLTextAreaElement).value);
  };
  for (const [field, open] of fields) {
    await show(open, field);
    await run.page.$eval(field, (element) => {
      (element as HTMLTextAreaElement).value = 'Write short';
      element.dispatchEvent(new Event('input', { bubbles: true }));
    });
  }
  await vi.waitFor(async () => {
    const kept = await readFile(join(run.userData, 'quorvex-page-storage.json'), 'utf8');
    expect(kept.match(/Write short/g)).toHaveLength(2);
  });
  await run.kill();
  await run.start();
  for (const [field, open, cancel] of fields) {
    expect(await show(open, field)).toBe('Write short');
    await run.page.$eval(cancel, (button) => (button as HTMLElement).click());
    expect(await show(open, field)).toBe('');
    await run.page.$eval(cancel, (button) => (button as HTMLElement).click());
  }
});

test('a prompt behind a turn that a lost connection ended waits for the next turn of its chat', async () => {
  const cutOff = {
    prompt: 'for ever',
    steps: [say('I am at it.'), { until: 'steer' as const }, { close: 1011 }],
  };
  run = await startRun({ switches: { turns: [cutOff, { prompt: 'gem', steps: [say('Gems too.')] }] } });
  await run.ask('run for ever');
  await run.waitForText('I am at it.');
  await run.send('a gem', 'Alt+Enter');
  await run.send('now');
  await run.waitForText('The connection was lost');
  await run.waitForText('a gem', '#queue-indicator');
  await run.send('go on');
  await run.waitForText('Gems too.');
  expect(await run.page.$('#queue-indicator')).toBeNull();
});

test('while the helper is away, its dialog takes neither words nor keys, and a prompt says that it could not leave', async () => {
  const turns = [FOR_EVER, { prompt: 'gem', steps: [say('Gems too.')] }];
  run = await startRun({ switches: { turns } });
  const { page } = run;
  await run.ask('run for ever');
  await run.waitForText('I am at it.');
  await run.setSwitches({ turns, exitBeforeReady: 1 });
  const helper = findProcesses(run.userData).find(({ command }) => command.includes('quorvex-infra'));
  process.kill(Number(helper?.pid), 'SIGKILL');
  await page.waitForFunction('app.wsManager.state !== "open"');
  await run.send('a gem');
  await run.waitForText('Not connected to server');
  await page.type('#input-message', 'Delete the old backup ');
  await page.waitForSelector('#connection-error-modal:not(.hidden)', { visible: true });
  await page.keyboard.type('but keep the map');
  await waitForDraft('Delete the old backup but keep the map');
  expect(await page.evaluate('app.wsManager.userRetries')).toBe(0);

  await run.setSwitches({ turns });
  await run.waitForText('The connection was lost');
  await waitForDraft('Delete the old backup but keep the map');
});

test.each([
  ['Control', 't'],
  ['Alt', 'ArrowDown'],
] as const)(
  '%s+%s in the middle of a rename keeps the name, and takes the keyboard to the chat',
  async (held, key) => {
    run = await startRun({ switches: { turns: [{ steps: [say('An answer.')] }] } });
    const { keyboard } = run.page;
    await run.ask('first');
    await run.waitForText('An answer.');
    await run.newChat();
    await run.page.type('#input-message', 'draft ');
    await run.page.focus('.chat-item.active');
    await keyboard.press('F2');
    await keyboard.type('Coins');
    await keyboard.down(held);
    await keyboard.press(key);
    await keyboard.up(held);
    await run.page.waitForSelector('.chat-item.active:not([aria-label="Open Coins"])');
    await keyboard.type('and gems');
    await waitForDraft('and gems');
    expect(await run.page.$('[aria-label="Open Coins"]')).not.toBeNull();
  },
);
