/*
 * Brings the running app to states of its message composer, each left on the page for whoever
 * called it. The start switches script two turns by prompt: a message with "Build" in it gets work
 * that goes on until it is stopped, and one with "shop sign" gets a single answer. The states are
 * put together from the helpers above them, so the wording of the messages they send has to keep
 * matching those prompts. Where a figure can't be reached by chatting, it is set by a string
 * evaluated in the page.
 */
import { resolve } from 'node:path';
import type { TurnStep } from '../../peers/helper/switches.ts';
import type { AppRun } from '../../test/app-kit.ts';
import { hint, say } from '../../test/turn-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * A relative path is resolved against the working directory, so the process has to run from the
 * folder that holds app/.
 */
const PICTURE = resolve('app/assets/icon.png');

/**
 * The last step holds the turn open, which is what leaves time to steer it and to queue messages
 * behind it.
 */
const work: TurnStep[] = [hint('Reading L1-80', 'game.ServerScriptService.Shop'), { until: 'stop' }];

async function attach(run: AppRun, count: number): Promise<void> {
  // The same path is passed count times, so 4 gives four previews of one picture. If the input
  // isn't found, nothing is uploaded and the wait below is what fails.
  await (await run.page.$('input#input-image-file'))?.uploadFile(...Array<string>(count).fill(PICTURE));
  // Previews are numbered from 1, so the one at place count shows up last: for 2, the wait ends
  // with the second.
  await run.page.waitForSelector(`.composer-image-preview-item:nth-child(${count})`);
}

async function attachPictures(run: AppRun): Promise<void> {
  await run.newChat();
  await attach(run, 2);
}

/**
 * Returns while the turn is still running: it waits for the first step's text and not for the end,
 * which would not come by itself.
 */
async function startWork(run: AppRun): Promise<void> {
  await run.ask('Build the shop');
  await run.waitForText('Reading');
}

/**
 * Sends whatever is attached along with the text. The answer is awaited first and then the end of
 * the turn, so that callers go on with a chat at rest.
 */
async function finishTurn(run: AppRun): Promise<void> {
  await run.send('Use this for the shop sign');
  await run.waitForText('It hangs above the door.');
  await run.waitForTurn('over');
}

export const look: FeatureLook = {
  start: {
    switches: {
      turns: [
        { prompt: 'Build', steps: work },
        { prompt: 'shop sign', steps: [say('It hangs above the door.')] },
      ],
    },
  },
  states: {
    async 'composer-pictures'(run) {
      await attachPictures(run);
      await run.page.hover('#composer-image-previews img');
    },
    async 'picture-preview'(run) {
      await attachPictures(run);
      await finishTurn(run);
      // The picture clicked is the one in the sent message, which is why a turn has to be finished
      // first.
      await run.click('#messages img');
      await run.page.waitForSelector('#image-preview-content', { visible: true });
    },
    async 'composer-context'(run) {
      await attachPictures(run);
      await finishTurn(run);
      // 156,000 of 200,000 tokens is 78 percent of the context.
      await run.page.evaluate(
        'app.updateChatContextUsage(app.activeChat, { used_tokens: 156e3, max_tokens: 200e3 })',
      );
      await run.page.hover('#composer-context-button');
    },
    /** One prompt has steered the turn, and two wait for its end. */
    async 'composer-queue'(run) {
      await startWork(run);
      await attach(run, 1);
      await run.send('Keep the prices in one module');
      // A plain send during the turn steers it, while Alt+Enter queues. Waiting for the steering
      // bubble settles the first message before the next two join the queue.
      await run.page.waitForSelector('.user-bubble-steer');
      await run.send('Then make the gem counter bounce when it goes up', 'Alt+Enter');
      await run.send(
        'And play a sound that is a little higher for each gem in a row. '.repeat(2),
        'Alt+Enter',
      );
    },
    /**
     * The composer with as much as it takes: a long queue, every picture, a long text and a context that is nearly
     * full.
     */
    async 'composer-full'(run) {
      await startWork(run);
      // Each send is awaited before the next, so the queue keeps the order 1 to 14.
      for (let stage = 1; stage <= 14; stage += 1) await run.send(`Light stage ${stage}`, 'Alt+Enter');
      await attach(run, 4);
      // sendCharacter inserts the text without pressing keys. Typed key by key, the line breaks
      // would be presses of Enter, which could send the draft.
      await run.page.keyboard.sendCharacter('Every lantern hangs on a rope of its own.\n'.repeat(20));
      // 194,000 of 200,000 tokens is 97 percent, against 78 in the state with an ordinary context.
      await run.page.evaluate(
        'app.updateChatContextUsage(app.activeChat, { used_tokens: 194e3, max_tokens: 200e3 })',
      );
    },
    /** The welcome of a new chat makes room. */
    async 'composer-long-draft'(run) {
      await attachPictures(run);
      await run.page.keyboard.sendCharacter('Every lantern hangs on a rope of its own.\n'.repeat(20));
    },
  },
};
