/*
 * Runs the page's store and the helper as processes of their own and kills them at varying
 * moments, to check that reported saves last. Both work on one temporary folder in every round. A
 * page first reports what it found, then what each save has stored; the last report of a round is
 * what the next page must find at least.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import * as esbuild from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { randomFrom } from '../app/src/js/testing/random.ts';
import { findFreePort } from '../peers/shared/free-port.ts';
import type { StoreReport } from './store-crash-page.ts';

/**
 * Counted from 0, rounds 1, 3, 5 and 7 lose the helper, and in 1 and 5 the page goes on without
 * it. Round 8 checks what round 7 left.
 */
const ROUNDS = 9;

let folder = '';
let port = 0;
const running = new Set<ChildProcess>();

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvex-crash-'));
  await esbuild.build({
    absWorkingDir: join(import.meta.dirname, '..'),
    entryPoints: { page: 'test/store-crash-page.ts', helper: 'peers/helper/main.ts' },
    outdir: folder,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    format: 'esm',
    platform: 'node',
    define: { PACKAGED_BUILD: 'false' },
    banner: {
      js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
    },
  });
  port = await findFreePort();
});

afterAll(async () => {
  await Promise.all([...running].map(kill));
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

function start(name: 'page' | 'helper', seed = 0): ChildProcess {
  const env = { ...process.env, QUORVEX_USERDATA: folder, PORT: String(port), SEED: String(seed) };
  const child = fork(join(folder, `${name}.mjs`), { env, silent: true, execArgv: [] });
  running.add(child);
  return child;
}

async function kill(child: ChildProcess): Promise<void> {
  running.delete(child);
  // The exit event of an ended process is past, and waiting for it would never finish.
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  await once(child, 'exit');
}

async function startHelper(): Promise<ChildProcess> {
  const helper = start('helper');
  // The first output is taken as the sign that the helper is up.
  if (helper.stdout) await once(helper.stdout, 'data');
  return helper;
}

test('what was saved comes back, whenever page and helper are killed', { timeout: 300_000 }, async () => {
  const random = randomFrom(20_261);
  let helper = await startHelper();
  let saved: StoreReport['chats'] = {};

  for (let round = 0; round < ROUNDS; round += 1) {
    const page = start('page', round);
    const reports: StoreReport[] = [];
    page.on('message', (report: StoreReport) => reports.push(report));
    await once(page, 'message');

    const found = reports[0]?.chats ?? {};
    for (const [id, count] of Object.entries(saved)) {
      // The page went on after its last report; it may also have deleted its oldest chat then.
      if (id === Object.keys(saved).at(-1) && !(id in found)) continue;
      // More items than reported are fine, as a later save may have succeeded: 4 after 3 passes.
      // Damaged items are counted as -1 and fail.
      expect(found[id], `round ${round}, ${id}`).toBeGreaterThanOrEqual(count);
    }

    const saves = 1 + random(3);
    // The report of what was found counts too: for 2 saves the loop waits until there are 3
    // reports.
    while (reports.length <= saves) await once(page, 'message');
    await delay(random(80));
    const losesHelper = round % 2 === 1;
    const goesOnWithoutHelper = round % 4 === 1;
    if (losesHelper) await kill(helper);
    if (goesOnWithoutHelper) {
      // The first report may be of a save that had ended before.
      const known = reports.length;
      while (reports.length < known + 2) await once(page, 'message');
    } else if (losesHelper) {
      helper = await startHelper();
      await delay(random(200));
    }
    await kill(page);
    // The page is dead by now, so the new helper has just the files to go by.
    if (goesOnWithoutHelper) helper = await startHelper();
    saved = reports.at(-1)?.chats ?? {};
  }
});
