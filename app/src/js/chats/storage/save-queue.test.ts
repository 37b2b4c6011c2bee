/*
 * Runs the save queue on a fake clock that starts at 0, so the expected times are exact
 * milliseconds. The stubbed flush notes when it began, lasts `flushMs` and then returns `outcome`,
 * so a test can change the result of a save that is still running. The variables are shared by the
 * tests and reset before each one, together with a new queue.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SaveQueue, saveDelayFor } from './save-queue.ts';

let queue: SaveQueue;
/** When each flush began. */
let flushes: number[];
let flushMs = 0;
let outcome: boolean | null = true;
let isReady = true;

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  [flushes, flushMs, outcome, isReady] = [[], 0, true, true];
  queue = new SaveQueue({
    lastFlushLargestChatChars: () => 0,
    isReady: () => isReady,
    renderLocalSaveStatus() {},
    async flush() {
      flushes.push(Date.now());
      if (flushMs) await new Promise((resolve) => setTimeout(resolve, flushMs));
      return outcome;
    },
  });
});

afterEach(() => {
  vi.useRealTimers();
});

// One millisecond per 5000 characters, held between 150 and 2000: 9,997,500 / 5000 = 1999.5 rounds
// to 2000, and 90,000,000 would give 18,000 but is capped.
test.each([
  [0, 150],
  [1_000_000, 200],
  [9_997_500, 2000],
  [90_000_000, 2000],
])('after a chat of %i characters a save waits %i ms', (length, delay) => {
  expect(saveDelayFor(length)).toBe(delay);
});

test('a stream of requests puts no save off, and one that runs is followed by one more', async () => {
  flushMs = 500;
  for (let at = 0; at < 400; at += 10) {
    queue.request();
    await vi.advanceTimersByTimeAsync(10);
  }
  await vi.advanceTimersByTimeAsync(5000);
  // The first save runs from 150 to 650. Nine times its 500 ms would be a rest of 4500, capped at
  // 2000, so the queued one begins at 2650.
  expect(flushes).toEqual([150, 2650]);
});

test('a steady stream of changes keeps the store busy for a tenth of the time, and a quiet change waits for nothing', async () => {
  flushMs = 100;
  for (let at = 0; at < 10_000; at += 10) {
    queue.request();
    await vi.advanceTimersByTimeAsync(10);
  }
  // Each save takes 100 ms and rests 900, so they begin at 150, 1150 and so on up to 9150.
  expect(flushes).toHaveLength(10);
  await vi.advanceTimersByTimeAsync(5000);
  queue.request();
  await vi.advanceTimersByTimeAsync(150);
  expect(flushes.at(-1)).toBe(Date.now());
});

test('a failed save is tried again, later each time, until one succeeds', async () => {
  outcome = false;
  void queue.saveToStorage();
  await vi.advanceTimersByTimeAsync(95_000);
  // Retries wait 10, 20, 30 and again 30 seconds, the cap, each counted from the failure before.
  expect(flushes).toEqual([0, 10_000, 30_000, 60_000, 90_000]);
  expect(queue.failureCount).toBe(5);
  outcome = true;
  expect(await queue.saveNow()).toBe(true);
  await vi.advanceTimersByTimeAsync(95_000);
  expect([flushes.length, queue.failureCount]).toEqual([6, 0]);
});

test('all who need a change on disk wait for the save that holds it', async () => {
  flushMs = 500;
  void queue.saveToStorage();
  const savedAt = [queue.saveAll(), queue.saveAll()].map((saved) => saved.then(() => Date.now()));
  await vi.advanceTimersByTimeAsync(5000);
  // The save begun at 0 may lack the change, so both wait for it to end at 500. The first caller
  // then starts the next, which ends at 1000 for both.
  expect(await Promise.all(savedAt)).toEqual([1000, 1000]);
});

test('nothing is saved before the stored projects are in place', async () => {
  isReady = false;
  queue.request();
  // While not ready, the queue asks itself again every 150 ms; the attempt at 1050 is the first to
  // flush.
  await vi.advanceTimersByTimeAsync(1000);
  expect(flushes).toEqual([]);
  isReady = true;
  await vi.advanceTimersByTimeAsync(150);
  expect(flushes).toHaveLength(1);
});

test('who waits until everything is saved hears of no earlier save, and of none that failed', async () => {
  flushMs = 100;
  void queue.saveToStorage();
  const saved = vi.fn();
  void queue.whenSaved().then(saved);
  await vi.advanceTimersByTimeAsync(100);
  outcome = false;
  await vi.advanceTimersByTimeAsync(5000);
  // The second save begins at 1000 and fails at 1100. Its waiters go back in the queue until the
  // retry at 11,100 succeeds.
  expect(flushes).toHaveLength(2);
  expect(saved).not.toHaveBeenCalled();
  outcome = true;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(saved).toHaveBeenCalledOnce();
});
