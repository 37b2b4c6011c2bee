/** A user who clicks twice where once would do. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AppRun, startRun } from './app-kit.ts';
import { say } from './turn-steps.ts';

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

let run: AppRun;

beforeAll(async () => {
  run = await startRun({
    switches: { turns: [{ prompt: 'for ever', steps: [say('I am at it.'), { until: 'stop' }] }] },
  });
});

afterAll(() => run?.close());

const draft = () => run.page.$eval('#input-message', (input) => (input as HTMLTextAreaElement).value);

/** Clicks twice once the element stands still, as a user does. */
async function clickTwice(selector: string): Promise<void> {
  await run.page.waitForSelector(selector, { visible: true });
  await run.page.click(selector, { count: 2 });
}

test('a double click on Send sends, one on Stop stops and leaves the next prompt alone', async () => {
  await run.newChat();
  await run.page.type('#input-message', 'run for ever');
  await clickTwice('#btn-send');
  await run.waitForText('I am at it.');
  await run.waitForTurn('running');

  await run.page.type('#input-message', 'half a sen');
  await clickTwice('#btn-send');
  // Straight on, while the button waits for the turn's end.
  await run.page.keyboard.type('tence');
  await run.waitForTurn('over');
  expect(await draft()).toBe('half a sentence');
  expect(await run.page.evaluate('app.store.get("processingChatIds").size')).toBe(0);
});

test('a double click on the × of a picture removes one', async () => {
  await run.newChat();
  await run.page.evaluate(`
    app.composerImageStash.set(app.activeChat.id, Array(3).fill({ mime_type: 'image/png', data: '${PIXEL}' }));
    app.renderComposerImagePreview();
  `);
  await clickTwice('.composer-image-remove');
  expect(await run.page.$$eval('.composer-image-remove', (buttons) => buttons.length)).toBe(2);
});

test('a double click on “New chat” makes one chat, ready for its first prompt', async () => {
  const chats = () => run.page.evaluate('app.projects.flatMap(({ chats }) => chats).length');
  await run.page.evaluate('app.chatManager.closeActive()');
  await run.page.waitForSelector('#btn-start-chat', { visible: true });
  const before = await chats();
  await clickTwice('#btn-start-chat');
  await run.page.keyboard.type('A whole first prompt');
  expect(await draft()).toBe('A whole first prompt');
  expect(await chats()).toBe(Number(before) + 1);
});
