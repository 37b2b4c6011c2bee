/*
 * Runs a real StorageClient between a fake helper and a host that can only write files. The
 * helper's routes share one mock that returns whatever `answer` holds at that moment, so a test
 * changes the helper's condition between two saves by assigning it. Fake timers drive the retries
 * and the probes, and calls to `writeFile` show when the host has taken over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { HelperStorageAdapter, StorageResult } from '../../link/helper-storage-adapter.ts';
import { encodeJson } from './json-writer.ts';
import { StorageClient } from './storage-client.ts';
import { StorePaths } from './store-paths.ts';

const UNREACHABLE: StorageResult = { success: false, code: 'STORAGE_UNAVAILABLE' };
const PROXY_ERROR: StorageResult = { success: false, code: 'STORAGE_REQUEST_FAILED', httpStatus: 502 };

/** What the helper answers to everything. */
let answer: StorageResult;
const call = vi.fn(async () => answer);
const writeFile = vi.fn(async (_path: string, _text: string) => ({ success: true as const }));
let client: StorageClient;

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  vi.clearAllMocks();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  answer = { success: true, revision: 4 };
  const helper: HelperStorageAdapter = {
    load: call,
    commit: call,
    recover: call,
    listBackups: call,
    delete: call,
    sweep: call,
  };
  client = new StorageClient(helper, { writeFile }, new StorePaths('/data'));
});

afterEach(() => {
  vi.useRealTimers();
});

async function save(): Promise<boolean> {
  const result = client.commitWithRecovery({ kind: 'manifest' }, encodeJson('{"a":1}'));
  // A failing request pauses 150 and 300 ms between its three attempts, so 2000 ms sees it through
  // and stays well short of the first probe at 15 s.
  await vi.advanceTimersByTimeAsync(2000);
  return (await result).success;
}

test('a commit that may have arrived is never written past the helper', async () => {
  answer = UNREACHABLE;
  // Two failed saves stay below the threshold of three, so the client still returns the helper's
  // failure and doesn't turn to the host.
  expect([await save(), await save()]).toEqual([false, false]);
  expect(writeFile).not.toHaveBeenCalled();
});

test('the host takes over what the helper surely refused, with the revision that follows', async () => {
  expect(await save()).toBe(true);
  answer = PROXY_ERROR;
  expect(await save()).toBe(true);
  // The first save left revision 4 remembered, and the host's text carries 4 + 1.
  expect(writeFile).toHaveBeenCalledWith('/data/projects/manifest.json', '{"storageRevision":5,"a":1}');
});

test('after three failures in a row the host takes over, and the helper is looked for ever less often', async () => {
  answer = UNREACHABLE;
  for (const saved of [false, false, false, true]) expect(await save()).toBe(saved);
  call.mockClear();
  await vi.advanceTimersByTimeAsync(1_000_000);
  // Each unanswered probe makes three calls.
  const probes = call.mock.calls.length / 3;
  // 15, 30, 60, 120 and 240 s apart, then 300.
  expect(probes).toBe(6);

  // Even an answer without success ends the outage, because its code isn't one of the retriable
  // ones.
  answer = { success: false, status: 'missing', revision: 0 };
  await vi.advanceTimersByTimeAsync(300_000);
  answer = { success: true, revision: 1 };
  writeFile.mockClear();
  expect(await save()).toBe(true);
  expect(writeFile).not.toHaveBeenCalled();
});
