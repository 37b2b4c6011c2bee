/** What the dashboard hears of prompts that the real sender and handler run. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestChat } from '../../testing/test-hub.ts';
import { createTurnKit, type TurnKit } from '../../testing/turn-kit.ts';
import { RemotePromptRunner } from './remote-prompt.ts';
import type { RunEvent } from './run-events.ts';

let kit: TurnKit;
let batches: string[][];
/** What the next posts are answered with; after them, 200. */
let statuses: number[];
let isKeyValid: boolean;

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  batches = [];
  statuses = [];
  isKeyValid = true;
  kit = createTurnKit();
  const { hub } = kit;
  hub.chatManager.createInProject = (projectId, _seed, { isBehind = false } = {}) => {
    const chat = createTestChat({ id: 'new' });
    hub.store.addChat(projectId, chat);
    if (!isBehind) hub.store.setActiveChat(chat.id);
    return chat;
  };
  localStorage.clear();
  hub.remotePrompts = createRunner();
});

function createRunner(): RemotePromptRunner {
  return new RemotePromptRunner(kit.hub, {
    isKeyValid: () => isKeyValid,
    async fetchImpl(_url, { body }) {
      batches.push(JSON.parse(String(body)).events.map(({ text }: RunEvent) => text));
      return new Response(null, { status: statuses.shift() ?? 200 });
    },
  });
}

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const handIn = (fields: object = {}) =>
  kit.receive('remote_prompt', { id: 'run-1', prompt: ' gems ', ...fields });
const say = (text: string) => kit.receive('agent_text', { content: { text } });
const disconnect = () => Reflect.set(kit.hub.wsManager, 'state', 'backoff');

async function heardAfter(ms: number): Promise<string[]> {
  await vi.advanceTimersByTimeAsync(ms);
  return batches.flat();
}

test('a prompt that is delivered twice runs once, and its texts travel together, without a key', async () => {
  handIn();
  handIn();
  await heardAfter(0);
  say('one');
  await heardAfter(600);
  say('two: test-key');
  await heardAfter(100);
  say('three');
  kit.receive('done');
  await heardAfter(0);
  expect(kit.hub.frames).toMatchObject([{ session_id: 'a', prompt: 'gems' }]);
  expect(batches).toEqual([['running'], ['one', '\n\ntwo: [redacted]'], ['\n\nthree', 'done']]);
});

test.each([
  ['has a prompt', () => kit.hub.addToTimeline({ type: 'user', content: 'mine' }, kit.chat)],
  ['is busy', () => kit.hub.startProcessingChat('a')],
  ['isn’t loaded', () => Object.assign(kit.chat, { timeline: undefined, _storageState: 'stub' })],
])('an open chat that %s is left alone', (_, prepare) => {
  prepare();
  handIn({ session_id: undefined });
  expect(kit.hub.frames).toMatchObject([{ session_id: 'new' }]);
});

test('while something is being written, the run has a chat of its own behind the one on screen', () => {
  kit.hub.stashPromptDraft('a', 'half a sen');
  handIn({ session_id: undefined });
  expect(kit.hub.frames).toMatchObject([{ session_id: 'new' }]);
  expect(kit.hub.store.get('activeChatId')).toBe('a');
});

test('the dashboard hears of the end of a run that the application’s own end cuts off', async () => {
  handIn();
  say('half');
  await kit.hub.remotePrompts.endRuns();
  expect(batches.flat()).toEqual(['running', 'half', 'stopped']);
});

const CUT_OFF = '\n\nQuorvex closed or reloaded before this run finished.';

test.each([
  ['has begun', () => {}, ['running'], [CUT_OFF, 'error']],
  ['is over', () => kit.receive('done'), ['running', 'done'], []],
  // The post of its end is still tried again when the page goes.
  ['is over unheard', () => statuses.push(503) && kit.receive('done'), ['running', 'done'], ['done']],
] as const)('after a reload the dashboard hears the end of a run that %s', async (_, goOn, before, after) => {
  handIn();
  goOn();
  expect(await heardAfter(0)).toEqual(before);
  vi.clearAllTimers();
  batches = [];
  createRunner().takeOver();
  expect(await heardAfter(12_000)).toEqual(after);
  createRunner().takeOver();
  expect(await heardAfter(12_000)).toEqual(after);
});

test('a prompt that the edge hands to the next page too runs there, and isn’t given up', async () => {
  handIn();
  await heardAfter(0);
  vi.clearAllTimers();
  const next = createRunner();
  next.takeOver();
  next.handle({ id: 'run-1', prompt: 'gems' });
  expect(await heardAfter(12_000)).toEqual(['running', 'running']);
});

