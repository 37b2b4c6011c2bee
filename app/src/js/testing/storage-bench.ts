/** Times what the store does on the page's thread, with a helper that costs nothing. */

import { ChatSyncCommitService } from '../chats/cloud/chat-sync-commit.ts';
import { createShellChatSyncFileAdapter } from '../chats/cloud/chat-sync-file-adapter.ts';
import { buildChatCommitMetadata, buildChatSyncDescriptor } from '../chats/storage/chat-commits.ts';
import { DurableStore } from '../chats/storage/durable-store.ts';
import { createDefaultProject, serializeManifest } from '../chats/storage/project-tree.ts';
import { StorageClient } from '../chats/storage/storage-client.ts';
import { StorePaths } from '../chats/storage/store-paths.ts';
import type { Chat } from '../core/records.ts';
import { MAX_HOLD_MS, type PageBenchRow } from './page-bench.ts';
import { testChat } from './storage-kit.ts';
import { createTestHub } from './test-hub.ts';

/**
 * An odd count has one true middle value: with five sorted times, index Math.floor(5 / 2) = 2 is
 * the third, with two on either side.
 */
const ROUNDS = 5;
const PATHS = new StorePaths('/data');

/**
 * Every helper operation resolves with the same success answer, so what remains to be measured is
 * the page's own work. The mutable parts are built anew for each call, and two stores share
 * nothing but the paths.
 */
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
  // The clock starts before the work is called, so its synchronous first part counts as a hold
  // too.
  let lastTurn = performance.now();
  let longest = 0;
  const noteTurn = () => {
    const now = performance.now();
    longest = Math.max(longest, now - lastTurn);
    lastTurn = now;
  };
  // A tick can run only when the thread is free, so the gap between two ticks shows how long
  // something kept it. Even idle gaps last a few milliseconds, as browsers clamp repeating timers.
  const timer = setInterval(noteTurn, 1);
  await work();
  clearInterval(timer);
  // Closes the stretch since the last tick. Work that never lets the timer run would otherwise
  // give 0.
  noteTurn();
  return longest;
}

/** The median of several runs: a busy machine has bad moments. */
async function median(run: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) times.push(await run());
  // The comparison is needed because toSorted orders by text without one, putting 10 before 9.
  return times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? Number.NaN;
}

/**
 * Each item holds 46 lines of 43 characters, which is 1,978; ten thousand of them make about 20
 * million characters, the "20 MB" in the names of the rows.
 */
function largeChat(): Chat {
  const chat = testChat('large', 10_000);
  for (const item of chat.timeline ?? []) {
    Object.assign(item, { content: 'local coins = player:WaitForChild("Coins")\n'.repeat(46) });
  }
  return chat;
}

async function benchLargeChat(): Promise<PageBenchRow> {
  const chat = largeChat();
  const ours = await median(async () => {
    const store = openStore();
    // Each round adopts the chat into a fresh store before the clock starts, so only the save is
    // timed.
    const projects = store.adopt({ projects: [], source: 'nothing', recovered: false }, [
      { ...createDefaultProject(), chats: [chat] },
    ]);
    return longestHold(() => store.save(() => projects, new Set()));
  });
  // The yardstick: a single JSON.stringify cannot be interrupted, so nearly its whole duration is
  // one hold.
  const inOnePiece = async () => new Blob([JSON.stringify(chat)]);
  const theirs = await median(() => longestHold(inOnePiece));
  return { name: 'longest hold of saving 20 MB', ours, other: 'in one piece', theirs, limit: MAX_HOLD_MS };
}

/** From the event to the site's answer, for a chat that is deleted and has a transcript as long as itself. */
async function benchLargeCommit(): Promise<PageBenchRow> {
  const chat = largeChat();
  // The balloon takes two UTF-16 units but four bytes in UTF-8, so offsets in characters and in
  // bytes drift apart with every line.
  const transcript = (chat.timeline ?? []).map((item) => `${JSON.stringify(item)} 🎈\n`).join('');
  const answer = new Blob([JSON.stringify({ success: true, content: transcript })]);
  const resolved = JSON.stringify({ success: true, agent_chat_file: {} });
  // A body can be read only once, so each request gets a new Response over the same prepared data.
  const fetchImpl = async (url: unknown) => new Response(String(url).endsWith('/read') ? answer : resolved);
  globalThis.fetch = async () => new Response();
  const hub = createTestHub({ chats: [] });
  // The test hub throws for these two results, and a commit needs them, so the real builders are
  // bound to this hub.
  Object.assign(hub.projectManager.syncManager, {
    buildChatCommitMetadata: buildChatCommitMetadata.bind(null, hub),
    buildChatSyncDescriptor: buildChatSyncDescriptor.bind(null, hub),
  });
  const service = new ChatSyncCommitService(hub, {
    fileAdapter: createShellChatSyncFileAdapter({ fetchImpl }),
  });
  const commit = async () => {
    service.scheduleChatCommit({ chatId: chat.id, deletedChat: chat });
    // A commit that gave up early would look fast, so a failure ends the bench instead of giving a
    // time.
    if (!(await service.flushChatCommit(chat.id))) throw new Error('The commit has failed');
  };
  const inOnePiece = async () => {
    const { content } = JSON.parse(await answer.text());
    return new Blob([JSON.stringify({ chat: JSON.stringify(chat, null, 2), content })]);
  };
  const ours = await median(() => longestHold(commit));
  const theirs = await median(() => longestHold(inOnePiece));
  return {
    name: 'longest hold of committing 20 MB',
    ours,
    other: 'in one piece',
    theirs,
    limit: MAX_HOLD_MS,
  };
}

export async function benchStorage(): Promise<PageBenchRow[]> {
  // The awaits run in turn; side by side, each bench would count the other's work as a hold.
  return [await benchLargeChat(), await benchLargeCommit()];
}

/** For a start of the whole application. */
export function manifestWithChats(count: number): string {
  const chats = Array.from({ length: count }, (_, index) => testChat(`chat-${index}`));
  return serializeManifest([{ ...createDefaultProject(), chats }], PATHS);
}
