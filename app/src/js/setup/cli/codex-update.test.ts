import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SetupResult } from '../../core/contracts/setup.ts';
import { CodexUpdater } from './codex-update.ts';

const installCodexCli = vi.fn(async (): Promise<SetupResult> => ({ success: true }));
const never = () => new Promise<SetupResult>(() => {});

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('shellBridge', { installCodexCli: installCodexCli.mockClear() });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const refuse = (httpStatus: number) => async () => ({
  success: false,
  httpStatus,
  error: `Request failed (${httpStatus})`,
});
const unreachable = async () => Promise.reject(new Error('Failed to fetch'));

test.each([
  ['has the route', async () => ({ success: true, version: '2' }), { success: true, version: '2' }, 0],
  ['lacks the route', refuse(404), { success: true }, 1],
  ['fails', refuse(500), { success: false, error: 'Request failed (500)' }, 0],
  ['is out of reach', unreachable, { success: false, error: 'Failed to fetch' }, 0],
])('a helper that %s', async (_case, post, result, hostInstalls) => {
  expect(await new CodexUpdater(post).update({})).toMatchObject(result);
  expect(installCodexCli).toHaveBeenCalledTimes(hostInstalls);
});

test('one update runs at a time, and it tells how long it takes', async () => {
  let finish = (_result: SetupResult) => {};
  const post = vi.fn(
    () =>
      new Promise<SetupResult>((resolve) => {
        finish = resolve;
      }),
  );
  const updater = new CodexUpdater(post);
  const onStatus = vi.fn();
  const first = updater.update({ onStatus });
  expect(updater.update({})).toBe(first);
  await vi.advanceTimersByTimeAsync(5000);
  expect(onStatus).toHaveBeenLastCalledWith(
    expect.objectContaining({ phase: 'downloading', elapsedMs: 5000 }),
  );
  finish({ success: true });
  await first;
  await vi.advanceTimersByTimeAsync(5000);
  expect(onStatus.mock.calls.map(([{ phase }]) => phase)).toEqual(['connecting', 'downloading', 'verifying']);
  expect(post).toHaveBeenCalledOnce();
});

test('an installer of the host that outlives its update keeps the next one away', async () => {
  installCodexCli.mockImplementationOnce(never);
  const updater = new CodexUpdater(refuse(405));
  const late = updater.update({ timeoutMs: 1000 });
  await vi.advanceTimersByTimeAsync(1000);
  expect(await late).toMatchObject({
    timedOut: true,
    error: expect.stringContaining('may still be running'),
  });
  expect(await updater.update({})).toMatchObject({ success: false, inProgress: true });
});

test("a status that can't be shown doesn't fail the update", async () => {
  const onStatus = () => {
    throw new Error('The row is gone');
  };
  expect(await new CodexUpdater(async () => ({ success: true })).update({ onStatus })).toEqual({
    success: true,
  });
});
