/** How much the page's processor has to do, which decides on a school laptop whether the application feels quick. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AppRun, startRun } from './app-kit.ts';
import { watchWork } from './page-work.ts';

const EXCHANGES = 40;

let run: AppRun;

beforeAll(async () => {
  run = await startRun();
  await run.newChat();
  await run.page.evaluate(`{
    const exchange = (_, index) => ['user', 'assistant'].map((type) => ({
      id: type + index, type, timestamp: 1000000 + index, content: 'The stage is **saved** ' + index,
    }));
    app.activeChat.timeline = Array.from({ length: ${EXCHANGES} }, exchange).flat();
    app.messageRenderer.render();
  }`);
  await run.waitForText(`saved ${EXCHANGES - 1}`);
});

afterAll(() => run?.close());

test('a new row of a chat leaves the styles of all others alone', async () => {
  const { restyled } = await watchWork(run.page, `app.showApiKeyReminder()`);
  expect(restyled).toBeLessThan(EXCHANGES);
});
