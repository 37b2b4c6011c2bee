// The 3D viewers. Without a graphics card these rows take minutes, so their name puts them last.
import { setTimeout as delay } from 'node:timers/promises';
import { startRun } from '../bench-kit.mjs';
import { loadModule } from '../load-module.mjs';

/** @typedef {import('../../test/app-kit.ts').AppRun} AppRun */

const PREVIEWS = 6;
const SWITCHES = 50;
const EARLY_SWITCH = 5;
const WATCH_MS = 3000;

/** Counts the drawing contexts that live at once, and the frames of each canvas. */
const WATCH_WEBGL = `{
  const contexts = [];
  const { getContext } = HTMLCanvasElement.prototype;
  globalThis.mostContexts = 0;
  HTMLCanvasElement.prototype.getContext = function (kind, options) {
    const context = getContext.call(this, kind, options);
    if (kind !== 'webgl2' || !context) return context;
    contexts.push(new WeakRef(context));
    const live = contexts.filter((each) => each.deref()?.isContextLost() === false);
    mostContexts = Math.max(mostContexts, live.length);
    return context;
  };
  const { clear } = WebGL2RenderingContext.prototype;
  WebGL2RenderingContext.prototype.clear = function (mask) {
    if (!this.getParameter(this.FRAMEBUFFER_BINDING)) this.canvas.frames = (this.canvas.frames ?? 0) + 1;
    clear.call(this, mask);
  };
}`;

/** @param {AppRun} run @param {number} index of the preview */
async function showPreview({ page }, index) {
  const stage = `document.querySelectorAll('.blender-preview-stage')[${index}]`;
  await page.evaluate(`${stage}.scrollIntoView({ block: 'center' })`);
  await page.waitForFunction(`${stage}.querySelector('canvas')?.frames > 0`);
}

/** @param {AppRun} run */
async function measureHeap(run) {
  await delay(WATCH_MS);
  const session = await run.page.createCDPSession();
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize / 1e6;
}

/** The last preview plays while it is seen, and is then scrolled away. @param {AppRun} run */
async function countFrames(run) {
  const canvas = `document.querySelectorAll('.blender-preview-stage')[${PREVIEWS - 1}].querySelector('canvas')`;
  const watch = async () => {
    const before = Number(await run.page.evaluate(`${canvas}.frames`));
    await delay(WATCH_MS);
    return Number(await run.page.evaluate(`${canvas}.frames`)) - before;
  };
  await showPreview(run, PREVIEWS - 1);
  // In so low a window the composer covers it.
  await run.page.evaluate(`document.querySelector('[aria-label="Play animation"]').click()`);
  const seen = await watch();
  await showPreview(run, 2);
  return { seen, unseen: await watch() };
}

/** @returns {Promise<import('../bench-kit.mjs').Row[]>} */
export async function bench() {
  /** @type {typeof import('../../test/model-steps.ts')} */
  const { preview, writeModels } = await loadModule('test/model-steps.ts');
  const run = await startRun();
  try {
    const { page } = run;
    const bundles = `document.querySelectorAll('script[src="viewer.js"]').length`;
    const bundlesAtStart = Number(await page.evaluate(bundles));
    // Software draws slowly, and so only what changes.
    await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
    // Room for one viewer at a time; in software each takes seconds to start.
    await page.setViewport({ width: 800, height: 400 });
    await page.evaluate(WATCH_WEBGL);
    const { stamped, hopping } = await writeModels(run);
    const steps = [...Array(PREVIEWS - 1).fill(preview('import', stamped)), preview('rig', hopping)];
    await run.setSwitches({ turns: [{ steps }] });
    for (const prompt of ['Coins', 'More coins']) {
      await run.ask(prompt);
      await page.waitForSelector('.blender-preview-controls');
      for (let index = 0; index < PREVIEWS; index++) await showPreview(run, index);
    }

    let earlyHeap = 0;
    for (let count = 1; count <= SWITCHES; count++) {
      await run.click('.tab:not(.active)');
      await showPreview(run, PREVIEWS - 1);
      if (count === EARLY_SWITCH) earlyHeap = await measureHeap(run);
    }
    const heap = await measureHeap(run);
    const { seen, unseen } = await countFrames(run);
    const contexts = Number(await page.evaluate('mostContexts'));
    const bundlesInUse = Number(await page.evaluate(bundles));
    return [
      {
        name: '3D bundles loaded at start',
        ours: bundlesAtStart,
        other: 'in use',
        theirs: bundlesInUse,
        limit: 0,
        unit: '',
      },
      {
        name: 'most WebGL contexts at once',
        ours: contexts,
        other: 'previews',
        theirs: 2 * PREVIEWS,
        limit: 4,
        unit: '',
      },
      {
        name: 'heap after 50 switches with 3D',
        ours: heap,
        other: 'after 5',
        theirs: earlyHeap,
        limit: 1.1 * earlyHeap,
        unit: 'MB',
      },
      {
        name: 'frames of a 3D viewer off screen',
        ours: unseen,
        other: 'on screen',
        theirs: seen,
        limit: 0,
        unit: '',
      },
    ];
  } finally {
    await run.close();
  }
}
