/** Times the chat with long timelines, in a page that has the application's markup and styles. */
import { isRecord } from '../core/outside-values.ts';
import type { Chat, TimelineItem } from '../core/records.ts';
import { StatusManager } from '../timeline/activity/status-manager.ts';
import { DiffPreview } from '../timeline/diffs/diff-preview.ts';
import { MessageRenderer } from '../timeline/list/message-renderer.ts';
import { byId, el } from '../ui/dom.ts';
import { MAX_HOLD_MS, type PageBenchRow } from './page-bench.ts';
import { createTestChat, createTestHub, type TestHub } from './test-hub.ts';

const REPLY =
  'The stage is **saved**, but every join resets the spawn.\n\n- `Progress.get` is read too early\n- so the first pad wins\n\n```lua\nlocal best = math.max(stage, Progress.get(player))\nProgress.set(player, best)\n```';

const DIFF = JSON.stringify({
  path: 'game.ServerScriptService.Checkpoints',
  diff: Array.from({ length: 20 }, (_, line) => ({
    type: line % 3 ? 'context' : 'added',
    lineNum: line + 1,
    content: '\tlocal best = math.max(stage, Progress.get(player))',
  })),
});

/** Turns of ten items: a prompt, work, an edit and an answer. */
function createTimeline(length: number): TimelineItem[] {
  return Array.from({ length }, (_, index): TimelineItem => {
    const base = { id: `item-${index}`, timestamp: 1_000_000 + index * 1000 };
    // Of every ten items, one is a prompt, one a diff, two are replies and six are statuses, so
    // 10,000 items make 1,000 turns.
    const step = index % 10;
    if (step === 0) return { ...base, type: 'user', content: `Save checkpoint ${index}` };
    // The content is the same for every diff, so the signature is taken from the item's id to tell
    // them apart.
    if (step === 7) return { ...base, type: 'diff', v: 2, sig: base.id, content: DIFF };
    if (step === 4 || step === 9) {
      return { ...base, type: 'assistant', content: REPLY, turnCostSettled: true, actionCost: 1.5 };
    }
    // Finalized, so no old step counts as still under way when a bench begins a new one.
    return { ...base, type: 'status', text: `Read L1-${index} game.Progress`, finalized: true };
  });
}

/**
 * The three managers that draw are the real ones, so their work is what gets timed. The others
 * still only note their calls or give fixed answers.
 */
function createHub(chats: Chat[]): TestHub {
  const hub = createTestHub({ chats });
  hub.statusManager = new StatusManager(hub);
  hub.messageRenderer = new MessageRenderer(hub);
  hub.diffPreview = new DiffPreview(hub);
  return hub;
}

/**
 * Resolves in the callback before the frame is painted, so waiting for this alone would leave the
 * painting out.
 */
const nextFrame = () => new Promise(requestAnimationFrame);
const nextTask = () => new Promise((resolve) => setTimeout(resolve));

async function openChat(hub: TestHub, chatId: string): Promise<number> {
  const started = performance.now();
  hub.store.setActiveChat(chatId);
  hub.renderMessages();
  await nextFrame();
  // The frame has been painted when the next task begins.
  await nextTask();
  return performance.now() - started;
}

const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

async function benchOpening(): Promise<PageBenchRow> {
  const long = createTestChat({ id: 'long', timeline: createTimeline(10_000) });
  const short = createTestChat({ id: 'short', timeline: createTimeline(20) });
  // The short chat comes first and is therefore active at the start. Each opening in the loop,
  // from the first on, is then a real change of chat.
  const hub = createHub([short, long]);
  const [ours, theirs]: [number[], number[]] = [[], []];
  for (let round = 0; round < 7; round += 1) {
    ours.push(await openChat(hub, long.id));
    theirs.push(await openChat(hub, short.id));
  }
  return {
    name: 'open a chat of 10,000 items',
    ours: median(ours),
    other: 'of 20 items',
    theirs: median(theirs),
    limit: 100,
  };
}

/**
 * These rounds run but are not counted, so one-time costs such as compiling code do not pass for a
 * hold.
 */
const WARM_UP = 20;

/** Adds a thousand messages one task after another, as they arrive, and gives the longest time between two tasks. */
async function findLongestHold(add: (index: number) => void): Promise<number> {
  let longest = 0;
  // Starts at -20 and counts from 0. Negative indexes still alternate in the caller, as -19 % 2 is
  // -1, which is truthy.
  for (let index = -WARM_UP; index < 1000; index += 1) {
    const started = performance.now();
    add(index);
    await nextTask();
    if (index >= 0) longest = Math.max(longest, performance.now() - started);
  }
  return longest;
}

async function benchAppending(): Promise<PageBenchRow> {
  const chat = createTestChat({ id: 'a', timeline: createTimeline(1000) });
  const hub = createHub([chat]);
  await openChat(hub, chat.id);
  // ActivityRows.show drops a step whose chat has no running turn, so the chat has to be
  // processing before statuses arrive.
  hub.startProcessingChat(chat.id);
  const ours = await findLongestHold((index) => {
    if (index % 2) hub.addAgentTextMessage(REPLY, chat);
    else hub.showStatus(`Editing ${index}`, 'game.Progress');
  });
  const list = byId('messages');
  // The yardstick fills the same list element, so the old rows have to go first.
  list.replaceChildren();
  const theirs = await findLongestHold(() => {
    list.append(el('div', {}, REPLY));
    // Keeps the yardstick's list at 200 elements, so its cost does not grow with the number of
    // messages.
    if (list.childElementCount > 200) list.firstElementChild?.remove();
    list.scrollIntoView({ block: 'end' });
  });
  return { name: 'longest hold of 1,000 new items', ours, other: 'plain text', theirs, limit: MAX_HOLD_MS };
}

/** In megabytes. The browser has to offer its collector and exact sizes. */
async function measureHeap(): Promise<number> {
  const collect: unknown = Reflect.get(globalThis, 'gc');
  // Several rounds with a frame between them, so that what a pending frame still holds can be
  // freed by a later collection.
  for (let round = 0; round < 3; round += 1) {
    await nextFrame();
    if (typeof collect === 'function') collect();
  }
  const memory: unknown = Reflect.get(performance, 'memory');
  // Bytes divided by 2 ** 20, so 52,428,800 become 50. Without the browser's memory figures the
  // result is NaN.
  return isRecord(memory) ? Number(memory.usedJSHeapSize) / 2 ** 20 : Number.NaN;
}

async function benchSwitching(): Promise<PageBenchRow> {
  const chats = ['a', 'b'].map((id) => createTestChat({ id, timeline: createTimeline(5000) }));
  const hub = createHub(chats);
  let afterTen = Number.NaN;
  for (let round = 0; round < 100; round += 1) {
    // Chat a is active at first, so round 0 opens b and every round switches.
    await openChat(hub, round % 2 ? 'a' : 'b');
    // Round 9 is the tenth switch. By then both chats have been drawn several times, so what is
    // kept after a first drawing belongs to the baseline.
    if (round === 9) afterTen = await measureHeap();
  }
  const ours = await measureHeap();
  // Ninety more switches may add five percent: with 100 MB after ten, the limit is 105 MB.
  return {
    name: 'heap after 100 switches of chats',
    ours,
    other: 'after ten',
    theirs: afterTen,
    limit: 1.05 * afterTen,
    unit: 'MB',
  };
}

export async function benchTimeline(): Promise<PageBenchRow[]> {
  byId('chat-view').classList.remove('hidden');
  // One after another, because the benches share one page and one thread.
  return [await benchOpening(), await benchAppending(), await benchSwitching()];
}
