/*
 * Joins the rows of the in-page storage benchmark with one for start-up, which compares a profile
 * of 2,000 stored chats with an empty one. Both profiles are prepared first, the manifest is
 * written into one, and only then are their starts timed. The figure is the gap between two
 * requests of the page, not the whole start.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { benchInPage, compare, prepareRun, timeStart } from '../bench-kit.mjs';
import { loadModule } from '../load-module.mjs';

const STORAGE_BENCH = 'app/src/js/testing/storage-bench.ts';

/** The part of start-up that the stored chats can hold up: from reading their list to opening the helper's socket. */
const TREE_TO_SOCKET = `(() => {
  const requests = performance.getEntriesByType('resource');
  const startOf = (path) => requests.find(({ name }) => name.endsWith(path))?.startTime;
  return startOf('/health') - startOf('/storage/v1/load');
})()`;

async function benchStoredChats() {
  /** @type {typeof import('../../app/src/js/testing/storage-bench.ts')} */
  const { manifestWithChats } = await loadModule(STORAGE_BENCH);
  const withChats = await prepareRun({ signedIn: false });
  const without = await prepareRun({ signedIn: false });
  await mkdir(join(withChats.userData, 'projects'), { recursive: true });
  await writeFile(join(withChats.userData, 'projects', 'manifest.json'), manifestWithChats(2000));
  const { ours, theirs } = await compare({
    ours: () => timeStart(withChats, TREE_TO_SOCKET),
    theirs: () => timeStart(without, TREE_TO_SOCKET),
  });
  await Promise.all([withChats.close(), without.close()]);
  // The allowance is fixed, not a ratio: if 150 ms pass without chats, 250 may pass with them.
  return { name: 'start-up with 2,000 stored chats', ours, other: 'with none', theirs, limit: theirs + 100 };
}

/** @returns {Promise<import('../bench-kit.mjs').Row[]>} */
export async function bench() {
  // The in-page rows are awaited first, so the two benchmarks don't compete for the processor.
  return [...(await benchInPage(STORAGE_BENCH, 'benchStorage')), await benchStoredChats()];
}
