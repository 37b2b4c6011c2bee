/*
 * Drives ChatSyncCommitService through its whole course: a change is scheduled, kept in local
 * storage, sent after a quiet time or a flush, and then removed, retried or held back. The file
 * adapter gets its answers from `helper`, and the global fetch goes to `site`, which unpacks each
 * request into `posts`. Tests steer both through the shared `transcript` and `answerOfSite`, and
 * read the outcome from `posts` and from the stored entries. beforeEach renews all of this, and
 * startService can be called again within a test to act out a page reload over the same storage.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { accountIdForApiKey } from '../../core/account-key.ts';
import type { Chat, Project } from '../../core/records.ts';
import { testChat } from '../../testing/storage-kit.ts';
import { createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { setProjectKey } from '../projects/project-settings.ts';
import { buildChatCommitMetadata, buildChatSyncDescriptor } from '../storage/chat-commits.ts';
import { ChatSyncService } from './chat-sync.ts';
import { ChatSyncCommitService } from './chat-sync-commit.ts';
import { createShellChatSyncFileAdapter } from './chat-sync-file-adapter.ts';
import { FrontendChatSync } from './frontend-chat-sync.ts';
import { PENDING_COMMITS_KEY } from './pending-commits.ts';

/**
 * Must equal the service's own quiet time: the first test expects no attempt 1 ms before it and
 * one attempt exactly at it.
 */
const DEBOUNCE_MS = 1500;

/**
 * A request as the site understood it: `key` is the bearer token, and `length` counts the
 * characters of the JSON after decompression.
 */
interface Post {
  chatId: string;
  key: string;
  isGzip: boolean;
  length: number;
  chat: Chat;
  transcript: string;
}

let hub: TestHub;
let game: Project;
let service: ChatSyncCommitService;
let posts: Post[];
let transcript: { content: string; sizeBytes: number };
let answerOfSite: () => Response | Promise<Response>;
let comeOnline: () => void;

/**
 * A path ending in `/read` gets the transcript itself; other requests get the description of the
 * file. The size is reported as set, whatever the content's real length, so a test can claim a
 * huge file cheaply.
 */
async function helper(url: unknown): Promise<Response> {
  if (String(url).endsWith('/read')) return Response.json({ success: true, ...transcript });
  const file = { path: 'claude/s.jsonl', filePath: '/s.jsonl', sizeBytes: transcript.sizeBytes };
  return Response.json({ success: true, agent: 'claude', agent_chat_file: file });
}

async function site(_url: unknown, init?: RequestInit): Promise<Response> {
  const headers = new Headers(init?.headers);
  const isGzip = headers.get('Content-Encoding') === 'gzip';
  // Wrapping the body in a Response gives a stream whatever kind of body was sent, and the gzip
  // case can be piped through the decompressor.
  const { body } = new Response(init?.body);
  const text = await new Response(isGzip ? body?.pipeThrough(new DecompressionStream('gzip')) : body).text();
  const payload = JSON.parse(text);
  posts.push({
    chatId: payload.chat_id,
    key: headers.get('Authorization')?.replace('Bearer ', '') ?? '',
    isGzip,
    length: text.length,
    chat: JSON.parse(payload.quorvex_chat_file.content),
    transcript: payload.agent_chat_file.content,
  });
  // Called after the push, so inside `answerOfSite` the current request is already counted in
  // `posts.length`.
  return answerOfSite();
}

/** As a new page does. */
function startService(): void {
  // Timers of the service before are dropped, but local storage is left, so the new service starts
  // from what was pending.
  vi.clearAllTimers();
  // The window listener is caught and not attached. Tests can then call it as `comeOnline`, and
  // services left over from earlier starts don't react to window events.
  const listen = vi.spyOn(window, 'addEventListener').mockImplementation((_type, listener) => {
    comeOnline = listener as () => void;
  });
  service = new ChatSyncCommitService(hub, {
    fileAdapter: createShellChatSyncFileAdapter({ fetchImpl: helper }),
  });
  listen.mockRestore();
  const cloudSync = new ChatSyncService(
    () => '',
    () => '',
  );
  hub.chatSync = new FrontendChatSync({ cloudSync, commitSync: service });
}

/**
 * Reads local storage and not the service's memory, so it shows what a reload would find.
 */
const stored = () => JSON.parse(localStorage.getItem(PENDING_COMMITS_KEY) ?? '{}');
const sent = () => posts.map(({ chatId, key }) => `${chatId} as ${key}`);
const schedule = (chatId: string) => service.scheduleChatCommit({ chatId, reason: 'chat_rename' });
/**
 * vi.waitFor moves fake timers on at each check, so follow-up commits that wait for their quiet
 * time also run here.
 */
