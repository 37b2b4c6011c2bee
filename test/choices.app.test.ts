/** What the user has chosen stays chosen, whatever happens by itself meanwhile. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AppRun, startRun } from './app-kit.ts';
import { say } from './turn-steps.ts';

let run: AppRun;

beforeAll(async () => {
  run = await startRun({
    switches: { turns: [{ prompt: 'for ever', steps: [say('I am at it.'), { until: 'stop' }] }] },
  });
});

afterAll(() => run?.close());

const shownModel = () => run.page.$eval('#composer-model-trigger', ({ textContent }) => textContent);

test('a picked model outlasts an older prompt in the queue, a click on the chat’s own row, and a restart', async () => {
  await run.newChat();
  await run.page.select('#model-select', 'gpt-6-astra');
  await run.send('run for ever');
  await run.waitForText('I am at it.');
  await run.send('the queued one', 'Alt+Enter');
  await run.page.select('#model-select', 'gpt-5.6-terra');
  await run.click('#btn-send');
  await run.waitForText('the queued one');
  await run.waitForTurn('over');
  expect(await run.page.evaluate('app.activeChat.model')).toBe('gpt-6-astra');
  expect(await shownModel()).toContain('Terra');

  await run.click('.chat-item.active');
  expect(await shownModel()).toContain('Terra');
  await run.quit();
  await run.start();
  await run.waitForText('the queued one');
  expect(await shownModel()).toContain('Terra');
});
