/*
 * Tests how prompts and new chats outlive a crash through notes in localStorage. UnsavedWork
 * writes a note when a prompt is sent, drops it once the chat is saved or removed, and otherwise
 * gives the text back to the composer or makes the chat anew. A crash is played by leaving notes
 * behind and building a fresh hub and UnsavedWork, which share nothing with the old ones but
 * localStorage.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Chat } from '../../core/records.ts';
import { createTestChat, createTestHub } from '../../testing/test-hub.ts';
import { UnsavedWork } from './unsaved-work.ts';

beforeEach(() => localStorage.clear());

const noted = () => JSON.parse(localStorage.getItem('quorvex_unsaved_prompts') ?? '[]');

test('a sent prompt stays noted until a save that began after it was entered in its chat, or the chat’s deletion', async () => {
  const chats = ['a', 'b'].map((id) => createTestChat({ id }));
  const hub = createTestHub({ chats });
  // Does nothing until whenSaved is called, and then resolves only the newest save. The note of
  // chat a can go only if calling a() asks for its save at once.
  let endSave = () => {};
  hub.projectManager.syncManager.whenSaved = () => new Promise((resolve) => (endSave = resolve));
  const prompts = new UnsavedWork(hub);
  const [a, b] = chats.map((chat) => prompts.keep(chat, `for ${chat.id}`));
  expect(noted()).toHaveLength(2);
  a?.();
  endSave();
  await vi.waitFor(() => expect(noted()).toMatchObject([{ chatId: 'b', text: 'for b' }]));
  // The save that this asks for is never ended, so it is the removal of the chat that clears the
  // note.
  b?.();
  hub.store.removeChat('b');
  expect(noted()).toEqual([]);
});

const prompt = { type: 'user', id: 'u', timestamp: 2, content: 'a door' } as const;

// Each row gives the stored chat, the draft and the text expected in the composer. A draft that
// merely begins a noted prompt is absorbed by it ("a r" by "a roof"), while other text such as
// "blue" is kept below.
test.each<[string, Partial<Chat>, string, string]>([
  ['before it was stored', {}, 'blue', 'a door\n\na roof\n\nblue'],
  ['before the draft of the last one was cleared', {}, 'a r', 'a door\n\na roof'],
  ['after the first was stored', { timeline: [prompt] }, '', 'a roof'],
  ['after the second was queued and stored', { timeline: [prompt], unsentPrompts: ['a roof'] }, '', 'a roof'],
  ['long after the same was sent once', { timeline: [{ ...prompt, timestamp: 0 }] }, '', 'a door\n\na roof'],
  ['after it had come back once', {}, 'a door\n\na roof, blue', 'a door\n\na roof, blue'],
])('what was sent is in the composer once after a crash %s', (_when, fields, draft, shown) => {
  // Sent at 1, between the two timestamps used above: a stored "a door" of time 2 counts as this
  // prompt, one of time 0 as an older prompt with the same words.
  const left = ['a door', 'a roof'].map((text) => ({ chatId: 'a', projectId: 'default', text, sentAt: 1 }));
  localStorage.setItem('quorvex_unsaved_prompts', JSON.stringify(left));
  const hub = createTestHub({ chats: [createTestChat({ id: 'a', ...fields })] });
  hub.promptStash.set('a', draft);
  const prompts = new UnsavedWork(hub);
  hub.messageSender.takeBackUnsaved = (chat) => prompts.takeBack(chat);
  expect(hub.getRestorablePromptDraft('a')).toBe(shown);
  // The chat notes that they are back, or the next start could take them for its last prompt, and drop them.
  expect(hub.calls).toContain('projectManager.markChatDirty');
  // Once sent with other words, they must not come back by themselves.
  expect(noted()).toMatchObject([{ chatId: 'a', text: '' }]);
  // A second read must not add the prompts again.
  expect(hub.getRestorablePromptDraft('a')).toBe(shown);
});

test.each<[string, (work: UnsavedWork, chat: Chat) => unknown]>([
  ['sent a prompt', (work, chat) => work.keep(chat, 'a door')],
  ['only made', (work, chat) => work.keepNewChat(chat)],
])(
  'a chat that was %s and never stored is made anew in its project, once the stored ones are known',
  (_what, use) => {
    const before = createTestHub({ chats: [createTestChat({ id: 'new' })] });
    // This save never ends, so the note is still there for the next start.
    before.projectManager.syncManager.whenSaved = () => new Promise(() => {});
    use(new UnsavedWork(before), before.activeChat as Chat);

    const hub = createTestHub({ chats: [] });
    hub.projectManager.syncManager.ensureChatLoaded = async () => true;
    const prompts = new UnsavedWork(hub);
    Object.assign(hub.projectManager, { treeIsKnown: false });
    prompts.restoreChats();
    // While the tree isn't known, the chat could still turn out to be stored, so nothing is made
    // and the note must last for the second call.
    expect(hub.projects).toMatchObject([{ id: 'default', chats: [] }]);
    Object.assign(hub.projectManager, { treeIsKnown: true });
    prompts.restoreChats();
    expect(hub.projects).toMatchObject([{ id: 'default', chats: [{ id: 'new' }] }]);
    // Another crash may come before the chat is stored.
    expect(noted()).toHaveLength(1);
  },
);

test('a note of an earlier version, or a damaged one, makes no chat that can’t be opened', async () => {
  const left = { chatId: 'new', projectId: 'default', text: 'a door', sentAt: 1 };
  localStorage.setItem('quorvex_unsaved_prompts', JSON.stringify([{}, { text: 'whose?' }, left]));
  const hub = createTestHub({ chats: [] });
  const work = new UnsavedWork(hub);
  // Asks wasNew at the very moment the chat is loaded: the answer must already be true by then,
  // not only after restoreChats has returned.
  const mayLackFile = vi.fn(() => work.wasNew('new'));
  hub.projectManager.syncManager.ensureChatLoaded = async () => mayLackFile();
  work.restoreChats();
  // Three notes give one chat, since the first two name neither a chat nor a project.
  expect(hub.projects).toMatchObject([{ chats: [{ id: 'new' }] }]);
  expect(mayLackFile).toHaveReturnedWith(true);
});
