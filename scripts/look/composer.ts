import { resolve } from 'node:path';
import type { TurnStep } from '../../peers/helper/switches.ts';
import type { AppRun } from '../../test/app-kit.ts';
import { hint, say } from '../../test/turn-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

const PICTURE = resolve('app/assets/icon.png');

const work: TurnStep[] = [hint('Reading L1-80', 'game.ServerScriptService.Shop'), { until: 'stop' }];

async function attachPictures(run: AppRun): Promise<void> {
  await run.newChat();
  await (await run.page.$('input#input-image-file'))?.uploadFile(PICTURE, PICTURE);
  await run.page.waitForSelector('#composer-image-previews img');
}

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
      await run.click('#messages img');
      await run.page.waitForSelector('#image-preview-content', { visible: true });
    },
    async 'composer-context'(run) {
      await attachPictures(run);
      await finishTurn(run);
      await run.page.evaluate(
        'app.updateChatContextUsage(app.activeChat, { used_tokens: 156e3, max_tokens: 200e3 })',
      );
      await run.page.hover('#composer-context-button');
    },
    /** One prompt has steered the turn, and two wait for its end. */
    async 'composer-queue'(run) {
      await run.ask('Build the shop');
      await run.waitForText('Reading');
      await run.send('Keep the prices in one module');
      await run.send('Then make the gem counter bounce when it goes up', 'Alt+Enter');
      await run.send(
        'And play a sound that is a little higher for each gem in a row. '.repeat(2),
        'Alt+Enter',
      );
    },
  },
};
