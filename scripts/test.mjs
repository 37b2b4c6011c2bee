// `npm test`: everything that must hold before a change lands. What follows the command goes to Vitest as it is.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join, resolve } from 'node:path';
import { setUpComparisons, setUpOrExit } from './setup.mjs';

const ROOT = resolve(import.meta.dirname, '..');

setUpOrExit();
setUpComparisons();
const { build } = await import('./build.mjs');
const { check } = await import('./check.mjs');

// The runs of the whole application start from the build.
const { problems, milliseconds } = await build();
for (const problem of problems) console.error(problem);
console.log(`Build: ${problems.length === 0 ? 'ok' : 'FAILED'} (${Math.round(milliseconds)} ms)`);

const checking = check();
const vitest = spawn(
  process.execPath,
  [join(ROOT, 'node_modules', 'vitest', 'vitest.mjs'), 'run', ...process.argv.slice(2)],
  { cwd: ROOT, stdio: ['ignore', 'inherit', 'inherit'] },
);
const [code] = await once(vitest, 'exit');
const checked = await checking;
console.log(`Types, lint and format: ${checked ? 'ok' : 'FAILED'}`);

const passed = code === 0 && checked && problems.length === 0;
console.log(passed ? 'All in order.' : 'Something failed; see above.');
process.exit(passed ? 0 : 1);