const untilNonePending = () => vi.waitFor(() => expect(stored()).toEqual({}));

/**
 * Flushes right after scheduling, which spares the quiet time. The result is the flush's own:
 * false when nothing could be sent.
 */
function commit(chatId: string): Promise<boolean> {
  schedule(chatId);
  return service.flushChatCommit(chatId);
}

beforeEach(() => {
  localStorage.clear();
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Only the quiet time is in the test's hand: the pauses between steps of long work pass by themselves.
  const realTimeout = setTimeout;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const fakeTimeout = setTimeout;
  // A delay of zero goes to the real timer, any other to the fake one. Were zero delays faked too,
  // long work that pauses between steps would stand still until a test advanced the clock.
  vi.stubGlobal('setTimeout', (run: () => void, ms: number) => (ms ? fakeTimeout : realTimeout)(run, ms));
  vi.stubGlobal('fetch', site);
  posts = [];
  transcript = { content: '{"role":"user"}\n', sizeBytes: 16 };
  answerOfSite = () => new Response();
  hub = createTestHub({ chats: [testChat('a'), testChat('b')] });
  hub.apiKey = 'account';
  // Chat `g` belongs to a project with its own key, while `a` and `b` go under the account's key.
  // Many tests below turn on that difference.
  game = {
    id: 'game',
    name: 'Game',
    expanded: true,
    createdAt: 1,
    workingDir: null,
    apiKey: 'team',
    hasOwnKey: true,
    chats: [testChat('g')],
  };
  hub.projects.push(game);
  // The real builders are bound to the test hub, so the payloads are made by the same code as in
  // the app.
  Object.assign(hub.projectManager.syncManager, {
    ensureChatLoaded: async () => true,
    buildChatCommitMetadata: buildChatCommitMetadata.bind(null, hub),
    buildChatSyncDescriptor: buildChatSyncDescriptor.bind(null, hub),
  });
  startService();
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a chat is committed once it has been quiet', async () => {
  // Each round stops 1 ms short of the quiet time and the next change starts it afresh: 4,497 ms
  // pass without an attempt.
  for (let event = 0; event < 3; event += 1) {
    schedule('a');
    vi.advanceTimersByTime(DEBOUNCE_MS - 1);
  }
  expect(stored().a.attemptCount).toBe(0);
  vi.advanceTimersByTime(1);
  // The attempt is counted in storage as soon as the timer fires, before the site has answered.
  expect(stored().a.attemptCount).toBe(1);
  await untilNonePending();
  expect(posts).toMatchObject([{ chat: testChat('a'), transcript: transcript.content }]);
  expect(schedule('unknown')).toBe(false);
});

test('changes during a commit bring one more, however long that goes on', async () => {
  const chat = hub.store.getChatById('a');
  // Requests 1 to 5 succeed, but each renames the chat and schedules twice while it is under way.
  // The sixth fails and ends the chain. Request 5 carries 'Title 4' and request 6 'Title 5', so
  // two changes during one commit bring a single further one.
  answerOfSite = () => {
    if (chat && posts.length < 6) {
      chat.title = `Title ${posts.length}`;
      schedule('a');
      schedule('a');
    }
    return new Response(null, { status: posts.length < 6 ? 200 : 500 });
  };
  await commit('a');
  // A count of 1 after six requests shows that each follow-up commit starts its own count of
  // attempts.
  await vi.waitFor(() => expect(stored().a).toMatchObject({ lastHttpStatus: 500, attemptCount: 1 }));
  expect(posts.map((post) => post.chat.title).slice(4)).toEqual(['Title 4', 'Title 5']);
});

test.each([1, 5])(
  'a change during attempt %i gets a commit of its own when that attempt fails',
  async (attempt) => {
    // All requests up to the given attempt fail, and the change arrives during the last of these.
    // Attempt 5 is the one after which a failing commit is given up, yet the newer change must
    // still go out.
    answerOfSite = () => {
      if (posts.length === attempt) schedule('a');
      return new Response(null, { status: posts.length <= attempt ? 500 : 200 });
    };
    schedule('a');
    // Without its timer the commit is tried only by the flushes in the loop, so the number of
    // attempts stays exact.
    vi.clearAllTimers();
    while (posts.length < attempt) await service.flushChatCommit('a');
    await untilNonePending();
    expect(posts).toHaveLength(attempt + 1);
  },
);

