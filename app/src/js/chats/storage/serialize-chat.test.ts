/*
 * Checks that a chat's serialized parts join into JSON that reads back as the same chat, and that
 * the hash and length reported with them fit that text. The helper `serialize` makes this
 * comparison for the tests that go through it. Other tests cover the reuse of parts between two
 * saves and the fingerprint, which is computed without serializing.
 */
import { expect, test } from 'vitest';
import type { Chat, ReplyItem } from '../../core/records.ts';
import { EMPTY_TEXT_HASH, hashStringInto } from '../../core/text-hash.ts';
import { testChat } from '../../testing/storage-kit.ts';
import { computeChatFingerprint, serializeChatForStorage } from './serialize-chat.ts';
import { WorkSlices } from './work-slices.ts';

const hashOf = (text: string) => hashStringInto(EMPTY_TEXT_HASH, text).toString(16);

async function serialize(chat: Chat) {
  const { chatJson, chatHash, length } = await serializeChatForStorage(chat, new WorkSlices());
  const text = await new Blob([...chatJson]).text();
  expect([hashOf(text), text.length]).toEqual([chatHash, length]);
  return text;
}

test('the hash is the one that earlier versions remember', () => {
  // The euro sign pins how a character outside ASCII enters the hash. A different result here
  // would make unchanged chats differ from hashes stored before.
  expect([hashOf(''), hashOf('abc'), hashOf('€')]).toEqual(['811c9dc5', '1a47e90b', 'a93e2c4b']);
});

const inMemory = { _storageState: undefined, _chatFilePath: 'x', _sidebarPreviewText: 'x', _debugId: 'x' };

// 64 items is where a timeline counts as long, so the two counts stand on either side of that
// limit.
test.each([63, 64])(
  'a chat with %i items comes back as it was, without what only lives in memory',
  async (count) => {
    // `_future` stands for a field this code doesn't know; it has to survive, nested null
    // included.
    const chat = testChat('chat-1', count, { _future: { kept: [null] }, storageRevision: 4, ...inMemory });
    const text = await serialize(chat);
    const { storageRevision, _chatFilePath, _sidebarPreviewText, _debugId, ...stored } = chat;
    expect(JSON.parse(text)).toEqual(JSON.parse(JSON.stringify(stored)));
    // With 64 items the timeline is moved to the end, so the text closes the last item, the list
    // and the chat in turn.
    expect(text.endsWith('}]}')).toBe(count === 64);
  },
);

test('a text of many megabytes and a hole in the timeline are written whole', async () => {
  const chat = testChat('chat-1', 70);
  const [item] = chat.timeline ?? [];
  // The lone surrogate, quote and line break are escaped by JSON, so each 4 units become 11, about
  // 6.6 million in all.
  Object.assign(item ?? {}, { content: '\ud800"ü\n'.repeat(600_000) });
  // Deleting leaves a hole without shortening the list. It must be written as null, or the later
  // items would move up.
  Reflect.deleteProperty(chat.timeline ?? [], 1);
  const read = JSON.parse(await serialize(chat));
  expect(read.timeline[0]).toEqual(item);
  expect(read.timeline[1]).toBeNull();
});

test('what stands in a long chat as before is no new work for the next save', async () => {
  const content = 'The stage is saved. '.repeat(1000);
  const chat = testChat('chat-1', 70);
  for (const item of chat.timeline ?? []) Object.assign(item, { content });
  const first = await serializeChatForStorage(chat, new WorkSlices());
  Object.assign(chat, { title: 'A longer title', updatedAt: 1_000_000 });
  Object.assign(chat.timeline?.at(-1) ?? {}, { content: 'Changed' });
  const second = await serializeChatForStorage(chat, new WorkSlices(), first.written);
  const written = new Set(first.written.values());
  // Flags a Blob that the first save didn't produce; changed text may appear only in parts of
  // another kind.
  const isNew = second.chatJson.map((part) => part instanceof Blob && !written.has(part));
  expect(written.size).toBeGreaterThan(10);
  expect(isNew).not.toContain(true);
  expect(JSON.parse(await new Blob([...second.chatJson]).text())).toMatchObject(chat);
});

test('the fingerprint sees what can change without a mark', () => {
  const before = computeChatFingerprint(testChat('chat-1', 3));
  const changes: ((chat: Chat, last: ReplyItem) => void)[] = [
    (chat) => Object.assign(chat, { title: 'Other' }),
    (chat) => Object.assign(chat, { updatedAt: 99 }),
    (chat) => chat.timeline?.pop(),
    (chat) => Object.assign(chat.pathMappings, { a: 'b' }),
    (_chat, last) => Object.assign(last, { content: `${last.content}!` }),
  ];
  // Each change is made alone on a fresh chat, so none can hide behind another. The added "!"
  // counts because it makes the last item's content longer.
  for (const change of changes) {
    const chat = testChat('chat-1', 3);
    change(chat, chat.timeline?.at(-1) as ReplyItem);
    expect(computeChatFingerprint(chat)).not.toBe(before);
  }
});
