/*
 * Pins down how postHelperSetup and getHelperSetup turn the behaviour of fetch into a result or a
 * rejection. The earlier tests replace fetch with a prepared response: plain bodies, event streams
 * and a body that breaks off. The last two write their own fetch, because they need the abort
 * signal that the request was given. Stubbed globals and fake timers are undone after each test,
 * so none depends on another.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getHelperSetup, postHelperSetup } from './helper-setup.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const WS_URL = 'wss://helper.example/ws';

function answerWith(body: BodyInit | null, status: number, type = 'application/json') {
  const request = vi.fn<typeof fetch>(
    async () => new Response(body, { status, headers: { 'content-type': type } }),
  );
  vi.stubGlobal('fetch', request);
  return request;
}

// An unreadable body with status 200 is a failure without httpStatus. Other statuses carry theirs,
// with the body's error or, failing that, a text made from the number.
test.each([
  [200, '{"success":true,"version":"3"}', { success: true, version: '3' }],
  [200, '<html>', { success: false }],
  [500, '{"error":"no disk"}', { success: false, httpStatus: 500, error: 'no disk' }],
  [404, 'Not found', { success: false, httpStatus: 404, error: 'Request failed (404)' }],
])('status %i with %s', async (status, body, result) => {
  const request = answerWith(body, status);
  expect(await postHelperSetup(WS_URL, '/setup/x', { a: 1 })).toEqual(result);
  // The socket address gives only the host and the security: wss becomes https, and /ws gives way
  // to the route.
  expect(request.mock.calls[0]).toMatchObject(['https://helper.example/setup/x', { body: '{"a":1}' }]);
});

// The streams end with a result, with an error whose data is plain text and lacks the closing
// blank line, or with neither, which yields streamClosedError.
test.each([
  ['event: progress\ndata: {"percent":5}\n\nevent: result\ndata: {"success":true}\n\n', { success: true }],
  ['event: progress\ndata: {"percent":5}\n\nevent: error\ndata: full', { success: false, error: 'full' }],
  ['event: progress\ndata: {"percent":5}\n\n', { success: false, streamFailed: true, error: 'cut' }],
])('a stream of %j', async (text, result) => {
  answerWith(text, 200, 'text/event-stream; charset=utf-8');
  const onProgress = vi.fn();
  const options = { onProgress, streamClosedError: 'cut' };
  expect(await postHelperSetup(WS_URL, '/setup/x', undefined, options)).toEqual(result);
  expect(onProgress.mock.calls).toEqual([[{ percent: 5 }]]);
});

test('a body that breaks off is an answer, so that no second installer starts', async () => {
  answerWith(new ReadableStream({ pull: (stream) => stream.error(new Error('reset')) }), 200);
  expect(await postHelperSetup(WS_URL, '/setup/install-codex')).toEqual({ success: false });
});

test('a question that the helper never answers gives its connection back', async () => {
  const limit = new AbortController();
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
  vi.stubGlobal('fetch', async (_address: string, { signal }: RequestInit) => {
    limit.abort(new Error('Too late'));
    // Throws only if the request was given the limit's signal. Without it the stub would answer
    // and the expected rejection would not come.
    signal?.throwIfAborted();
    return new Response('{}');
  });
  await expect(getHelperSetup(WS_URL, '/setup/x')).rejects.toThrow('Too late');
});

test.each([
  ['before its answer', 0],
  ['in the middle of its download', 3],
])('an install that hangs %s is given up, however long it may go on', async (_case, reports) => {
  vi.useFakeTimers();
  const REPORT_EVERY_MS = 9 * 60_000;
  let request: AbortSignal | null | undefined;
  vi.stubGlobal('fetch', (_address: string, { signal }: RequestInit) => {
    request = signal;
    return new Promise((resolve, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason));
      const body = new ReadableStream({
        start(stream) {
          const event = new TextEncoder().encode('event: progress\ndata: {}\n\n');
          // With three reports, events come at 9, 18 and 27 minutes. The install must still be
          // waiting at 36 and be given up by 45, so the limit counts silence and not total time.
          for (let n = 1; n <= reports; n++) setTimeout(() => stream.enqueue(event), n * REPORT_EVERY_MS);
          // Fails the body on abort, as a real fetch does. Otherwise a pending read would never
          // end.
          signal?.addEventListener('abort', () => stream.error(signal.reason));
        },
      });
      if (reports > 0) resolve(new Response(body, { headers: { 'content-type': 'text/event-stream' } }));
    });
  });
  const ended = vi.fn();
  postHelperSetup(WS_URL, '/setup/x', undefined, { onProgress() {} }).then(ended, ended);
  await vi.advanceTimersByTimeAsync((reports + 1) * REPORT_EVERY_MS);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(REPORT_EVERY_MS);
  // The answer tells neither of a broken stream, which is asked for again, nor of a helper out of reach, whose work the
  // host takes over.
  expect(ended).toHaveBeenCalledWith({
    success: false,
    timedOut: true,
    error: expect.stringContaining('no progress'),
  });
  // Giving up must also abort the request itself, not just stop waiting for it.
  expect(request?.aborted).toBe(true);
});