test('a commit goes to the account of its own project, whichever is active, and goes with the project', async () => {
  // The active key is set to the wrong one on purpose each time: `a` must leave under the account
  // and `g` under its team.
  hub.getEffectiveApiKey = () => 'team';
  await commit('a');
  hub.getEffectiveApiKey = () => 'account';
  await commit('g');
  expect(sent()).toEqual(['a as account', 'g as team']);

  schedule('g');
  // With its project gone from a fully known tree, the pending commit is dropped without a
  // request.
  hub.projects.pop();
  await service.flushAllPendingCommits();
  expect(stored()).toEqual({});
  expect(posts).toHaveLength(2);
});

/**
 * The chat is read before it is removed and handed over as a copy, since the store can't supply it
 * afterwards.
 */
const deleteChat = (chatId: string) => {
  const deletedChat = hub.store.getChatById(chatId) ?? undefined;
  service.scheduleChatCommit({ chatId, reason: 'chat_delete', deletedChat, projectId: 'game' });
  hub.store.removeChat(chatId);
};

test.each([
  ['renamed', schedule, 'team again', 'team again'],
  ['deleted', deleteChat, 'team again', 'team again'],
  ['renamed', schedule, '', 'account'],
])('a %s chat’s commit waits for its project’s forgotten key: %#', async (_how, change, given, account) => {
  // As a restart without protected storage does.
  delete game.apiKey;
  // The project still says that it has a key of its own, but the key is absent. Neither a flush, a
  // reload nor a general key change may count an attempt or fall back to another account.
  startService();
  change('g');
  await service.flushAllPendingCommits();
  startService();
  service.handleApiKeyChange();
  expect(stored().g.attemptCount).toBe(0);
  // No call to the service follows: setting the project's key must by itself release the waiting
  // commit.
  setProjectKey(hub, game, given);
  await untilNonePending();
  expect(sent()).toEqual([`g as ${account}`]);
});

test('offline nothing is tried or counted, and the next run keeps what the last one left', async () => {
  const online = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  expect(await commit('b')).toBe(false);
  // The first service leaves `b` in storage. The second one schedules `a` before loading
  // explicitly, and neither entry may overwrite the other.
  startService();
  schedule('a');
  service.loadPendingCommits();
  expect(stored()).toMatchObject({ a: { attemptCount: 0 }, b: { attemptCount: 0 } });
  online.mockReturnValue(true);
  comeOnline();
  await untilNonePending();
  expect(sent()).toEqual(['b as account', 'a as account']);
});

test('nothing is tried for a chat that the store still owes', async () => {
  schedule('g');
  hub.projects.pop();
  // The chat is missing here too, but the tree isn't fully known, so its absence doesn't prove a
  // deletion and the entry stays, with no attempt counted.
  Object.assign(hub.projectManager, { treeIsKnown: false });
  await service.flushAllPendingCommits();
  expect(stored().g.attemptCount).toBe(0);
});

test.each([
  ['renamed', schedule],
  ['deleted', deleteChat],
])('the copy of a %s chat waits for its own account when somebody else signs in', async (_how, change) => {
  // Without a key of its own the project belongs to the account, so the commit is tied to whoever
  // was signed in when it was scheduled.
  delete game.apiKey;
  game.hasOwnKey = false;
  const online = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  change('g');
  hub.apiKey = '';
  startService();
  hub.apiKey = 'the next pupil';
  online.mockReturnValue(true);
  // Even the signal that a key is accepted again must not release a copy that belongs to a
  // different account.
  service.handleApiKeyChange({ isAcceptedAgain: true });
  await service.flushAllPendingCommits();
  expect([sent(), stored().g.attemptCount]).toEqual([[], 0]);
  // The entry has to remember its account without writing the key itself into storage.
  expect(localStorage.getItem(PENDING_COMMITS_KEY)).not.toContain('"account"');
  hub.apiKey = 'account';
  service.handleApiKeyChange();
  await untilNonePending();
  expect(sent()).toEqual(['g as account']);
});

test('what a turn has made waits for the account that the turn ran under', async () => {
  // The turn began under 'account', but its commit is scheduled after the key has changed. The id
  // passed along decides, not the key of the moment.
  const accountId = accountIdForApiKey('account');
  hub.apiKey = 'somebody else';
  service.scheduleChatCommit({ chatId: 'a', accountId });
  expect(await service.flushChatCommit('a')).toBe(false);
  hub.apiKey = 'account';
  await service.flushChatCommit('a');
  expect(sent()).toEqual(['a as account']);
});

