/*
 * Drives the storage adapter through an injected fetch, so no helper is needed. The tests cover
 * the three things a caller relies on: the shape of the result, the address and body of the
 * request, and a failure that comes back as a record instead of an exception.
 */
import { expect, test, vi } from 'vitest';
import { createHelperStorageAdapter } from './helper-storage-adapter.ts';

/**
 * Makes a new Response for each call, since a body can be read just once.
 */
const answering = (body: string, status = 200) =>
  vi.fn<typeof fetch>(async () => new Response(body, { status }));

// The first two bodies hold no record, so the adapter words the error itself, by status. The 409
// is a record and keeps its own code, with no error text added.
test.each([
  [404, 'no such page', { error: 'Storage request failed (404)', code: 'STORAGE_REQUEST_FAILED' }],
  [200, '', { error: 'Empty storage response', code: 'STORAGE_REQUEST_FAILED' }],
  [409, '{"success":false,"code":"STORAGE_STALE_REVISION"}', { code: 'STORAGE_STALE_REVISION' }],
  [200, '{"success":true,"revision":3}', { success: true, revision: 3 }],
])('an answer %i %s', async (status, body, result) => {
  const { load } = createHelperStorageAdapter({ fetchImpl: answering(body, status) });
  // `result` is spread after `success: false`, so the last case alone expects true.
  expect(await load({ kind: 'manifest' })).toEqual({ success: false, ...result, httpStatus: status });
});

test('the request goes where the page, the host or the default says, as record or as ready text', async () => {
  const fetchImpl = answering('{"success":true}');
  // Reading each body back through a Response lets a string and a Blob be compared as text.
  const requests = async () =>
    Promise.all(
      fetchImpl.mock.calls.map(async ([url, init]) => [url, await new Response(init?.body).text()]),
    );
  const bridge = { getWsUrl: async () => 'ws://localhost:7001/ws' };

  // The page's 7002 wins over the bridge's 7001, and a sweep without a request still sends '{}'.
  await createHelperStorageAdapter({ fetchImpl, bridge, getWsUrl: () => 'ws://localhost:7002/ws' }).sweep();
  // The Blob has to go out as it is: JSON.stringify would turn it into '{}'.
  await createHelperStorageAdapter({ fetchImpl, bridge }).commit(new Blob(['{"a":', '"ü"}']));
  await createHelperStorageAdapter({ fetchImpl }).delete({ kind: 'chat' });
  expect(await requests()).toEqual([
    ['http://localhost:7002/storage/v1/sweep', '{}'],
    ['http://localhost:7001/storage/v1/commit', '{"a":"ü"}'],
    ['http://localhost:8765/storage/v1/delete', '{"kind":"chat"}'],
  ]);
});

test('a helper that is gone, or answers too late, even in the middle of its answer', async () => {
  const unavailable = { success: false, code: 'STORAGE_UNAVAILABLE' };
  const gone = vi.fn<typeof fetch>().mockRejectedValue(new TypeError('refused'));
  expect(await createHelperStorageAdapter({ fetchImpl: gone }).load({})).toEqual({
    ...unavailable,
    error: 'refused',
  });

  // The response arrives at once but its body never ends, so the time limit must still hold while
  // the text is read. After 5 ms the abort breaks the stream.
  const stalled = vi.fn<typeof fetch>(async (_url, init) => {
    const body = new ReadableStream({
      start: (stream) => init?.signal?.addEventListener('abort', () => stream.error(init.signal?.reason)),
    });
    return new Response(body);
  });
  expect(await createHelperStorageAdapter({ fetchImpl: stalled, timeoutMs: 5 }).load({})).toEqual({
    ...unavailable,
    error: 'Storage request timed out',
  });
});
