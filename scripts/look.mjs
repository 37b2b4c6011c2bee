// `npm run look [state or file …]`: pictures in `look/` of the states that the files in `scripts/look/` describe.
// It fails when a state can't be brought about, or when axe-core finds something serious on it.
import { mkdir } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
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
/** Each is a whole application with its browser. */
const RUNS_AT_ONCE = Math.max(1, Math.floor(availableParallelism() / 2));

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
/** @type {typeof import('../test/accessibility.ts')} */
const { findBarriers, waitUntilStill } = await loadModule('test/accessibility.ts');
await mkdir(FOLDER, { recursive: true });

/** @param {string} subject @param {unknown} problem */
function fail(subject, problem) {
  console.error(`${subject}: ${problem instanceof Error ? problem.message : problem}`);
  process.exitCode = 1;
}

/** @param {AppRun} run @param {string} name @param {typeof WINDOWS[number]} window @param {Show} [show] */
async function takePicture(run, name, { suffix, width, height }, show) {
  const picture = `${name}${suffix}`;
  try {
    // Without motion no picture catches an animation halfway.
    await run.page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
    await run.page.setViewport({ width, height });
    await run.reload();
    await show?.(run);
    await waitUntilStill(run.page);
    await run.page.screenshot({ path: join(FOLDER, `${picture}.png`) });
    console.log(`look/${picture}.png`);
    for (const barrier of await findBarriers(run.page)) fail(picture, barrier);
  } catch (error) {
    fail(picture, error);
  }
}

/** What one start of the application shows: a file's shared states in their order, or one picture. */
const visits = features.flatMap(({ file, start, states }) => {
  const pictures = Object.entries(states)
    .filter(([name]) => isWanted(file, name))
    .flatMap(([name, state]) => WINDOWS.map((window) => ({ name, state, window })));
  const shared = pictures.flatMap(({ state, ...picture }) =>
    typeof state === 'function' ? [{ ...picture, show: state }] : [],
  );
  const own = pictures.flatMap(({ state, ...picture }) =>
    typeof state === 'function'
      ? []
      : [{ file, start: state.start, pictures: [{ ...picture, show: state.show }] }],
  );
  return shared.length > 0 ? [{ file, start, pictures: shared }, ...own] : own;
});
// The long ones first, so that none of them is left to run alone at the end.
visits.sort((a, b) => b.pictures.length - a.pictures.length);

async function takeVisits() {
  for (let visit = visits.shift(); visit; visit = visits.shift()) {
    try {
      const run = await startRun(visit.start);
      for (const { name, window, show } of visit.pictures) await takePicture(run, name, window, show);
      await run.close();
    } catch (error) {
      fail(visit.file, error);
    }
  }
}

await Promise.all(Array.from({ length: RUNS_AT_ONCE }, takeVisits));
