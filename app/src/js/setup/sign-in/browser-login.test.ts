/*
 * Takes the browser sign-in through its phases with a stubbed fetch, a stubbed shell and a fake
 * clock. Starting it opens the page and then polls at once and every second, first through the
 * helper and, if that lacks the relay, at the site. Each reported phase overwrites the one before
 * in a shared variable, so a test sees the newest phase and not the way to it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BrowserLogin, type LoginPhase } from './browser-login.ts';

const PENDING = { status: 'pending' };
const COMPLETE = { status: 'complete', api_key: 'qvx_key' };

const request = vi.fn<(address: string, init?: RequestInit) => Promise<Response>>();
const openExternal = vi.fn<(url: string) => Promise<void>>();
/**
 * With no argument it lets promises settle and runs the timers that are due, without moving the
 * clock.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
/**
 * Builds a new response for each call, because a body can be read only once.
 */
const answer =
  (body: object, status = 200) =>
  async () =>
    Response.json(body, { status });

let phase: LoginPhase;
let login: BrowserLogin;

/** Gives the function that answers the next request. */
function holdNextRequest(): (response: Response) => void {
  // The promise runs its function at once, so this placeholder is replaced before it is returned.
  let release = (_: Response) => {};
  const held = new Promise<Response>((resolve) => {
    release = resolve;
  });
  request.mockReturnValueOnce(held);
  return release;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', request.mockReset().mockImplementation(answer(PENDING)));
  vi.stubGlobal('shellBridge', { openExternal: openExternal.mockReset().mockResolvedValue() });
  login = new BrowserLogin({
    siteUrl: () => 'https://site.example',
    helperBase: async () => 'https://helper.example',
    onPhase: (newest) => {
      phase = newest;
    },
  });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// The click at 200 s restarts the five minutes, so the wait lasts until 500 s: still waiting at
// 499 s, paused one second later. The held request blocks every tick in between, and the third
// click takes up the same run because its question is still out.
test('a second click opens the same page and starts the time anew; an answer after the pause still counts', async () => {
  const release = holdNextRequest();
  await login.startQuorvexLoginSetup();
  await pass(200_000);
  await login.startQuorvexLoginSetup();
  expect(openExternal.mock.calls[1]).toEqual(openExternal.mock.calls[0]);
  await pass(299_000);
  expect(phase).toEqual({ phase: 'waiting' });
  await pass(1000);
  expect(phase).toEqual({ phase: 'paused' });

  // The site hands the key out once, to the question that is still under way.
  await login.startQuorvexLoginSetup();
  release(Response.json(COMPLETE));
  await vi.waitFor(() => expect(phase).toEqual({ phase: 'connected', key: 'qvx_key' }));
  expect(request).toHaveBeenCalledOnce();
});

test('a question that is never answered is given up, and the next one collects the key', async () => {
  const limit = new AbortController();
  // Gives the test the time limit of the first question; later questions get real ones.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
  request.mockImplementation(answer(COMPLETE));
  request.mockImplementationOnce(
    (_address, init) => new Promise((_answer, fail) => init?.signal?.addEventListener('abort', fail)),
  );
  await login.startQuorvexLoginSetup();
  await pass(2000);
  expect(phase).toEqual({ phase: 'waiting' });
  limit.abort();
  // waitFor moves the fake clock by its interval at each check, which brings the next poll round.
  // One failure out of eight leaves the timers running.
  await vi.waitFor(() => expect(phase).toEqual({ phase: 'connected', key: 'qvx_key' }), {
    interval: 100,
  });
});

test('with an older helper the site is asked from then on', async () => {
  request.mockImplementationOnce(answer({}, 404));
  await login.startQuorvexLoginSetup();
  await pass(1000);
  // The first poll asks the helper, gets a 404 and turns to the site within the same poll. The
  // second goes straight to the site.
  const hosts = request.mock.calls.map(([address]) => new URL(address).host);
  expect(hosts).toEqual(['helper.example', 'site.example', 'site.example']);
});

test.each([
  [answer({ error: 'Used up' }, 410), 'Used up'],
  [answer({}, 500), 'Login status failed (500)'],
  [answer({ status: 'complete' }), 'Login status returned an unexpected response.'],
  [async () => new Response('<html>'), 'Login status returned an invalid response.'],
])('only the eighth failure in a row ends the wait (%#)', async (failure, error) => {
  // Requests go out at 0, 1, 2 seconds and so on. The eighth succeeds and resets the count, so by
  // 14.5 s requests 9 to 15 make seven failures. The sixteenth, at 15 s, is the eighth in a row
  // and stops the polling.
  request.mockImplementation(() => (request.mock.calls.length === 8 ? answer(PENDING)() : failure()));
  await login.startQuorvexLoginSetup();
  await pass(14_500);
  expect(phase).toEqual({ phase: 'waiting' });
  await pass(5000);
  expect([phase, request.mock.calls.length]).toEqual([{ phase: 'failed', error }, 16]);
});

test('a browser that never opens is reported, unless a key has come meanwhile', async () => {
  openExternal.mockReturnValue(new Promise(() => {}));
  void login.startQuorvexLoginSetup();
  await pass(15_000);
  expect(phase).toMatchObject({ phase: 'failed', error: expect.stringContaining('did not open') });
  void login.startQuorvexLoginSetup();
  // Outdates the opening under way, so its timeout is dropped and the phase stays as it was.
  login.forget();
  await pass(15_000);
  expect(phase).toEqual({ phase: 'opening' });
});

test("the browser's key doesn't replace one that was pasted meanwhile", async () => {
  const release = holdNextRequest();
  await login.startQuorvexLoginSetup();
  await pass();
  login.forget();
  release(Response.json(COMPLETE));
  await pass(5000);
  // The answer belongs to a run that is no longer current, so its key is dropped. Forgetting
  // reports no phase itself, which leaves the last one standing.
  expect(phase).toEqual({ phase: 'waiting' });
});
