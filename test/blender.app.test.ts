/** Real models, drawn by the bundled 3D library under the page's policy. */
import { afterEach, expect, test } from 'vitest';
import { type AppRun, startRun } from './app-kit.ts';
import { preview, writeModels } from './model-steps.ts';

let run: AppRun;

// Each test starts a run of its own, so nothing carries over; `close` also ends a host that a
// failed test has left running, and removes its profile.
afterEach(() => run.close());

const captions = () =>
  run.page.$$eval('.blender-preview-caption', (all) => all.map((one) => one.textContent));

/** Software draws slowly: a model at rest is drawn once. */
async function start(options: Parameters<typeof startRun>[0] = {}): Promise<void> {
  run = await startRun(options);
  // The emulation belongs to this page. The page after a restart is another one and begins without
  // it.
  await run.page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
}

test("the agent's models are drawn, turn by the keyboard, and come back after a restart", async () => {
  await start({ switches: { pace: 0 } });
  // The viewer's script must stay out of the page until a model needs it.
  expect(await run.page.$('script[src="viewer.js"]')).toBeNull();
  await run.ask('Model a coin');
  await run.waitForText('with a hop');
  await run.waitForTurn('over');
  await run.page.waitForSelector('.blender-preview-controls');
  const stage = await run.page.waitForSelector('[aria-label="3D preview: Coin, hopping"]:has(canvas)');
  await stage?.focus();
  const picture = () => stage?.screenshot({ encoding: 'base64', captureBeyondViewport: false });
  const before = await picture();
  await run.page.keyboard.press('ArrowLeft');
  // The base64 strings are equal only for the same picture, and the redraw may come some frames
  // after the key, hence the poll.
  await expect.poll(async () => (await picture()) !== before).toBe(true);
  expect(run.application.log()).not.toMatch(/THREE\.|\[BLENDER\]|Content Security Policy/);

  await run.page.evaluate('app.projectManager.syncManager.retryLocalSave()');
  await run.restart();
  await run.page.waitForSelector('.blender-preview-controls');
  expect(await captions()).toEqual(['Coin', 'Coin, hopping']);
});

test('a turn that fails or loses its connection keeps its last scene', async () => {
  await start();
  // The models are written for a run that already exists, so the turns that name them can only be
  // set after the start.
  const { broken, missing } = await writeModels(run);
  await run.setSwitches({
    turns: [
      {
        prompt: 'fails',
        steps: [preview('run_python', broken, 'Failed'), { end: { type: 'error', error: 'No' } }],
      },
      { prompt: 'drops', steps: [preview('run_python', missing, 'Dropped'), { close: 1011 }] },
    ],
  });
  await run.ask('It fails');
  await run.waitForText('Preview no longer available.');
  await run.waitForTurn('over');
  // `send` stays in the same chat, where `ask` would open another: the failed turn's scene must
  // outlast the next turn too.
  await run.send('It drops');
  await expect.poll(captions).toEqual(['Failed', 'Dropped']);
  expect(await run.page.$('.blender-live-dock .blender-preview')).toBeNull();
});
