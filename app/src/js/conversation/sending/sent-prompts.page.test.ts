/*
 * Exercises SentPrompts through the notes it keeps in localStorage. The first test ends one note
 * by a finished save and the other by removing its chat. The second builds two hubs over the same
 * storage, so that the later instance starts from what the earlier one noted, as after a crash.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createTestChat, createTestHub } from '../../testing/test-hub.ts';
import { SentPrompts } from './sent-prompts.ts';

beforeEach(() => localStorage.clear());

const noted = () => JSON.parse(localStorage.getItem('quorvex_unsaved_prompts') ?? '[]');

test('a sent prompt stays noted until a save that began after it was entered in its chat, or the chat’s deletion', async () => {
  const chats = ['a', 'b'].map((id) => createTestChat({ id }));
  const hub = createTestHub({ chats });
  let endSave = () => {};
  // Each call replaces endSave, so endSave finishes the save that was asked for last.
  hub.projectManager.syncManager.whenSaved = () => new Promise((resolve) => (endSave = resolve));
  const prompts = new SentPrompts(hub);
  const [a, b] = chats.map((chat) => prompts.keep(chat, `for ${chat.id}`));
  expect(noted()).toHaveLength(2);
  a?.();
  // The note is dropped in a promise callback, after this call has returned, hence the wait below.
  endSave();
  await vi.waitFor(() => expect(noted()).toEqual([{ chatId: 'b', projectId: 'default', text: 'for b' }]));
  // This save is never finished, so only the removal of the chat can end the note.
  b?.();
  hub.store.removeChat('b');
  expect(noted()).toEqual([]);
});

test('after a crash they are back before what was written since, in a new chat where theirs was never stored', () => {
  const before = createTestHub({ chats: ['known', 'new'].map((id) => createTestChat({ id })) });
  const prompts = new SentPrompts(before);
  for (const chat of before.projects[0]?.chats ?? []) {
    // The returned answer is not called, so both prompts of each chat stay noted.
    prompts.keep(chat, 'a door');
    prompts.keep(chat, 'and a roof');
  }

  const hub = createTestHub({ chats: [createTestChat({ id: 'known' })] });
  hub.promptStash.set('known', 'blue');
  // The draft from which the last prompt was sent.
  hub.promptStash.set('new', 'and a r');
  hub.chatManager.createInProject = (projectId, seed) => {
    const chat = createTestChat(seed);
    return hub.store.addChat(projectId, chat) ? chat : null;
  };
  // A save that never ends keeps what is noted again from being forgotten.
  hub.projectManager.syncManager.whenSaved = () => new Promise(() => {});
  const after = new SentPrompts(hub);
  Object.assign(hub.projectManager, { treeIsKnown: false });
  after.giveBack();
  expect(hub.promptStash.get('known')).toBe('blue');
  Object.assign(hub.projectManager, { treeIsKnown: true });
  after.giveBack();
  expect([...hub.promptStash]).toEqual([
    ['known', 'a door\n\nand a roof\n\nblue'],
    ['new', 'a door\n\nand a roof'],
  ]);
  expect(hub.projects[0]?.chats.map(({ id }) => id).sort()).toEqual(['known', 'new']);
  // Another crash may come before the next save.
  expect(noted()).toHaveLength(4);
});
