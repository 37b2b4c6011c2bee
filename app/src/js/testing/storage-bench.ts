/** Times what the store does on the page's thread, with a helper that costs nothing. */

import { DurableStore } from '../chats/storage/durable-store.ts';
import { createDefaultProject, serializeManifest } from '../chats/storage/project-tree.ts';
import { StorageClient } from '../chats/storage/storage-client.ts';
import { StorePaths } from '../chats/storage/store-paths.ts';
import { testChat } from './storage-kit.ts';
import type { PageBenchRow } from './timeline-bench.ts';

const ROUNDS = 5;
const PATHS = new StorePaths('/data');

function openStore(): DurableStore {
  const answer = async () => ({ success: true, revision: 1 });
  const helper = {
    load: answer,
    commit: answer,
    recover: answer,
    listBackups: answer,
    delete: answer,
    sweep: answer,
  };
  return new DurableStore(
    new StorageClient(helper, {}, PATHS),
    {},
    PATHS,
    {
      selection: () => ({ provider: 'claude', model: '' }),
      markDirty() {},
    },
    () => false,
  );
}

/** The longest time in which the page had no turn. */
async function longestHold(work: () => Promise<unknown>): Promise<number> {
  let lastTurn = performance.now();
  let longest = 0;
  const noteTurn = () => {
    const now = performance.now();
    longest = Math.max(longest, now - lastTurn);
    lastTurn = now;
  };
  const timer = setInterval(noteTurn, 1);
  await work();
  clearInterval(timer);
  noteTurn();
  return longest;
}

/** The median of several runs: a busy machine has bad moments. */
async function median(run: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) times.push(await run());
  return times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? Number.NaN;
}

async function benchLargeChat(): Promise<PageBenchRow> {
  const chat = testChat('large', 10_000);
  for (const item of chat.timeline ?? []) {
    Object.assign(item, { content: 'local coins = player:WaitForChild("Coins")\n'.repeat(46) });
  }
  const ours = await median(async () => {
    const store = openStore();
    const projects = store.adopt({ projects: [], source: 'nothing', recovered: false }, [
      { ...createDefaultProject(), chats: [chat] },
    ]);
    return longestHold(() => store.save(projects, new Set()));
  });
  const inOnePiece = async () => new Blob([JSON.stringify(chat)]);
  const theirs = await median(() => longestHold(inOnePiece));
  return { name: 'longest hold of saving 20 MB', ours, other: 'in one piece', theirs };
}

export async function benchStorage(): Promise<PageBenchRow[]> {
  return [await benchLargeChat()];
}

/** For a start of the whole application. */
export function manifestWithChats(count: number): string {
  const chats = Array.from({ length: count }, (_, index) => testChat(`chat-${index}`));
  return serializeManifest([{ ...createDefaultProject(), chats }], PATHS);
}
