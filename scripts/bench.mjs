// `npm run bench [file …]`: the times of the files in `scripts/bench/`, each beside something comparable from the same run.
import { availableParallelism, loadavg } from 'node:os';
import { listFeatures, readChoiceOrExit } from './feature-files.mjs';
import { setUpOrExit } from './setup.mjs';

const files = listFeatures('bench');
const isWanted = readChoiceOrExit(files);

setUpOrExit();
const { build } = await import('./build.mjs');
await build();

/** @param {import('./bench-kit.mjs').Row} row */
const isPastLimit = ({ ours, limit }) => limit !== undefined && !(ours <= limit);

/** @param {import('./bench-kit.mjs').Row} row */
function describe(row) {
  const { name, ours, other = '', theirs, limit, unit = 'ms' } = row;
  const show = (/** @type {number} */ value) =>
    `${value.toFixed(unit && value < 100 ? 1 : 0).padStart(6)} ${unit.padEnd(2)}`;
  const columns = [
    `  ${name}`.padEnd(42),
    show(ours),
    other.padEnd(12),
    (theirs === undefined ? '' : show(theirs)).padEnd(9),
    (theirs ? `${(ours / theirs).toFixed(1)} ×` : '').padStart(7),
    limit === undefined ? '' : `limit ${show(limit)}`,
    isPastLimit(row) ? 'PAST ITS LIMIT' : '',
  ];
  return columns.join('  ').trimEnd();
}

let pastLimit = 0;
for (const file of files.filter((name) => isWanted(name))) {
  const started = Date.now();
  /** @type {{ bench(): Promise<import('./bench-kit.mjs').Row[]> }} */
  const { bench } = await import(`./bench/${file}.mjs`);
  const rows = await bench();
  const seconds = Math.round((Date.now() - started) / 1000);
  console.log(`${file} (${seconds} s, load ${loadavg()[0]?.toFixed(1)} on ${availableParallelism()} cores)`);
  for (const row of rows) console.log(describe(row));
  pastLimit += rows.filter(isPastLimit).length;
}
if (pastLimit > 0) {
  console.log(`\nRows past their limit: ${pastLimit}. The limits are those of a quiet machine.`);
  process.exitCode = 1;
}
