/*
 * Checks when the local token is read, which requests carry it and which subprotocols a socket
 * offers, without a real host, network or clock. A bridge from hostWith supplies the folder and
 * file content, and a mocked fetch records what would go out or plays the helper's health report.
 * The token, the last miss and the health answers live in module variables, so the module is
 * imported anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const TOKEN = 'AB'.repeat(32);
const HELPER = 'http://localhost:8765/x';

let auth: typeof import('./local-api-auth.ts');

beforeEach(async () => {
  // The last miss starts at 0, so a clock still below 1000 ms would count as just after a miss,
  // and the token file would not be read.
  vi.useFakeTimers({ now: 1_000_000 });
  vi.resetModules();
  auth = await import('./local-api-auth.ts');
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function hostWith(content: string, folder = '/data/') {
  return {
    getUserDataPath: vi.fn(async () => folder),
    readFile: vi.fn(async (_path: string) => ({ success: true as const, content })),
  };
}

/** The headers of the request as it would go out. */
async function sentHeaders(input: string | URL | Request, init?: RequestInit, bridge = hostWith(TOKEN)) {
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response());
  await auth.localApiFetch(input, init, { fetchImpl, bridge });
  // A Request built from the recorded arguments merges them as fetch does: headers in init replace
  // those of a request object.
  return Object.fromEntries(new Request(...(fetchImpl.mock.calls[0] ?? [''])).headers);
}

test.each([
  [HELPER, true],
  [new URL('https://LOCALHOST/x'), true],
  ['http://127.0.0.1:1/', true],
  ['http://[::1]:8765/', false],
  ['https://localhost.example/', false],
  ['https://quorvex.example/?http://localhost', false],
])('a request to %s carries the token: %s', async (address, carried) => {
  const headers = await sentHeaders(address, { headers: [['A', 'b']] });
  expect(headers).toEqual({ a: 'b', ...(carried && { 'x-quorvex-local-token': TOKEN }) });
});

test('a request object keeps its own headers', async () => {
  expect(await sentHeaders(new Request(HELPER, { headers: { a: 'b' } }))).toEqual({
    a: 'b',
    'x-quorvex-local-token': TOKEN,
  });
});

// TOKEN has 64 hex digits. Cut by one it has 63, and with a g added it has 64 characters but one
// that isn't hex, so both come back empty.
test.each([
  ['/data//', `${TOKEN}\n`, '/data/local-api-token-v1', TOKEN],
  ['C:\\data\\', TOKEN, 'C:\\data\\local-api-token-v1', TOKEN],
  ['/data', TOKEN.slice(1), '/data/local-api-token-v1', ''],
  ['/data', `${TOKEN.slice(1)}g`, '/data/local-api-token-v1', ''],
])('the token in %s holding %j', async (folder, content, path, token) => {
  const bridge = hostWith(content, folder);
  expect(await auth.getLocalAPIToken({ bridge })).toBe(token);
  expect(bridge.readFile).toHaveBeenCalledWith(path);
});

test('a missing token is looked for once a second, and one found late serves the next request', async () => {
  const missing = hostWith('');
  // Both calls share one pending read, and the third falls within 1000 ms of the miss, so it
  // returns empty without asking the host.
  await Promise.all([auth.getLocalAPIToken({ bridge: missing }), auth.getLocalAPIToken({ bridge: missing })]);
  await auth.getLocalAPIToken({ bridge: missing });
  expect(missing.readFile).toHaveBeenCalledTimes(1);

  vi.advanceTimersByTime(1000);
  const slow = hostWith(TOKEN);
  slow.getUserDataPath.mockImplementation(
    () => new Promise((resolve) => setTimeout(() => resolve('/data'), 800)),
  );
  const first = auth.getLocalAPIToken({ bridge: slow });
  // The default wait of 500 ms ends before the folder arrives at 800 ms, but the read goes on and
  // fills the cache.
  await vi.advanceTimersByTimeAsync(500);
  expect(await first).toBe('');
  await vi.advanceTimersByTimeAsync(300);
  expect(await auth.getLocalAPIToken()).toBe(TOKEN);
});

test.each([
  ['ws://localhost:8765/ws?a#b', { local_auth_version: 1 }, ['quorvex.v1', `quorvex.auth.${TOKEN}`]],
  ['ws://localhost:8765/ws', { local_auth_version: 0 }, []],
  ['ws://localhost:8765/ws', {}, []],
  ['ws://helper.test/ws', { local_auth_version: 1 }, []],
])('the subprotocols for %s of a helper that reports %o', async (url, report, protocols) => {
  const health = vi.fn<typeof fetch>(async () => Response.json(report));
  vi.stubGlobal('fetch', health);
  // The protocols function takes no bridge, so the token must be in the cache beforehand.
  await auth.getLocalAPIToken({ bridge: hostWith(TOKEN) });
  expect(await auth.getLocalAPIWebSocketProtocols(url)).toEqual(protocols);
  // Asked again at the same fake time, so a local helper's answer comes from the cache, a negative
  // one included.
  await auth.getLocalAPIWebSocketProtocols(url);
  expect(health.mock.calls.map(([address]) => String(address))).toEqual(
    url.includes('localhost') ? ['http://localhost:8765/health'] : [],
  );
});

test('a helper that takes its time is asked until it has answered, and never taken for one without authentication', async () => {
  await auth.getLocalAPIToken({ bridge: hostWith(TOKEN) });
  const answerAfter = (ms: number) => () =>
    new Promise((resolve) => setTimeout(resolve, ms, Response.json({ local_auth_version: 1 })));
  vi.stubGlobal('fetch', answerAfter(6000));
  // The expectation is attached before the clock moves, so the rejection at 5000 ms finds a
  // handler.
  const silent = expect(auth.getLocalAPIWebSocketProtocols('ws://localhost:8765/ws')).rejects.toThrow();
  await vi.advanceTimersByTimeAsync(5000);
  await silent;
  vi.stubGlobal('fetch', answerAfter(3000));
  const protocols = auth.getLocalAPIWebSocketProtocols('ws://localhost:8765/ws');
  await vi.advanceTimersByTimeAsync(3000);
  expect(await protocols).toHaveLength(2);
});

test('a helper that was out of reach is asked anew at the next attempt', async () => {
  await auth.getLocalAPIToken({ bridge: hostWith(TOKEN) });
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('refused')));
  expect(await auth.getLocalAPIWebSocketProtocols('ws://localhost:8765/ws')).toEqual([]);
  // No time has passed, so a refusal kept in the cache would still give an empty list here.
  vi.stubGlobal('fetch', async () => Response.json({ local_auth_version: 1 }));
  expect(await auth.getLocalAPIWebSocketProtocols('ws://localhost:8765/ws')).toHaveLength(2);
});

test('nothing is sent to the port while the host names no helper there', async () => {
  const bridge = { ...hostWith(TOKEN), getWsUrl: async () => '' };
  const fetchImpl = vi.fn<typeof fetch>();
  await expect(
    auth.localApiFetch('http://localhost:8765/health', {}, { bridge, fetchImpl }),
  ).rejects.toThrow();
  vi.stubGlobal('shellBridge', bridge);
  await expect(auth.createLocalAPIWebSocket('ws://localhost:8765/ws')).rejects.toThrow();
  expect(fetchImpl).not.toHaveBeenCalled();
});
