// What the files in `bench/` measure with. Each of them exports `bench()`, which gives its rows.
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import esbuild from 'esbuild';
import { launch } from 'puppeteer-core';
import { findBrowser } from './browser.mjs';
import { loadModule } from './load-module.mjs';

/**
 * @typedef {object} Row
 * @property {string} name
 * @property {number} ours
 * @property {string} [other] what it stands beside
 * @property {number} [theirs]
 * @property {number} [limit] the most that `ours` may be
 * @property {'ms' | 'MB' | ''} [unit] milliseconds unless it says otherwise; a count has none
 */

const ROOT = resolve(import.meta.dirname, '..');
const ROUNDS = 5;
/** After this time everything has been painted, as a rule: what reads the times must not take part in them. */
export const SETTLE_MS = 3000;
export const OFF_SCREEN = process.env.DISPLAY || process.env.WAYLAND_DISPLAY ? '' : '1';

/** @type {typeof import('../test/app-kit.ts')} */
export const { prepareRun, startRun } = await loadModule('test/app-kit.ts');

/** @param {number[]} values */
export const median = (values) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

/**
 * The medians of several measurements, taken in turns.
 * @template {string} Name
 * @param {Record<Name, () => Promise<number>>} measurements
 */
export async function compare(measurements) {
  const series = Object.entries(measurements).map(([name, measure]) => ({
    name,
    measure,
    values: /** @type {number[]} */ ([]),
  }));
  for (let round = 0; round <= ROUNDS; round++) {
    for (const { measure, values } of series) values.push(await measure());
  }
  // The first round creates the profiles.
  const medians = series.map(({ name, values }) => [name, median(values.slice(1))]);
  return /** @type {Record<Name, number>} */ (Object.fromEntries(medians));
}

/** @param {import('puppeteer-core').Page | undefined} page @param {string} time none yet while it isn't a number */
export async function readTime(page, time) {
  if (!page) throw new Error('The browser has opened no window');
  return Number(await (await page.waitForFunction(time, { polling: 500 })).jsonValue());
}

/**
 * Starts the application, reads a time from its page and ends it again.
 * @param {import('../test/app-kit.ts').AppRun} run
 * @param {string} time
 */
export async function timeStart(run, time) {
  run.env.QUORVEX_OFFSCREEN = OFF_SCREEN;
  const application = run.launch();
  await delay(SETTLE_MS);
  const value = await readTime(await application.page(), time);
  await run.quit();
  return value;
}

/** Starts a browser without the application. @param {string[]} [args] */
export function launchBrowser(args = []) {
  return launch({
    executablePath: findBrowser() ?? 'chromium',
    pipe: true,
    defaultViewport: { width: 1200, height: 800 },
    args: [...args, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
  });
}

/**
 * Times a part of the page in a browser.
 * @param {string} entry a module, below the root of the checkout
 * @param {string} run its function that gives the rows
 */
export async function benchInPage(entry, run) {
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
  const browser = await launchBrowser(['--js-flags=--expose-gc', '--enable-precise-memory-info']);
  try {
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
    return /** @type {Row[]} */ (await page.evaluate(`bench.${run}()`));
  } finally {
    await browser.close();
    await rm(folder, { recursive: true, force: true });
  }
}
