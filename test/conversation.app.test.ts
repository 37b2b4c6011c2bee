/** Conversations in the whole application, with turns that the helper plays from a script. */
import { expect, test } from 'vitest';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import { type AppRun, shareRun } from './app-kit.ts';
import { say } from './turn-steps.ts';

/**
 * The tests type longer sentences than these prompts: "add a coin counter" meets "coin counter",
 * "run for ever" meets "for ever". No sentence may hold two of the prompts, or its turn would be
 * open to doubt. An "until" step holds a turn at a known point until the test acts.
 */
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

let run: AppRun;

shareRun({ switches }, (fresh) => {
  run = fresh;
});

test('the own subscription stays chosen although the account says otherwise', async () => {
  await run.page.evaluate('app.setUseQuorvexCredits(false)');
  // The refresh comes after the choice, so that whatever it takes from the account would have the
  // last word.
  await run.page.evaluate('app.settings.refreshActions()');
  expect(await run.page.evaluate('app.useQuorvexCredits')).toBe(false);
});

test('a prompt is answered, steered and followed by the one that waited', async () => {
  await run.ask('add a coin counter');
  await run.waitForText('Which colour?');
  // Alt+Enter puts the message in the queue, while the plain send of "blue" below steers the
  // running turn. The script stands still at its "steer" step meanwhile, so the indicator can be
  // read without haste.
  await run.send('and a gem counter', 'Alt+Enter');
  expect(await run.page.$eval('#queue-indicator', (list) => list.textContent)).toBe('and a gem counter');
  await run.send('blue');
  await run.waitForText('A blue one, then.');
  await run.waitForText('Gems too.');
  // The indicator goes once its one message has left the queue to become a turn of its own.
  expect(await run.page.$('#queue-indicator')).toBeNull();
  await run.waitForTurn('over');
});

test('a long queue stays in the window, and the ripple of a press ends', async () => {
  await run.ask('run for ever');
  await run.waitForText('I am at it.');
  // Writing to the map directly draws nothing, hence the call that updates the indicator.
  await run.page.evaluate(`
    app.messageQueues.set(app.activeChat.id, Array(40).fill({ content: 'a gem', images: [] }));
    app.updateQueueIndicator();
  `);
  // A list that grew upwards past the window's edge would have a top below zero.
  const top = await run.page.$eval('#queue-indicator', (list) => list.getBoundingClientRect().top);
  expect(top).toBeGreaterThan(0);
  // The queue is emptied before the stop, so that no waiting gem can start a turn when this one is
  // over.
  await run.page.evaluate('app.messageQueues.clear(); app.updateQueueIndicator()');
  await run.click('#btn-send');
  await run.waitForTurn('over');
  await run.page.type('#input-message', 'x');
  await run.page.evaluate('app.createRipple(new MouseEvent("click"), document.getElementById("btn-send"))');
  await run.page.waitForFunction(() => !document.querySelector('.ripple'));
});

test('two chats run at once, and one of them is stopped', async () => {
  await run.ask('run for ever');
  await run.waitForText('I am at it.');
  await run.ask('another gem');
  await run.waitForText('Gems too.');
  await run.waitForTurn('over');
  // The gem's turn is over, and the endless one still waits for its stop, which leaves one id in
  // the set.
  expect(await run.page.evaluate('app.store.get("processingChatIds").size')).toBe(1);

  // The first chat runs on in the background. Stopping needs it open, because the send button acts
  // on the chat in view.
  await run.click('.chat-item:not(.active)');
  await run.waitForTurn('running');
  await run.click('#btn-send');
  await run.waitForTurn('over');
  expect(await run.page.evaluate('app.store.get("processingChatIds").size')).toBe(0);
});