test('a crash before the next save leaves the prompt in its chat’s composer', () => {
  kit.hub.projectManager.syncManager.whenSaved = () => new Promise(() => {});
  handIn();
  kit.hub.takeBackPrompts(createTestChat({ id: 'a' }));
  expect(kit.hub.promptStash.get('a')).toBe('gems');
});

test.each([
  ['gpt-5.6-terra', 'codex', 'gpt-5.6-terra'],
  ['no-such-model', 'claude', 'claude-fable-5-1[1m]'],
])('the model %s runs on %s, and so does the next prompt', (model, provider, ranOn) => {
  kit.hub.selectedModel = 'claude-fable-5-1[1m]';
  handIn({ model });
  expect(kit.hub.frames.at(-1)).toMatchObject({ provider, model: ranOn });
  kit.receive('done');
  kit.send();
  expect(kit.hub.frames.at(-1)).toMatchObject({ provider, model: ranOn, message_index: 2 });
});

test.each([
  [{ prompt: '  ' }, () => {}, ['Empty prompt.', 'ignored']],
  [{}, () => (isKeyValid = false), ['Quorvex has no valid API key set.', 'ignored']],
  [{}, () => (kit.hub.projects = []), ['Open a project in Quorvex first.', 'ignored']],
  [{}, disconnect, ["Quorvex couldn't start this run.", 'error']],
])('a run that doesn’t begin says why (%#)', async (fields, prepare, heard) => {
  prepare();
  handIn(fields);
  expect(await heardAfter(0)).toEqual(heard);
  expect(kit.hub.frames).toEqual([]);
});

test.each(['../settings', 'x'.repeat(101), 7])('with the id %s it runs unreported', async (id) => {
  handIn({ id });
  expect(await heardAfter(1000)).toEqual([]);
  expect(kit.hub.frames).toHaveLength(1);
});

test.each([
  ['error', ['running', 'It broke']],
  ['stopped', ['running']],
] as const)('"%s" ends a run after its grace', async (type, before) => {
  handIn();
  kit.receive(type, { error: 'It broke' });
  expect(await heardAfter(11_999)).toEqual(before);
  expect(await heardAfter(1)).toEqual([...before, type]);
});

test('words that trail a failed turn don’t keep its run open for good', async () => {
  handIn();
  kit.receive('error', { error: 'It broke' });
  say('late');
  expect((await heardAfter(12_000)).at(-1)).toBe('error');
});

test('a retry within the grace continues the run, however long it is silent', async () => {
  handIn();
  kit.receive('error', { error: 'It broke' });
  await heardAfter(5000);
  kit.send();
  await heardAfter(60_000);
  say('built');
  kit.receive('done');
  expect(await heardAfter(60_000)).toEqual(['running', 'It broke', '\n\nbuilt', 'done']);
});

test.each([
  [
    'a lost connection',
    () => kit.hub.messageSender.abandonTurn('a', 'disconnected'),
    [expect.stringMatching(/connection/i), 'error'],
  ],
  ['a stop without a connection', () => disconnect() && kit.hub.messageSender.stopInference(), ['stopped']],
  ['the chat’s removal', () => kit.hub.store.removeChat('a'), ['error']],
])('%s ends the run, though no frame does', async (_, end, heard) => {
  handIn();
  end();
  expect(await heardAfter(0)).toEqual(['running', ...heard]);
});

test.each([
  [[503, 503], 3],
  [[503, 503, 503, 503], 4],
  [[401], 1],
])('an edge that answers %j is asked %i times, and then gets what came later', async (answers, attempts) => {
  statuses = [...answers];
  handIn();
  say('built');
  kit.receive('done');
  await heardAfter(20_000);
  expect(batches).toEqual([...Array(attempts).fill(['running']), ['built', 'done']]);
});

test('an untouched chat that works under another key doesn’t get the prompt', () => {
  const { hub } = kit;
  hub.projects = [
    ...hub.projects,
    { id: 'own', name: 'Own', chats: [], expanded: true, createdAt: 1, workingDir: null, apiKey: 'own-key' },
  ];
  hub.activeProjectId = 'own';
  hub.accounts.change('own-key', { useQuorvexCredits: false });
  handIn();
  expect(hub.frames).toMatchObject([{ session_id: 'new', api_key: 'own-key' }]);
});
