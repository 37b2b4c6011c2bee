/** What the user has chosen stays chosen, whatever happens by itself meanwhile. */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';
import { watchFrames } from './sent-frames.ts';
import { say } from './turn-steps.ts';

let run: AppRun;

// The turn for this prompt ends only when it is stopped, which gives a test time to queue a prompt
// and change the model while it runs.
shareRun(
  {
    switches: { turns: [{ prompt: 'for ever', steps: [say('I am at it.'), { until: 'stop' }] }] },
  },
  (fresh) => {
    run = fresh;
  },
);

const shownModel = () => run.page.$eval('#composer-model-trigger', ({ textContent }) => textContent);

test('a picked model outlasts an older prompt in the queue, a click on the chat’s own row, and a restart', async () => {
  await run.newChat();
  await run.page.select('#model-select', 'gpt-6-astra');
  await run.send('run for ever');
  await run.waitForText('I am at it.');
  await run.send('the queued one', 'Alt+Enter');
  // Picked after the queueing, so the waiting prompt still belongs to the first model while the
  // composer already shows the second.
  await run.page.select('#model-select', 'gpt-5.6-terra');
  // During a turn, with nothing typed, this button is Stop. The queued prompt runs once the
  // endless turn has ended.
  await run.click('#btn-send');
  await run.waitForText('the queued one');
  await run.waitForTurn('over');
  // The chat records the model of the queued prompt, which ran last, yet the user's later pick
  // must stay in the composer.
  expect(await run.page.evaluate('app.activeChat.model')).toBe('gpt-6-astra');
  expect(await shownModel()).toContain('Terra');

  await run.click('.chat-item.active');
  expect(await shownModel()).toContain('Terra');
  await run.quit();
  await run.start();
  // The last chat comes back some time after the start, so the label is read only when its text is
  // there.
  await run.waitForText('the queued one');
  expect(await shownModel()).toContain('Terra');
});

test('each draft comes back with the model picked for it, after a look at another chat and a restart', async () => {
  const openDraft = async (text: string) => {
    await run.click(`.chat-item[data-chat-id="${chats.get(text)}"]`);
    // The label belongs to this chat only once the composer holds its draft; read sooner, it could
    // still be that of the chat before.
    await run.page.waitForFunction(
      (wanted) => document.querySelector<HTMLTextAreaElement>('#input-message')?.value === wanted,
      {},
      text,
    );
    return shownModel();
  };
  // Draft text to chat id. The ids outlive the restart, so the same map finds the rows afterwards.
  const chats = new Map<string, unknown>();
  for (const [text, model] of [
    ['Paint the wall', 'gpt-6-astra'],
    ['Dig a moat', 'gpt-5.6-terra'],
  ] as const) {
    await run.newChat();
    await run.page.type('#input-message', text);
    await run.page.select('#model-select', model);
    chats.set(text, await run.page.evaluate('app.activeChat.id'));
  }
  expect(await openDraft('Paint the wall')).toContain('Astra');
  expect(await openDraft('Dig a moat')).toContain('Terra');
  await run.restart();
  expect(await openDraft('Paint the wall')).toContain('Astra');
  expect(await openDraft('Dig a moat')).toContain('Terra');
});

test('a dropped folder becomes a project, in whose chats it is the folder; the open chat stays where it works', async () => {
  // Inside the profile, so `close` removes it together with the run.
  const folder = join(run.userData, 'Race track');
  await mkdir(folder);
  await run.newChat();
  await run.page.type('#input-message', 'Widen the road');
  const inspector = await run.page.createCDPSession();
  const data = { items: [], files: [folder], dragOperationsMask: 1 };
  // A drop counts only after the drag has entered and moved over the page, so the events come in
  // the order of a real drag.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await inspector.send('Input.dispatchDragEvent', { type, x: 400, y: 300, data });
  }
  await run.page.waitForSelector('.project-name-input');
  await run.page.keyboard.press('Enter');
  // The open chat has not moved into the new project, and its draft is untouched.
  await run.waitForText('No project selected', '#project-dir-display');
  expect(await run.page.evaluate('document.querySelector("#input-message").value')).toBe('Widen the road');

  await run.newChat();
  await run.waitForText('Race track', '#project-dir-display');
  await run.page.type('#input-message', 'Widen the track');
  // Watching begins before the click, or the frame with the prompt could be missed.
  const frames = await watchFrames<{ prompt?: string; project_dir?: string }>(run);
  await run.click('#btn-send');
  await run.waitForText('Widen the track');
  await run.waitForTurn('over');
  expect(frames.find(({ prompt }) => prompt)).toMatchObject({
    prompt: 'Widen the track',
    project_dir: folder,
  });
});

test('a chat that was named before its first prompt keeps the name', async () => {
  await run.newChat();
  const title = '.chat-item.active .chat-item-title';
  // Two clicks on the title open its name field.
  await run.click(title, { count: 2 });
  await run.page.waitForSelector('.name-input');
  await run.page.keyboard.type('Obby');
  await run.page.keyboard.press('Enter');
  await run.send('Build a wall');
  await run.waitForText('Build a wall');
  await run.waitForTurn('over');
  // Read after the turn is over, so a title made from the first prompt would already have replaced
  // the name.
  expect(await run.page.$eval('.chat-item.active', ({ textContent }) => textContent?.trim())).toContain(
    'Obby',
  );
});
