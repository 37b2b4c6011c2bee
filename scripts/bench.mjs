// `npm run bench`: how long the application takes, each time beside something comparable from the same run.
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { findBrowser } from './browser.mjs';
import { setUpOrExit } from './setup.mjs';

/** @typedef {{ name: string, ours: number, other: string, theirs: number, unit?: 'ms' | 'MB' }} Row in milliseconds unless it says otherwise */

const ROOT = resolve(import.meta.dirname, '..');
const ROUNDS = 5;
/** By then everything has been painted, as a rule: what reads the times must not take part in them. */
const SETTLE_MS = 3000;
const OFF_SCREEN = process.env.DISPLAY || process.env.WAYLAND_DISPLAY ? '' : '1';

setUpOrExit();
const { build } = await import('./build.mjs');
const { loadModule } = await import('./load-module.mjs');
const { launch } = await import('puppeteer-core');
await build();

/** @param {number[]} values */
const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

/**
 * The medians of two measurements, taken in turns.
 * @param {() => Promise<number>} measureOurs
 * @param {() => Promise<number>} measureTheirs
 */
async function compare(measureOurs, measureTheirs) {
  /** @type {number[]} */
  const ours = [];
  /** @type {number[]} */
  const theirs = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const [our, their] = [await measureOurs(), await measureTheirs()];
    // The first round creates both profiles.
    if (round === 0) continue;
    ours.push(our);
    theirs.push(their);
  }
  return /** @type {const} */ ([median(ours), median(theirs)]);
}

/** When the page first showed something, in epoch milliseconds. */
const FIRST_PAINT = 'performance.timeOrigin + performance.getEntriesByName("first-paint")[0]?.startTime';
/** The part of start-up that the stored chats can hold up: from reading their list to opening the helper's socket. */
const TREE_TO_SOCKET = `(() => {
  const requests = performance.getEntriesByType('resource');
  const startOf = (path) => requests.find(({ name }) => name.endsWith(path))?.startTime;
  return startOf('/health') - startOf('/storage/v1/load');
})()`;

/** @param {import('puppeteer-core').Page | undefined} page @param {string} time none yet while it isn't a number */
async function readTime(page, time) {
  if (!page) throw new Error('The browser has opened no window');
  return Number(await (await page.waitForFunction(time, { polling: 500 })).jsonValue());
}

/** @type {typeof import('../test/application.ts')} */
const { startApplication } = await loadModule('test/application.ts');
/** @type {typeof import('../peers/start.ts')} */
const { startPeers } = createRequire(import.meta.url)('../build/peers/start.cjs');

/**
 * Starts the application with everything around it, as often as it is asked to.
 * @param {string} userData
 */
async function prepareApplication(userData) {
  const peers = await startPeers({ userData });
  return {
    close: () => peers.close(),
    /** @param {string} time */
    async run(time) {
      const application = startApplication({
        userData,
        services: peers.services,
        env: { QUORVEX_OFFSCREEN: OFF_SCREEN },
      });
      await delay(SETTLE_MS);
      const value = await readTime(await application.page(), time);
      application.host.kill('SIGTERM');
      await application.ended;
      return value;
    },
  };
}

/** @returns {Promise<Row>} */
async function benchStart() {
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-bench-'));
  const application = await prepareApplication(join(folder, 'user-data'));

  async function timeApplication() {
    const started = Date.now();
    return (await application.run(FIRST_PAINT)) - started;
  }

  async function timeEmptyWindow() {
    const page = join(folder, 'empty.html');
    await writeFile(page, '<!doctype html><title>Empty</title><body style="background: #222">');
    const started = Date.now();
    const browser = await launch({
      executablePath: findBrowser() ?? 'chromium',
      headless: Boolean(OFF_SCREEN),
      pipe: true,
      userDataDir: join(folder, 'empty'),
      defaultViewport: null,
      args: [`--app=${pathToFileURL(page)}`, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    });
    await delay(SETTLE_MS);
    const [window] = await browser.pages();
    const painted = await readTime(window, FIRST_PAINT);
    await browser.close();
    return painted - started;
  }

  const [ours, theirs] = await compare(timeApplication, timeEmptyWindow);
  await application.close();
  await rm(folder, { recursive: true, force: true });
  return { name: 'start to first paint', ours, other: 'empty window', theirs };
}

/** @returns {Promise<Row>} */
async function benchStoredChats() {
  /** @type {typeof import('../app/src/js/testing/storage-bench.ts')} */
  const { manifestWithChats } = await loadModule('app/src/js/testing/storage-bench.ts');
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-bench-'));
  await mkdir(join(folder, 'full', 'projects'), { recursive: true });
  await writeFile(join(folder, 'full', 'projects', 'manifest.json'), manifestWithChats(2000));
  const withChats = await prepareApplication(join(folder, 'full'));
  const without = await prepareApplication(join(folder, 'empty'));
  const [ours, theirs] = await compare(
    () => withChats.run(TREE_TO_SOCKET),
    () => without.run(TREE_TO_SOCKET),
  );
  await Promise.all([withChats.close(), without.close()]);
  await rm(folder, { recursive: true, force: true });
  return { name: 'start-up with 2,000 stored chats', ours, other: 'with none', theirs };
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

/** Modules that time parts of the page in a browser, each with the function that gives its rows. */
const PAGE_BENCHES = {
  'app/src/js/testing/timeline-bench.ts': 'benchTimeline',
  'app/src/js/testing/storage-bench.ts': 'benchStorage',
};

/** @returns {Promise<Row[]>} */
async function benchPage() {
  const { default: esbuild } = await import('esbuild');
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-bench-'));
  const built = resolve(ROOT, 'build/app/src');
  const markup = await readFile(join(built, 'index.html'), 'utf8');
  // The application's markup and styles, without its script and the policy that allows nothing else.
  const empty = markup
    .replace(/<meta http-equiv="Content-Security-Policy"[^>]*>/i, '')
    .replace(/<script[^>]*><\/script>/g, '')
    .replace('<head>', `<head><base href="${pathToFileURL(built)}/">`);
  const address = join(folder, 'bench.html');
  await writeFile(address, empty);
  const browser = await launch({
    executablePath: findBrowser() ?? 'chromium',
    pipe: true,
    defaultViewport: { width: 1200, height: 800 },
    args: [
      '--js-flags=--expose-gc',
      '--enable-precise-memory-info',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
  });
  /** @type {Row[]} */
  const rows = [];
  for (const [entry, run] of Object.entries(PAGE_BENCHES)) {
    const { outputFiles } = await esbuild.build({
      absWorkingDir: ROOT,
      entryPoints: [entry],
      bundle: true,
      write: false,
      format: 'iife',
      globalName: 'bench',
      define: { PACKAGED_BUILD: 'false' },
    });
    const page = await browser.newPage();
    await page.goto(pathToFileURL(address).href);
    await page.addScriptTag({ content: outputFiles[0]?.text ?? '' });
    rows.push(.../** @type {Row[]} */ (await page.evaluate(`bench.${run}()`)));
    await page.close();
  }
  await browser.close();
  await rm(folder, { recursive: true, force: true });
  return rows;
}

const rows = [...(await benchPage()), await benchStart(), await benchStoredChats(), ...(await benchShell())];
for (const { name, ours, other, theirs, unit = 'ms' } of rows) {
  const show = (/** @type {number} */ value) => `${value.toFixed(value < 10 ? 1 : 0)} ${unit}`.padStart(10);
  console.log(`${name.padEnd(34)}${show(ours)}   ${other.padEnd(12)}${show(theirs)}`);
}
