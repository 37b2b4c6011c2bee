// `npm run look [state or file …]`: pictures in `look/` of the states that the files in `scripts/look/` describe.
import { mkdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { listFeatures, readChoiceOrExit } from './feature-files.mjs';
import { setUpOrExit } from './setup.mjs';

/** @typedef {import('../test/app-kit.ts').AppRun} AppRun */
/** @typedef {import('./look-feature.ts').FeatureLook} FeatureLook */
/** @typedef {import('./look-feature.ts').Show} Show */

const FOLDER = resolve(import.meta.dirname, '..', 'look');
const WINDOWS = [
  { suffix: '', width: 1200, height: 800 },
  { suffix: '-small', width: 800, height: 600 },
];
/** Those that follow a scroll position or repeat for ever never end. */
const ANIMATIONS_ENDED = `Promise.allSettled(document.getAnimations()
  .filter((a) => a.timeline === document.timeline && a.effect.getComputedTiming().endTime !== Infinity)
  .map((a) => a.finished))`;

setUpOrExit();
const { build } = await import('./build.mjs');
const { loadModule } = await import('./load-module.mjs');

const features = await Promise.all(
  listFeatures('look').map(async (file) => {
    /** @type {{ look: FeatureLook }} */
    const { look } = await loadModule(`scripts/look/${file}.ts`);
    return { file, ...look };
  }),
);
const stateNames = features.flatMap(({ states }) => Object.keys(states));
const twice = stateNames.find((name, index) => stateNames.indexOf(name) !== index);
if (twice) throw new Error(`Two files have a state "${twice}"`);
const isWanted = readChoiceOrExit([...features.map(({ file }) => file), ...stateNames]);

const { problems } = await build();
for (const problem of problems) console.error(problem);
/** @type {typeof import('../test/app-kit.ts')} */
const { startRun } = await loadModule('test/app-kit.ts');
await mkdir(FOLDER, { recursive: true });

/** @param {AppRun} run @param {string} name @param {typeof WINDOWS[number]} window @param {Show} [show] */
async function takePicture(run, name, { suffix, width, height }, show) {
  const file = `${name}${suffix}.png`;
  try {
    // Nothing is caught halfway.
    await run.page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
    await run.page.setViewport({ width, height });
    await run.reload();
    await show?.(run);
    await run.page.evaluate(ANIMATIONS_ENDED);
    await run.page.screenshot({ path: join(FOLDER, file) });
    console.log(`look/${file}`);
  } catch (error) {
    console.error(`${name}${suffix}: ${error instanceof Error ? error.message : error}`);
    process.exitCode = 1;
  }
}

for (const { file, start, states } of features) {
  /** @type {AppRun | undefined} */
  let shared;
  try {
    for (const [name, state] of Object.entries(states)) {
      if (!isWanted(file, name)) continue;
      for (const window of WINDOWS) {
        if (typeof state === 'function') {
          shared ??= await startRun(start);
          await takePicture(shared, name, window, state);
        } else {
          const own = await startRun(state.start);
          await takePicture(own, name, window, state.show);
          await own.close();
        }
      }
    }
  } finally {
    await shared?.close();
  }
}
