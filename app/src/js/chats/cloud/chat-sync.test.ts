/*
 * Runs ChatSyncService against a stubbed browser: a map stands in for localStorage, and each test
 * that flushes supplies its own fetch. A test writes the stored queue as text and loads it, then
 * compares the requests sent or the text left in storage. The map is shared by the tests and not
 * cleared between them, so each one starts by overwriting the queue through load.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ChatSyncService, PENDING_SYNC_STORAGE_KEY } from './chat-sync.ts';

/**
 * One change of each type that replay knows. The id '../settings' shows that a stored id can't
 * climb out of its path.
 */
const CHANGES = [
  { type: 'full_sync', projects: [] },
  { type: 'create_chat', projectId: 'p', chat: { id: 'c' } },
  { type: 'update_chat', chatId: 'c', updates: { title: 'T' } },
  { type: 'delete_chat', chatId: '../settings' },
  { type: 'save_project', project: { id: 'p' } },
  { type: 'delete_project', projectId: 'p' },
];

const local = new Map<string, string>();
const storedQueue = (): object[] => JSON.parse(local.get(PENDING_SYNC_STORAGE_KEY) ?? '[]');

function load(text: string, key = 'account'): ChatSyncService {
  local.set(PENDING_SYNC_STORAGE_KEY, text);
  const service = new ChatSyncService(
    () => key,
    () => 'https://site/edge',
  );
  service.loadPendingChanges();
  return service;
}

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('navigator', { onLine: true });
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => local.get(key) ?? null,
    setItem: (key: string, value: string) => local.set(key, value),
    removeItem: (key: string) => local.delete(key),
  });
});

test('each change is sent once, in its order, and only with an account key', async () => {
  const requests: string[] = [];
  vi.stubGlobal('fetch', async (url: string, { method, body = '' }: RequestInit) => {
    requests.push(`${method} ${url.replace('https://site/edge', '')} ${body}`.trim());
    return new Response();
  });
  const text = JSON.stringify([...CHANGES, { type: 'unknown' }]);
  // Without a key the flush returns before any fetch, so these changes add nothing to the requests
  // expected below.
  await load(text, '').flushPendingChanges();
  const service = load(text);
  // The second flush finds the first still replaying and returns at once, so nothing is sent
  // twice.
  await Promise.all([service.flushPendingChanges(), service.flushPendingChanges()]);
  expect(requests).toEqual([
    'PUT /chats/sync {"projects":[]}',
    'POST /chats {"projectId":"p","chat":{"id":"c"}}',
    'PUT /chats/c {"title":"T"}',
    'DELETE /chats/..%2Fsettings',
    'PUT /projects/p {"id":"p"}',
    'DELETE /projects/p',
  ]);
  expect(local.has(PENDING_SYNC_STORAGE_KEY)).toBe(false);
});

test.each([
  ['refuses', async () => new Response('No', { status: 404 }), CHANGES.slice(0, 1)],
  ['fails', async () => new Response('<html>', { status: 502 }), CHANGES],
  ['refuses the key', async () => new Response('No', { status: 401 }), CHANGES],
  ['is out of reach', () => Promise.reject(new Error('No route')), CHANGES],
])('what stays queued when the edge %s; until the end, all of it', async (_name, answer, kept) => {
  // Collects the stored queue's length at each request. A single value, 6, means that storage
  // wasn't touched during the replay.
  const storedMeanwhile = new Set<number>();
  vi.stubGlobal('fetch', () => {
    storedMeanwhile.add(storedQueue().length);
    return answer();
  });
  await load(JSON.stringify(CHANGES)).flushPendingChanges();
  expect([...storedMeanwhile]).toEqual([CHANGES.length]);
  expect(storedQueue()).toEqual(kept.map((change) => ({ ...change, timestamp: expect.any(Number) })));
});

// Trailing spaces are valid JSON, so padding reaches the limit of 524,288 characters without
// changing the content. Text that can't be parsed stays stored as it was.
test.each([
  ['at the limit', '[{"type":"a"}]'.padEnd(524_288), '[{"type":"a"}]'],
  ['past the limit', '[{"type":"a"}]'.padEnd(524_289), undefined],
  [
    'with bad entries',
    JSON.stringify([1, {}, { type: 'x'.repeat(131_072) }, { type: 'a' }]),
    '[{"type":"a"}]',
  ],
  ['that is no list', '{}', undefined],
  ['that is no JSON', '[{', '[{'],
])('a stored queue %s', (_name, text, after) => {
  load(text);
  expect(local.get(PENDING_SYNC_STORAGE_KEY)).toBe(after);
});
