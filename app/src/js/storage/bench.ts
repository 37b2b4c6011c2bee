/** Times what the store does on the page's thread, with a helper that costs nothing. */
import type { Project } from '../core/records.ts';
import type { HelperStorageAdapter, StorageRequest, StorageResult } from '../helper-storage-adapter.ts';
import type { PageBenchRow } from '../message-renderer/bench.ts';
import { DurableStore } from './durable-store.ts';
import { createDefaultProject } from './project-tree.ts';
import { StorageClient } from './storage-client.ts';
import { StorePaths } from './store-paths.ts';
import { testChat } from './test-kit.ts';

/**
 * An odd count gives `median` one middle value: Math.floor(5 / 2) is 2, the third of five sorted
 * times.
 */
const ROUNDS = 5;
const STORED_CHATS = 2000;

/** Keeps the manifest's text and counts revisions. */
class MemoryHelper {
  /**
   * Held as a promise because a Blob's text arrives asynchronously: `commit` stores it without
   * waiting and `load` awaits it, so a load right after a commit still sees the new text.
   */
  private manifest: Promise<string> = Promise.resolve('');
  private readonly revisions = new Map<string, number>();

  readonly adapter: HelperStorageAdapter = {
    load: (request) => this.load(request),
    commit: (request) => this.commit(request),
    recover: async () => ({ success: true }),
    listBackups: async () => ({ success: true }),
    delete: async () => ({ success: true }),
    sweep: async () => ({ success: true }),
  };

  private async load(request: StorageRequest): Promise<StorageResult> {
    const text = 'kind' in request && request.kind === 'manifest' ? await this.manifest : '';
    // The client remembers this answer as revision 0, so its first commit goes out expecting 0
    // instead of being given up.
    if (!text) return { success: false, status: 'missing', revision: 0 };
    // The committed body wraps the document together with its target and expected revision; only
    // the part under `content` goes back.
    return { success: true, content: JSON.parse(text).content, revision: 1 };
  }

  private async commit(request: StorageRequest): Promise<StorageResult> {
    if (!(request instanceof Blob)) return { success: false };
    const target = await request.slice(0, 60).text();
    if (target.startsWith('{"kind":"manifest"')) this.manifest = request.text();
    const revision = (this.revisions.get(target) ?? 0) + 1;
    this.revisions.set(target, revision);
    return { success: true, revision };
  }
}

/**
 * Builds a new client and store on each call, so nothing an earlier one remembered shortens a run.
 * Whatever has to outlast a store must be in the helper.
 */
function openStore(helper: MemoryHelper): DurableStore {
  const paths = new StorePaths('/data');
  return new DurableStore(new StorageClient(helper.adapter, {}, paths), {}, paths, {
    paths,
    selection: () => ({ provider: 'claude', model: '' }),
    markDirty() {},
  });
}

async function openTree(store: DurableStore): Promise<Project[]> {
  return store.adopt(await store.readTree(), []);
}

/** Milliseconds from start to end, and the longest time in which the page had no turn. */
async function time(work: () => Promise<unknown>): Promise<{ total: number; hold: number }> {
  const start = performance.now();
  let lastTurn = start;
  let hold = 0;
  const noteTurn = () => {
    const now = performance.now();
    // The timer marks the page's turns, and the widest gap between two marks wins: with turns at
    // 1, 2 and 42 ms the hold is 40.
    hold = Math.max(hold, now - lastTurn);
    lastTurn = now;
  };
  const timer = setInterval(noteTurn, 1);
  await work();
  const total = performance.now() - start;
  clearInterval(timer);
  // Counts the stretch since the last tick. Without it, work that never lets the timer fire would
  // report a hold of 0.
  noteTurn();
  return { total, hold };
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
    // 43 characters a line times 46 lines is 1,978 for each message, so 10,000 messages come to
    // about 19.8 million.
    Object.assign(item, { content: 'local coins = player:WaitForChild("Coins")\n'.repeat(46) });
  }
  const ours = await median(async () => {
    const store = openStore(new MemoryHelper());
    const [project = createDefaultProject()] = await openTree(store);
    project.chats.push(chat);
    return (await time(() => store.save([project], new Set()))).hold;
  });
  // JSON.stringify goes through the whole chat without a pause, so the hold comes close to the
  // total time.
  const inOnePiece = async () => new Blob([JSON.stringify(chat)]);
  const theirs = await median(async () => (await time(inOnePiece)).hold);
  return { name: 'longest hold of saving 20 MB', ours, other: 'in one piece', theirs };
}

async function benchStart(): Promise<PageBenchRow> {
  const helper = new MemoryHelper();
  const store = openStore(helper);
  const projects = await openTree(store);
  const chats = Array.from({ length: STORED_CHATS }, (_, index) => testChat(`chat-${index}`, 2));
  projects[0]?.chats.push(...chats);
  await store.save(projects, new Set());
  // Each round opens a new store over the same helper. The second call, with a helper that was
  // never written to, shows what opening costs when nothing is stored.
  const load = (from: MemoryHelper) =>
    median(async () => (await time(() => openTree(openStore(from)))).total);
  return {
    name: 'load 2,000 stored chats',
    ours: await load(helper),
    other: 'none',
    theirs: await load(new MemoryHelper()),
  };
}

export async function benchStorage(): Promise<PageBenchRow[]> {
  // The two run one after the other, so neither adds to the other's times.
  return [await benchLargeChat(), await benchStart()];
}