test('a copy isn’t sent when somebody else signs in while it is being made', async () => {
  const { syncManager } = hub.projectManager;
  // The key changes inside the loading step, after the flush has begun, so a check made only at
  // the start would let the copy out under the wrong account.
  syncManager.ensureChatLoaded = async () => {
    hub.apiKey = 'somebody else';
    return true;
  };
  expect(await commit('a')).toBe(false);
  expect(posts).toEqual([]);
});

test('a refused commit isn’t tried again under the same key, however often projects change', async () => {
  answerOfSite = () => Response.json({ error: 'Invalid key' }, { status: 401 });
  await commit('a');
  // Six key changes without `isAcceptedAgain` and one flush still leave a single request, and the
  // entry stays with its error.
  for (let click = 0; click < 6; click += 1) service.handleApiKeyChange();
  await service.flushAllPendingCommits();
  expect(stored().a).toMatchObject({ lastError: 'Invalid key' });
  expect(posts).toHaveLength(1);
});

test('a refused commit is tried again once the edge takes its key again', async () => {
  answerOfSite = () => new Response(null, { status: 401 });
  await commit('a');
  answerOfSite = () => new Response();
  // This flag lifts the refusal for the same key; without it the entry would go on waiting.
  service.handleApiKeyChange({ isAcceptedAgain: true });
  await untilNonePending();
  expect(sent()).toEqual(['a as account', 'a as account']);
});

test('a commit that is refused while its key changes leaves under the new one', async () => {
  // The key changes while the old one's refusal is on its way, so the 401 must count against the
  // old key and not hold back the new commit. The next request gets the success set here; the
  // current one still returns 401.
  answerOfSite = () => {
    hub.apiKey = 'renewed';
    schedule('a');
    answerOfSite = () => new Response();
    return new Response(null, { status: 401 });
  };
  await commit('a');
  await untilNonePending();
  expect(sent()).toEqual(['a as account', 'a as renewed']);
});

test('renames under a refused key don’t use its commit up', async () => {
  answerOfSite = () => new Response(null, { status: 401 });
  // Five is where other failures make the service give up. Refusals don't count towards that, so
  // the entry survives them and the sixth request succeeds.
  for (let rename = 0; rename < 5; rename += 1) await commit('a');
  answerOfSite = () => new Response();
  service.handleApiKeyChange({ isAcceptedAgain: true });
  await untilNonePending();
  expect(posts).toHaveLength(6);
});

test.each([
  [() => new Response('<html>', { status: 502 }), 'Invalid endpoint JSON response', 502],
  [() => new Response('<html>'), 'Invalid endpoint JSON response', 200],
  [() => Response.json({}, { status: 500 }), 'Server error: 500', 500],
  [() => Promise.reject(new Error('No route')), 'No route', null],
])('failure %# is noted, and the fifth is the last', async (answer, lastError, lastHttpStatus) => {
  answerOfSite = answer;
  // Scheduling the chat again between failures doesn't reset the count: after four rounds it reads
  // 4, and the fifth failure removes the entry. A page of HTML with status 200 fails as well, and
  // a rejected request has no status to note.
  for (let attempt = 0; attempt < 4; attempt += 1) await commit('a');
  expect(stored().a).toMatchObject({ attemptCount: 4, lastError, lastHttpStatus });
  await commit('a');
  expect(stored()).toEqual({});
});

// The limit is 48 MiB, 48 × 1,024 × 1,024 bytes, and includes its last byte. The reported size
// decides, and a transcript above it is dropped for good, not kept for another try.
test.each([
  [50_331_648, 1],
  [50_331_649, 0],
])('a transcript of %i bytes is sent %i times', async (sizeBytes, times) => {
  transcript.sizeBytes = sizeBytes;
  await commit('a');
  expect(posts).toHaveLength(times);
  expect(stored()).toEqual({});
});

test('only a payload of more than 65,536 characters is compressed', async () => {
  await commit('a');
  // The first commit measures the payload, and each 'x' adds one character to the JSON. If it
  // measured 1,000, then 64,536 are added and the second payload is exactly 65,536 long; one more
  // crosses the line.
  transcript.content += 'x'.repeat(65_536 - (posts[0]?.length ?? 0));
  await commit('a');
  transcript.content += 'x';
  await commit('a');
  expect(posts.slice(1)).toMatchObject([{ isGzip: false, length: 65_536 }, { isGzip: true }]);
});

