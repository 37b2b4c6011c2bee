/** From the dashboard through edge and helper into a turn, and what the site and the user hear of it. */
import { expect, test } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';
import { hint, say } from './turn-steps.ts';

let run: AppRun;

const EDIT = {
  type: 'script_diff',
  path: 'game.ServerScriptService.Gems',
  originalContent: '',
  editedContent: 'print(1)',
  diff: [{ type: 'added', lineNum: 1, content: 'print(1)' }],
  chatMessageIndex: 0,
};

shareRun(
  {
    switches: { turns: [{ steps: [hint('Editing'), { send: EDIT }, say('Gems spawn now.')] }] },
  },
  (fresh) => {
    run = fresh;
  },
);

/** What the dashboard shows of a run. */
async function heard(id: unknown): Promise<unknown[]> {
  const { events } = await run.askSite(`/edge/remote-prompt/${id}/events`);
  return Array.isArray(events) ? events.map(({ text }) => text) : [];
}

test('a dashboard prompt runs in a chat of its own, is reported, and notifies a user who is away', async () => {
  // With the draft of another test before them, they would be at work.
  await run.newChat();
  await run.page.evaluate(`
    globalThis.notices = [];
    globalThis.Notification = class extends Notification {
      constructor(...given) { super(...given); notices.push(this); }
    };
    dispatchEvent(new Event('blur'));`);
  const { id } = await run.askSite('/edge/remote-prompt', { prompt: 'Spawn gems' });
  await run.waitForText('Gems spawn now.');

  await expect
    .poll(async () => (await run.askSite(`/edge/remote-prompt/${id}/events`)).events)
    .toEqual([
      { kind: 'status', text: 'running' },
      { kind: 'text', text: 'Gems spawn now.' },
      { kind: 'status', text: 'done' },
    ]);
  await expect
    .poll(async () => (await run.askSite('/api/analytics/ai-provider-event')).reports)
    .toEqual(
      expect.arrayContaining([
        expect.objectContaining({ event_type: 'turn_started' }),
        expect.objectContaining({ event_type: 'first_output', reason: 'working_hint' }),
      ]),
    );
  await expect
    .poll(async () => (await run.askSite('/api/analytics/ttfw-event')).reports)
    .toMatchObject([{ source_mode: 'sourcecontrol' }]);

  await run.page.waitForFunction('notices.length === 1');
  expect(await run.page.evaluate('notices[0].title')).toBe('Spawn gems completed');
  await run.newChat();
  await run.page.evaluate('notices[0].dispatchEvent(new Event("click"))');
  await run.waitForText('Gems spawn now.');
});

test('the switches of the notices count from Save on, and outlast the page', async () => {
  async function flip(id: string, button: string): Promise<void> {
    await run.click('#btn-settings');
    await run.click('[data-settings-section="notifications"]');
    await run.click(`label:has(#${id})`);
    await run.click(button);
    await run.page.waitForSelector('#settings-modal', { hidden: true });
  }
  await flip('task-completion-notifications-checkbox', '#btn-cancel-settings');
  await flip('task-completion-sound-checkbox', '#btn-save-settings');
  await run.reload();
  await run.click('#btn-settings');
  const checked = await run.page.$$eval('[id^="task-completion-"]:checked', (boxes) =>
    boxes.map(({ id }) => id),
  );
  expect(checked).toEqual(['task-completion-notifications-checkbox']);
});

test('the dashboard hears of the end of a run that a reload cuts off', async () => {
  await run.setSwitches({ turns: [{ steps: [say('Digging.'), { until: 'stop' }] }] });
  const { id } = await run.askSite('/edge/remote-prompt', { prompt: 'Dig wells' });
  await expect.poll(() => heard(id)).toEqual(['running', 'Digging.']);
  // The edge has heard of this run, so it won't hand it to the next page: there is nothing to wait for.
  const { identifier } = await run.page.evaluateOnNewDocument(`{
    const wait = setTimeout;
    globalThis.setTimeout = (step, delay, ...given) => wait(step, delay === 12000 ? 0 : delay, ...given);
  }`);
  await run.reload();
  await run.page.removeScriptToEvaluateOnNewDocument(identifier);
  await expect
    .poll(() => heard(id))
    .toEqual(['running', 'Digging.', '\n\nQuorvex closed or reloaded before this run finished.', 'error']);
});

test('a dashboard prompt leaves a user who is writing alone, and reports its end when the application closes', async () => {
  await run.setSwitches({ turns: [{ steps: [say('On my way.'), { until: 'stop' }] }] });
  await run.newChat();
  await run.page.type('#input-message', 'half a ');
  const { id } = await run.askSite('/edge/remote-prompt', { prompt: 'Grow trees' });
  await run.waitForText('Grow trees', '#chat-list');
  await run.page.keyboard.type('sentence');
  expect(await run.page.$eval('#input-message', (input) => (input as HTMLTextAreaElement).value)).toBe(
    'half a sentence',
  );
  await expect.poll(() => heard(id)).toEqual(['running', 'On my way.']);
  await run.quit();
  expect(await heard(id)).toEqual(['running', 'On my way.', 'stopped']);
});
