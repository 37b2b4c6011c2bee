/** Playtests, galleries and effect sheets: those of the helper's own agent, and odd ones played from a script. */
import type { TurnStep } from '../../peers/helper/switches.ts';
import type { AppRun } from '../../test/app-kit.ts';
import { say } from '../../test/turn-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * 288 characters (72, four times) with markup inside, for places that usually hold a short name,
 * title or caption.
 */
const LONG = 'The <b>lantern bridge</b> seen from the far side of the seventh island, '.repeat(4);

/**
 * A run that starts and stops without a script, then a script with no start right before it, two
 * results in a row, and a last start that `until` leaves open. The screenshots name files that
 * don't exist, and one has no path at all.
 */
const oddPlaytest: TurnStep[] = [
  { send: { type: 'playtest_event', event: 'start' } },
  { send: { type: 'playtest_event', event: 'stop' } },
  {
    send: {
      type: 'playtest_script',
      scriptId: 'a',
      runContext: 'server',
      code: `print("${LONG}")\n`.repeat(30),
    },
  },
  {
    send: {
      type: 'playtest_script_update',
      scriptId: 'a',
      screenshots: [{ path: '/gone/a.png', filename: LONG }, {}, { path: '/gone/b.png' }],
    },
  },
  { send: { type: 'playtest_result', message: `**The checkpoint holds.** ${LONG}` } },
  { send: { type: 'playtest_result', message: '- One thing is left\n- And `another`' } },
  { send: { type: 'playtest_event', event: 'start' } },
  { until: 'stop' },
];

/**
 * Leaves one stopped run followed by one that is still waiting, which is what `playtest-starting`
 * looks for.
 */
const stoppedAndStarted: TurnStep[] = [
  ...['start', 'stop', 'start'].map((event) => ({ send: { type: 'playtest_event', event } })),
  { until: 'stop' },
];

/**
 * The effect sheet comes once with a time and once without. In the gallery only the first two of
 * 30 images get extra fields: index 0 a long name and a 20-digit id, index 1 an upload error. From
 * index 2 on the lookup gives undefined, and spreading that adds nothing.
 */
const oddPictures: TurnStep[] = [
  { send: { type: 'chat_image', path: '/gone/shot.png', caption: LONG } },
  ...[{ vfx_time: 62.5 }, {}].map((fields) => ({
    send: { type: 'chat_image', path: '/gone/frame.png', vfx_sheet: LONG, ...fields },
  })),
  {
    send: {
      type: 'render_gallery',
      title: LONG,
      dir: '/gone/Quorvex/Renders/Icons',
      images: Array.from({ length: 30 }, (_, index) => ({
        path: `/gone/icon-${index}.png`,
        ...[{ name: LONG, asset_id: '9'.repeat(20) }, { upload_error: LONG }][index],
      })),
    },
  },
  say('The files are gone.'),
];

/**
 * Asks, then waits for the card and for the end of the turn. The wait for the selector rejects
 * when its time is up, so a turn without its card fails the state instead of giving a picture that
 * lacks it.
 */
async function finishTurn(run: AppRun, prompt: string, card: string): Promise<void> {
  await run.ask(prompt);
  await run.page.waitForSelector(card);
  await run.waitForTurn('over');
}

/** Thumbnails load once they are in view. */
async function bringIntoView(run: AppRun, selector: string): Promise<void> {
  await run.page.$eval(selector, (card) => card.scrollIntoView({ block: 'center' }));
  // The function runs in the page and can't see `selector`, so it is handed over as an argument.
  // Images whose loading failed are complete too, which lets the states with missing files get
  // past this.
  await run.page.waitForFunction(
    (card) =>
      [...document.querySelectorAll<HTMLImageElement>(`${card} img`)].every(({ complete }) => complete),
    {},
    selector,
  );
}

/**
 * The states without a `start` of their own share this application, so the scripted turns are
 * given once, for the whole file, and told apart by prompt. 'Play it twice' gets the turn for
 * 'twice'; prompts that fit none of the three, such as 'Render icons', are left to the helper's
 * own agent.
 */
export const look: FeatureLook = {
  start: {
    switches: {
      pace: 300,
      turns: [
        { prompt: 'odd run', steps: oddPlaytest },
        { prompt: 'twice', steps: stoppedAndStarted },
        { prompt: 'odd pictures', steps: oddPictures },
      ],
    },
  },
  states: {
    /** Below one that is folded. */
    async 'playtest-starting'(run) {
      await run.ask('Play it twice');
      await run.page.waitForSelector('.playtest-panel.stopped');
      // The text has to stand in the panel that isn't stopped, so this can't be met by the first
      // run.
      await run.waitForText('Waiting for scripts...', '.playtest-panel:not(.stopped)');
      await run.click('.playtest-panel.stopped .card-head');
    },
    async 'playtest-running'(run) {
      await run.ask('Playtest the course');
      // Waits for a text from the middle of the run, not for the end of the turn as
      // `playtest-done` does with the same prompt.
      await run.waitForText('Jumping across');
      await bringIntoView(run, '.playtest-panel');
    },
    async 'playtest-done'(run) {
      await finishTurn(run, 'Playtest the course', '.playtest-panel');
      // Once the turn is over its work is opened first, then the last script in it. `playtest-odd`
      // goes straight to the script, as its turn is held open.
      await run.click('.turn-work-header');
      await run.click('.playtest-script:last-child .playtest-script-head');
      await bringIntoView(run, '.playtest-panel');
    },
    async 'playtest-odd'(run) {
      await run.ask('odd run');
      await run.waitForText('Waiting for scripts...');
      await run.click('.playtest-script-head');
      await bringIntoView(run, '.playtest-panel');
    },
    async gallery(run) {
      await finishTurn(run, 'Render icons', '.render-gallery');
      await bringIntoView(run, '.render-gallery');
      await run.click('[data-control="copy-ids"]');
      // Copying may succeed or be refused, depending on the browser's clipboard; either outcome
      // settles the button.
      await run.page.waitForSelector('.render-gallery :is(.copied, .copy-failed)');
    },
    async 'gallery-odd'(run) {
      await finishTurn(run, 'odd pictures', '.render-gallery');
      await run.click('[aria-label="Open render folder"]');
      await run.page.waitForSelector('.render-folder-toast.visible');
    },
    async 'gallery-end'(run) {
      await finishTurn(run, 'odd pictures', '.render-show-all');
      await run.page.waitForSelector('.render-tile:last-child .is-missing');
    },
    async 'pictures-gone'(run) {
      await finishTurn(run, 'odd pictures', '.render-gallery');
      // The single image is brought into view first, so that its loading is tried as well; the
      // view then ends on the effect sheet.
      await bringIntoView(run, '.chat-image-entry');
      await bringIntoView(run, '.vfx-sheet');
    },
    async 'picture-preview-gone'(run) {
      await finishTurn(run, 'odd pictures', '.render-gallery');
      await run.click('.chat-image');
      await run.page.waitForSelector('#image-preview-content.is-missing');
    },
    async 'effect-sheet'(run) {
      await finishTurn(run, 'Make a burst effect', '.vfx-sheet');
      await bringIntoView(run, '.vfx-sheet');
    },
    async 'settings-renders'(run) {
      await run.click('#btn-settings');
      await run.click('[data-settings-section="renders"]');
      // The lighting is chosen before the preset list is opened, so that the list is the last
      // thing touched and stays open for the picture.
      await run.page.select('#render-style-lighting-select', 'rim');
      await run.click('#render-style-preset-trigger');
    },
  },
};
