import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testChat } from '../app/src/js/storage/test-kit.ts';
import { type RunningHelper, startHelper } from '../peers/helper/helper.ts';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import type { Fault } from '../peers/shared/faults.ts';
import { StorePage } from './store-page.ts';

/** One for all helpers: a page reads it once in its life. */
const TOKEN = '5a'.repeat(32);
const MANIFEST = 'projects/manifest.json';
const chatFile = (id: string) => `projects/default/chats/${id}.json`;

let userData = '';
let helper: RunningHelper;
let switches: HelperSwitches;

const inData = (name: string) => join(userData, name);
const read = (name: string) => readFile(inData(name), 'utf8');
const openPage = (options: { secrets?: Map<string, string>; startWaitMs?: number } = {}) =>
  StorePage.open({ userData, helperPort: helper.port, ...options });

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-store-'));
  await writeFile(inData('local-api-token-v1'), TOKEN);
  switches = {};
  helper = await startHelper({
    port: 0,
    userData,
    edgeUrl: '',
    allowedOrigins: [],
    switches: () => switches,
  });
  for (const method of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
  const local = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => local.get(key) ?? null,
    setItem: (key: string, value: string) => local.set(key, value),
    removeItem: (key: string) => local.delete(key),
  });
});

afterEach(async () => {
  await helper.close();
  await rm(userData, { recursive: true, force: true });
});

/** A store that holds these chats in the built-in project. */
async function store(...ids: string[]): Promise<StorePage> {
  const page = await openPage();
  for (const id of ids) page.store.addChat('default', testChat(id));
  expect(await page.save()).toBe(true);
  return page;
}

const chatIds = (page: StorePage) => page.projects.flatMap(({ chats }) => chats.map(({ id }) => id)).sort();

test('projects and chats come back as they were, whole chats only when they are opened', async () => {
  const page = await openPage();
  const chat = testChat('chat-1', 100, { title: 'Münzen 🎈', _future: [1], branchedFrom: 'chat-0' });
  const project = { id: 'project-1', name: 'Obby', expanded: false, createdAt: 5, workingDir: 'C:\\Obby' };
  page.projects.push({ ...project, chats: [chat], apiKey: 'qvx_secret', customPrompt: 'Be kind' });
  expect(await page.save()).toBe(true);

  const again = await openPage({ secrets: new Map([['project-key:project-1', 'qvx_secret']]) });
  expect(again.projects.map(({ id }) => id)).toEqual(['default', 'project-1']);
  expect(again.projects[1]).toMatchObject({ ...project, customPrompt: 'Be kind', apiKey: 'qvx_secret' });
  expect(again.store.getChatById('chat-1')).toMatchObject({
    title: chat.title,
    timeline: null,
    _storageState: 'stub',
    _sidebarPreviewText: 'Reply 99',
  });
  const loaded = await again.chat('chat-1');
  expect(loaded).toBe(again.store.getChatById('chat-1'));
  expect(loaded).toMatchObject({ ...chat, storageRevision: 1 });
  expect(await read(MANIFEST)).not.toContain('qvx_secret');
});

test('only what changed is written, and a deleted chat goes for good', async () => {
  const page = await store('chat-1', 'chat-2');
  const commits: unknown[] = [];
  const request = globalThis.fetch;
  vi.stubGlobal('fetch', async (...[url, init]: Parameters<typeof fetch>) => {
    const { kind, chat_id: chat } = JSON.parse(await new Response(init?.body).text());
    if (String(url).includes('/storage/')) commits.push(chat ?? kind);
    return request(url, init);
  });
  const chat = await page.chat('chat-2');
  chat.updatedAt = 9;
  page.store.removeChat('chat-1');
  expect(await page.save()).toBe(true);
  vi.stubGlobal('fetch', request);
  expect(commits).toEqual(['chat-2', 'manifest', 'chat-1']);
  await expect(read(chatFile('chat-1'))).rejects.toThrow('ENOENT');
  expect(chatIds(await openPage())).toEqual(['chat-2']);
});

const commit = 'POST /storage/v1/commit';

test.each<[string, Fault]>([
  ['whose answer is lost', { route: commit, effect: 'lose-answer', times: 1 }],
  ['that is refused as stale without a revision', staleAnswer({})],
  ['that is refused as stale with a wrong revision', staleAnswer({ revision: 40 })],
  ['that finds no helper behind its port', { route: commit, effect: 'bad-gateway', times: 4 }],
  ['whose route this helper lacks', { route: commit, effect: 'answer', status: 404 }],
])('a commit %s costs nothing, for chat and manifest alike', async (_name, fault) => {
  const page = await store('chat-1');
  for (const [index, kind] of ['chat', 'manifest'].entries()) {
    switches.faults = [{ ...fault, where: { kind } }];
    const chat = await page.chat('chat-1');
    chat.title = `After ${kind}`;
    chat.timeline?.push({ id: `new-${index}`, timestamp: 1, type: 'user', content: kind });
    await vi.waitFor(async () => expect(await page.save()).toBe(true), { timeout: 4000 });
    expect(JSON.parse(await read(chatFile('chat-1')))).toMatchObject({ title: chat.title });
    expect(JSON.parse(await read(MANIFEST)).projects[0].chatRefs).toMatchObject([{ title: chat.title }]);
  }
  switches = {};
  expect((await (await openPage()).chat('chat-1')).timeline).toHaveLength(3);
});

function staleAnswer(fields: object): Fault {
  const json = { success: false, code: 'STORAGE_STALE_REVISION', ...fields };
  return { route: commit, effect: 'answer', status: 409, json, times: 1 };
}
