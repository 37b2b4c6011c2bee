import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { launch } from 'puppeteer-core';
import { compare, OFF_SCREEN, prepareRun, readTime, SETTLE_MS, timeStart } from '../bench-kit.mjs';
import { findBrowser } from '../browser.mjs';

/** When the page first showed something, in epoch milliseconds. */
const FIRST_PAINT = 'performance.timeOrigin + performance.getEntriesByName("first-paint")[0]?.startTime';

/** @returns {Promise<import('../bench-kit.mjs').Row[]>} */
export async function bench() {
  const run = await prepareRun({ signedIn: false });

  async function timeApplication() {
    const started = Date.now();
    return (await timeStart(run, FIRST_PAINT)) - started;
  }

  async function timeEmptyWindow() {
    const page = join(run.userData, 'empty.html');
    await writeFile(page, '<!doctype html><title>Empty</title><body style="background: #222">');
    const started = Date.now();
    const browser = await launch({
      executablePath: findBrowser() ?? 'chromium',
      headless: Boolean(OFF_SCREEN),
      pipe: true,
      userDataDir: join(run.userData, 'empty'),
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
  await run.close();
  return [{ name: 'start to first paint', ours, other: 'empty window', theirs }];
}
