import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { compare, OFF_SCREEN, prepareRun, SETTLE_MS, startRun, timeStart } from '../bench-kit.mjs';
import { findBrowser } from '../browser.mjs';
import { loadModule } from '../load-module.mjs';

/** @type {typeof import('../../app/platform/chromium/browser.ts')} */
const { Browser } = await loadModule('app/platform/chromium/browser.ts');

/** In empty windows. About a tenth above what was measured, so that a real slowdown shows. */
const LIMITS = { paint: 1.75, ready: 2.4 };

/** When the page first showed something, in epoch milliseconds. */
const FIRST_PAINT = 'performance.timeOrigin + performance.getEntriesByName("first-paint")[0]?.startTime';

/** When the chat of last time had been painted and the composer could send to the helper. */
const READY = `performance.timeOrigin + Math.max(
  ...['chat-restored', 'helper-connected'].map((name) => performance.getEntriesByName(name)[0]?.startTime),
) * (document.querySelector('#messages .user') ? 1 : NaN)`;

/** @param {import('../../test/app-kit.ts').AppRun} run @param {string} moment */
async function timeApplication(run, moment) {
  const started = Date.now();
  return (await timeStart(run, moment)) - started;
}

/** Signed in, with a finished turn in the open chat. */
async function prepareReturningUser() {
  const run = await startRun();
  await run.ask('Add a coin');
  await run.waitForTurn('running');
  await run.waitForTurn('over');
  await run.quit();
  return run;
}

async function prepareUserOfSlowClis() {
  const run = await prepareReturningUser();
  for (const cli of ['claude', 'codex']) {
    await writeFile(join(run.userData, cli, cli), '#!/bin/sh\nexec sleep 10\n', { mode: 0o755 });
  }
  return run;
}

/** @returns {Promise<import('../bench-kit.mjs').Row[]>} */
export async function bench() {
  const run = await prepareRun({ signedIn: false });
  const returning = await prepareReturningUser();
  const withSlowClis = await prepareUserOfSlowClis();

  async function timeEmptyWindow() {
    const page = join(run.userData, 'empty.html');
    await writeFile(page, '<!doctype html><title>Empty</title><body style="background: #222">');
    const started = Date.now();
    // As the application's own window starts and opens, or the two can't be compared.
    const browser = new Browser({
      executable: findBrowser() ?? 'chromium',
      profile: join(run.userData, 'empty'),
      headless: Boolean(OFF_SCREEN),
      switches: [],
    });
    await browser.ready();
    const place = { url: pathToFileURL(page).href, width: 1200, height: 800 };
    const { session } = await browser.openWindow(place);
    await Promise.all([session.send('Runtime.runIfWaitingForDebugger'), browser.releaseDocuments()]);
    let painted = Number.NaN;
    while (Number.isNaN(painted)) {
      await delay(SETTLE_MS);
      const { result } = await session.send('Runtime.evaluate', { expression: FIRST_PAINT });
      painted = Number(result.value);
    }
    await browser.stop();
    return painted - started;
  }

  try {
    const { paint, empty, ready, slowReady } = await compare({
      paint: () => timeApplication(run, FIRST_PAINT),
      empty: timeEmptyWindow,
      ready: () => timeApplication(returning, READY),
      slowReady: () => timeApplication(withSlowClis, READY),
    });
    const beside = { other: 'empty window', theirs: empty };
    return [
      { name: 'start to first paint', ours: paint, ...beside, limit: LIMITS.paint * empty },
      { name: 'start to chat and composer ready', ours: ready, ...beside, limit: LIMITS.ready * empty },
      { name: 'the same, agent CLIs take 10 s', ours: slowReady, ...beside, limit: LIMITS.ready * empty },
    ];
  } finally {
    await Promise.all([run, returning, withSlowClis].map((each) => each.close()));
  }
}
