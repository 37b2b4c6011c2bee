// `npm run bench`: how long the application takes, each time beside something comparable from the same run.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { findBrowser } from './browser.mjs';
import { setUpOrExit } from './setup.mjs';

/** @typedef {{ name: string, ours: number, other: string, theirs: number }} Row times in milliseconds */

const ROUNDS = 5;
/** Long after everything has been painted: what reads the times must not take part in them. */
const SETTLE_MS = 3000;
const FIRST_PAINT = 'performance.timeOrigin + performance.getEntriesByName("first-paint")[0].startTime';

setUpOrExit();
const { build } = await import('./build.mjs');
const { loadModule } = await import('./load-module.mjs');
const { launch } = await import('puppeteer-core');
await build();

/** @param {number[]} values */
const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

/** @returns {Promise<Row>} */
async function benchStart() {
  /** @type {typeof import('../test/application.ts')} */
  const { startApplication } = await loadModule('test/application.ts');
  /** @type {typeof import('../peers/start.ts')} */
  const { startPeers } = createRequire(import.meta.url)('../build/peers/start.cjs');
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-bench-'));
  const userData = join(folder, 'user-data');
  const peers = await startPeers({ userData });
  const offScreen = process.env.DISPLAY || process.env.WAYLAND_DISPLAY ? '' : '1';

  async function timeApplication() {
    const started = Date.now();
    const application = startApplication({
      userData,
      services: peers.services,
      env: { QUORVEX_OFFSCREEN: offScreen },
    });
    await delay(SETTLE_MS);
    const painted = Number(await (await application.page()).evaluate(FIRST_PAINT));
    application.host.kill('SIGTERM');
    await application.ended;
    return painted - started;
  }

  async function timeEmptyWindow() {
    const page = join(folder, 'empty.html');
    await writeFile(page, '<!doctype html><title>Empty</title><body style="background: #222">');
    const started = Date.now();
    const browser = await launch({
      executablePath: findBrowser() ?? 'chromium',
      headless: Boolean(offScreen),
      pipe: true,
      userDataDir: join(folder, 'empty'),
      defaultViewport: null,
      args: [`--app=${pathToFileURL(page)}`, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    });
    await delay(SETTLE_MS);
    const [window] = await browser.pages();
    const painted = Number(await window?.evaluate(FIRST_PAINT));
    await browser.close();
    return painted - started;
  }

  /** @type {number[]} */
  const ours = [];
  /** @type {number[]} */
  const theirs = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const [application, empty] = [await timeApplication(), await timeEmptyWindow()];
    // The first round creates both profiles.
    if (round > 0) {
      ours.push(application);
      theirs.push(empty);
    }
  }
  await peers.close();
  await rm(folder, { recursive: true, force: true });
  return { name: 'start to first paint', ours: median(ours), other: 'empty window', theirs: median(theirs) };
}

/** @returns {Promise<Row[]>} */
async function benchShell() {
  /** @type {{ benchHarness(): Promise<{ name: string, harnessMs: number, realMs: number }[]> }} */
  const { benchHarness } = await loadModule('app/src/js/quorvex-harness/bench.ts');
  const rows = await benchHarness();
  return rows.map(({ name, harnessMs, realMs }) => ({
    name,
    ours: harnessMs,
    other: 'real tool',
    theirs: realMs,
  }));
}

const rows = [await benchStart(), ...(await benchShell())];
const milliseconds = (/** @type {number} */ time) => `${time.toFixed(time < 10 ? 1 : 0)} ms`.padStart(10);
for (const { name, ours, other, theirs } of rows) {
  console.log(`${name.padEnd(34)}${milliseconds(ours)}   ${other.padEnd(12)}${milliseconds(theirs)}`);
}