test('long texts arrive as they were, wherever their steps end', async () => {
  // Of odd length, so that steps end within characters and escapes.
  const content = '🎈"content":"\\\n\u0001ä.'.repeat(150_001);
  // The same text goes into the transcript and into the chat's timeline, so both parts of the
  // payload are put to the proof.
  transcript.content = content;
  Object.assign(hub.store.getChatById('a')?.timeline?.[0] ?? {}, { content });
  await commit('a');
  // Comparing first and expecting true keeps a failure from printing a difference of millions of
  // characters.
  expect(posts[0]?.transcript === content).toBe(true);
  expect(JSON.stringify(posts[0]?.chat) === JSON.stringify(hub.store.getChatById('a'))).toBe(true);
});

test.each([
  ['its limit', Number.POSITIVE_INFINITY, ['small', 'medium']],
  ['local storage', 100_000, ['small']],
])(
  'where %s has no room, the biggest deleted chats are stored without their copy',
  async (_name, room, kept) => {
    // The real method is taken before the spy replaces it, or the mock would call itself without
    // end.
    const { setItem } = Storage.prototype;
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation((key, value) => {
      if (value.length > room) throw new Error('Quota exceeded');
      setItem.call(localStorage, key, value);
    });
    // This chat is still in the store and needs no stored copy, so it survives the lack of room in
    // both cases.
    schedule('a');
    // Medium and large together exceed the 524,288 characters that a stored set may have, so after
    // `huge` the copy of `large` goes too, and about 200,000 characters remain. With room for
    // 100,000, `medium` has to go as well.
    const sizes = { huge: 2_000_000, small: 10, large: 400_000, medium: 200_000 };
    for (const [chatId, size] of Object.entries(sizes)) {
      const deletedChat = testChat(chatId, 1, { title: 'x'.repeat(size) });
      service.scheduleChatCommit({ chatId, reason: 'chat_delete', deletedChat, projectId: 'default' });
    }
    // While the page lives, the copy is still in memory and can be sent. After the restart a
    // deleted chat without a stored copy has nothing left to send.
    expect(await service.flushChatCommit('huge')).toBe(true);
    startService();
    await service.flushAllPendingCommits();
    expect(posts.map(({ chatId }) => chatId)).toEqual(['huge', 'a', ...kept]);
  },
);

test('deleted chats that don’t fit are not written out again and again', () => {
  const deletedChats = Array.from({ length: 40 }, (_, index) =>
    testChat(`deleted-${index}`, 1, { title: 'x'.repeat(50_000) }),
  );
  for (const deletedChat of deletedChats)
    service.scheduleChatCommit({ chatId: deletedChat.id, reason: 'chat_delete', deletedChat });
  // Spied on only from here, so just the writing caused by one more change is measured. The copies
  // come to 2,000,000 characters; dropping them one by one with a full rewrite each time would go
  // far beyond the bound.
  const written = vi.spyOn(JSON, 'stringify');
  schedule('a');
  const lengths = written.mock.results.map(({ value }) => String(value).length);
  expect(lengths.reduce((sum, length) => sum + length, 0)).toBeLessThan(4 * 524_288);
  // All 40 deleted chats and `a` keep their entries, even where the copy itself was left out.
  expect(Object.keys(stored())).toHaveLength(41);
});

test.each([
  [524_288, 1],
  [524_289, 0],
])('a stored set of %i characters gives %i commits', async (length, commits) => {
  // Trailing spaces are valid JSON, so both sets hold the same entry and the length alone decides.
  // One character over the limit and the whole set is ignored.
  localStorage.setItem(PENDING_COMMITS_KEY, '{"a":{}}'.padEnd(length));
  service.loadPendingCommits();
  await service.flushAllPendingCommits();
  expect(posts).toHaveLength(commits);
});

test.each([
  [new Response('<html>', { status: 502 }), 'Invalid chat sync response', 'SYNC_FILE_READ_FAILED'],
  [new Response('{"success":true,"content":"cut of'), 'Invalid chat sync response', 'SYNC_FILE_READ_FAILED'],
  [new Response(), 'Empty chat sync response', 'SYNC_FILE_READ_FAILED'],
  [new Response(null, { status: 401 }), 'Chat sync request failed (401)', 'SYNC_FILE_READ_FAILED'],
  [Response.json({ success: false, error: 'No', code: 'FORBIDDEN' }), 'No', 'FORBIDDEN'],
])('answer %# of the helper is a failure', async (response, error, code) => {
  // An error and a code in the helper's own answer are passed on. Without them the adapter
  // supplies its general code and a message for the kind of failure, and returns both instead of
  // throwing.
  const adapter = createShellChatSyncFileAdapter({ fetchImpl: async () => response });
  expect(await adapter.readFile('/s.jsonl')).toEqual({ success: false, error, code });
});
