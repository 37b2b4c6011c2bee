/*
 * Runs DocumentStore on real files in a temporary folder, new for each test. The tests call its
 * public methods and, in between, damage, write or remove files directly, which is how they bring
 * about corruption and writes that bypass the store. userData and store are module variables that
 * beforeEach replaces, so these tests must not run concurrently. Where a file is damaged, a later
 * load is what moves it aside and sets the block that the following steps rely on.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Fields } from '../shared/values.ts';
import { DocumentStore } from './storage.ts';

const MANIFEST = { kind: 'manifest' };
const CHAT = { kind: 'chat', project_id: 'default', chat_id: 'chat-1' };

let userData = '';
let store: DocumentStore;

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-storage-'));
  store = new DocumentStore(userData);
});

afterEach(() => rm(userData, { recursive: true, force: true }));

/**
 * Names the revision to be written and expects the one before it: commit(CHAT, 3) passes 3 in the
 * content and 2 as expected. A first commit thus expects 0, which stands for a missing document.
 */
function commit(target: Fields, revision: number, fields: Fields = {}): Promise<Fields> {
  return store.commit(target, { ...fields, storageRevision: revision }, revision - 1);
}

/**
 * A function, because userData changes before each test.
 */
const chatFile = () => join(userData, 'projects', 'default', 'chats', 'chat-1.json');

test('content comes back unchanged, with its revision, from the path that the page knows', async () => {
  const content = { id: 'chat-1', title: 'Lücken 🎈', unknown: { deep: [1, null] }, storageRevision: 1 };
  expect(await store.commit(CHAT, content, 0)).toEqual({ success: true, revision: 1 });
  expect(await store.load(CHAT)).toEqual({ success: true, content, revision: 1 });
  expect(JSON.parse(await readFile(chatFile(), 'utf8'))).toEqual(content);
  expect(await store.load(MANIFEST)).toEqual({ success: false, status: 'missing', revision: 0 });
});

test('of commits on the same revision one wins, and the others learn the current one', async () => {
  await commit(CHAT, 1);
  // All three expect revision 1. The store queues them in call order, so 'a' writes revision 2,
  // and 'b' and 'c' then find 2 and are refused.
  const answers = await Promise.all(['a', 'b', 'c'].map((title) => commit(CHAT, 2, { title })));
  expect(answers.filter(({ success }) => success)).toEqual([{ success: true, revision: 2 }]);
  expect(
    answers.filter(({ code }) => code === 'STORAGE_STALE_REVISION').map(({ revision }) => revision),
  ).toEqual([2, 2]);
  expect(await store.load(CHAT)).toMatchObject({ content: { title: 'a' } });
});

test('a damaged file is answered from its newest valid backup and takes no commit before its recovery', async () => {
  // The first commit has nothing to back up, so three commits leave backups of v1 and v2, and v2
  // is the newest once v3 is damaged.
  for (const revision of [1, 2, 3]) await commit(CHAT, revision, { title: `v${revision}` });
  await writeFile(chatFile(), '{"title":"v3"');

  const loaded = await store.load(CHAT);
  expect(loaded).toMatchObject({ success: true, recovered: true, revision: 2, content: { title: 'v2' } });
  expect(await readFile(String(loaded.quarantine), 'utf8')).toBe('{"title":"v3"');

  // The block is a file beside the document, not state in memory.
  store = new DocumentStore(userData); // a restart doesn't lift the block
  expect(await commit(CHAT, 3)).toMatchObject({ success: false, code: 'STORAGE_RECOVERY_REQUIRED' });
  expect(await store.recover(CHAT)).toEqual({ success: true, revision: 2 });
  expect(await commit(CHAT, 3, { title: 'again' })).toEqual({ success: true, revision: 3 });
  expect(await store.load(CHAT)).toMatchObject({ content: { title: 'again' } });
});

test('a damaged file without a backup says so until the page recovers it', async () => {
  await commit(MANIFEST, 1);
  await writeFile(join(userData, 'projects', 'manifest.json'), '');
  expect(await store.load(MANIFEST)).toMatchObject({
    success: false,
    status: 'corrupt',
    code: expect.stringMatching(/^STORAGE_/),
  });
  // With no backup to restore, recovery only lifts the block and names no revision, so the next
  // commit starts again at 1.
  expect(await store.recover(MANIFEST)).toEqual({ success: true });
  expect(await commit(MANIFEST, 1)).toMatchObject({ success: true });
});

test('what the page has written itself meanwhile is never replaced by a backup', async () => {
  for (const revision of [1, 2]) await commit(CHAT, revision);
  await writeFile(chatFile(), 'damaged');
  await store.load(CHAT);
  // Without a storageRevision it counts as revision 0, yet it wins over the backup of revision 1
  // because it is valid.
  await writeFile(chatFile(), '{"title":"newer"}');
  expect(await store.recover(CHAT)).toEqual({ success: true, revision: 0 });
  expect(await store.load(CHAT)).toEqual({ success: true, content: { title: 'newer' }, revision: 0 });
});

test('a deleted chat stays deleted', async () => {
  // The second commit creates a backup folder, so the listing below also proves that deletion
  // removes it.
  for (const revision of [1, 2]) await commit(CHAT, revision);
  expect(await store.delete(CHAT)).toEqual({ success: true });
  expect(await readdir(join(userData, 'projects', 'default', 'chats'))).toEqual(['chat-1.json.deleted']);
  expect(await store.load(CHAT)).toMatchObject({ status: 'missing', deleted: true });
  expect(await commit(CHAT, 1)).toMatchObject({ code: 'STORAGE_DELETED' });
  expect(await store.recover(CHAT)).toMatchObject({ code: 'STORAGE_DELETED' });
  expect(await store.delete(MANIFEST)).toMatchObject({ success: false });
});

test('an id is one file name, whatever stands in it', async () => {
  const odd = { kind: 'chat', project_id: '../up', chat_id: 'a/b\\c' };
  await commit(odd, 1);
  // Rejects if there is no such file, which makes it the check itself.
  await stat(join(userData, 'projects', '..%2Fup', 'chats', 'a%2Fb%5Cc.json'));
  // Encoding leaves the dots as they are, and a lone surrogate would make encodeURIComponent
  // throw.
  for (const id of ['.', '..', '\ud800']) {
    expect(await commit({ ...CHAT, project_id: id }, 1)).toMatchObject({ success: false });
  }
});

test('a sweep clears backups of chats that are gone, and nothing while a recovery is due', async () => {
  const gone = { ...CHAT, chat_id: 'gone' };
  // Two commits each, since a sweep finds chats by their backup folders.
  for (const target of [CHAT, gone]) for (const revision of [1, 2]) await commit(target, revision);
  await commit(MANIFEST, 1, { projects: [{ id: 'default', chatRefs: [{ id: 'chat-1' }] }] });
  // Both files go, but the manifest lists chat-1, so only the other chat is swept and chat-1 can
  // still be recovered.
  await rm(chatFile());
  await rm(chatFile().replace('chat-1', 'gone'));
  expect(await store.sweep()).toEqual({ success: true, swept: 1 });
  expect(await store.load(gone)).toMatchObject({ deleted: true });
  expect(await store.recover(CHAT)).toMatchObject({ success: true, revision: 1 });

  await writeFile(chatFile(), 'damaged');
  // Needed before the sweep: loading is what leaves the pending mark that makes it skip.
  await store.load(CHAT);
  expect(await store.sweep()).toMatchObject({ skipped: 'recovering' });
});
