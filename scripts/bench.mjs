// `npm run bench [file …]`: the times of the files in `scripts/bench/`, each beside something comparable from the same run.
import { listFeatures, readChoiceOrExit } from './feature-files.mjs';
import { setUpOrExit } from './setup.mjs';

const files = listFeatures('bench');
const isWanted = readChoiceOrExit(files);

setUpOrExit();
const { build } = await import('./build.mjs');
await build();

for (const file of files.filter((name) => isWanted(name))) {
  /** @type {{ bench(): Promise<import('./bench-kit.mjs').Row[]> }} */
  const { bench } = await import(`./bench/${file}.mjs`);
  for (const { name, ours, other, theirs, unit = 'ms' } of await bench()) {
    const show = (/** @type {number} */ value) =>
      `${value.toFixed(unit && value < 100 ? 1 : 0)} ${unit}`.padStart(10);
    console.log(`${name.padEnd(34)}${show(ours)}   ${other.padEnd(12)}${show(theirs)}`);
  }
}
