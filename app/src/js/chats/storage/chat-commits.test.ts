/*
 * Checks what is handed over for the commit of a chat: its facts, its file and what is held back
 * from that file. hubWith puts one chat into a second project of a test hub. The tests then vary
 * the overrides, remove the chat from the store or add unsent text, and compare the joined pieces
 * of the file with plain JSON.
 */
import { expect, test } from 'vitest';
import { testChat } from '../../testing/storage-kit.ts';
import { createTestHub } from '../../testing/test-hub.ts';
import { buildChatCommitMetadata, buildChatSyncDescriptor } from './chat-commits.ts';

function hubWith(chat = testChat('chat-1', 2, { provider: 'codex', codexThreadId: 'thread' })) {
  const hub = createTestHub({ chats: [] });
  // The slash in the id shows that the path takes ids unescaped.
  const project = { id: 'p/1', name: 'P', expanded: true, createdAt: 1, workingDir: '/obby' };
  hub.projects = [...hub.projects, { ...project, chats: [chat] }];
  // Loads nothing: it only answers whether the chat is a real one, so a placeholder remains a
  // placeholder.
  const syncManager = { ensureChatLoaded: async () => !chat._storageState };
  Object.assign(hub.projectManager, { syncManager });
  return { hub, chat };
}

// A given null stands, while a missing value falls back to the chat or its project. An empty
// project id also falls back. An unknown one is kept, but has no folder to offer.
test.each([
  [{}, {}],
  [
    { codexThreadId: null, projectDir: null },
    { codexThreadId: null, projectDir: null },
  ],
  [{ projectId: '', provider: 'openai' }, {}],
  [{ projectId: 'gone' }, { projectId: 'gone', projectDir: null }],
])('the facts of a chat with %o given', (given, different) => {
  expect(buildChatCommitMetadata(hubWith().hub, 'chat-1', given)).toEqual({
    chatId: 'chat-1',
    projectId: 'p/1',
    projectDir: '/obby',
    provider: 'codex',
    claudeSessionId: null,
    codexThreadId: 'thread',
    deletedChat: null,
    ...different,
  });
});

test('the site gets the chat as indented JSON, also one that was deleted, but no placeholder', async () => {
  const { hub, chat } = hubWith();
  const fileOf = async (overrides = {}) => {
    // Joins the pieces into one string, so that toEqual compares the text and not a function.
    const file = (await buildChatSyncDescriptor(hub, 'chat-1', overrides))?.quorvex_chat_file;
    return { ...file, content: [...(file?.content() ?? [])].join('') };
  };
  const file = { path: 'projects/p/1/chats/chat-1.json', content: JSON.stringify(chat, null, 2) };
  expect(await fileOf()).toEqual(file);

  hub.store.removeChat('chat-1');
  // Once the chat has left the store, only a copy passed as `deletedChat` can still be described.
  expect(await buildChatSyncDescriptor(hub, 'chat-1')).toBeNull();
  const deleted = { deletedChat: chat, projectId: 'p/1' };
  expect(await fileOf(deleted)).toEqual(file);

  const unreadable = hubWith(testChat('chat-1', 0, { _storageState: 'error' }));
  expect(await buildChatSyncDescriptor(unreadable.hub, 'chat-1')).toBeNull();
  // A deleted chat is never loaded first, so the check for placeholders has to catch it as well.
  expect(await buildChatSyncDescriptor(hub, 'chat-1', { deletedChat: unreadable.chat })).toBeNull();
});

test('what the user has not sent, or has taken back, isn’t in the copy for the site', async () => {
  const question = {
    ...({ id: 'q', timestamp: 1, type: 'ask_question', sessionId: 'chat-1', toolUseId: 't' } as const),
    questions: [{ question: 'Which colour?' }],
  };
  const answers = { 'Which colour?': 'red' };
  const sent = [{ ...question, answers, status: 'answered' as const }];
  const open = { ...question, answers: {}, status: 'pending' as const };
  const chat = testChat('chat-1', 0, { timeline: [...sent, open] });
  // The same chat with unsent things added. The open question even has answers filled in, which
  // must come out empty because it is still pending.
  const { hub } = hubWith({
    ...chat,
    timeline: [
      ...sent,
      { ...open, answers, draft: { 'Which colour?': { selected: ['Other'], other: 'a secret' } } },
    ],
    unsentPrompts: [{ id: 'p', text: 'a secret' }],
    editDraft: { messageIndex: 0, text: 'a secret' },
    editBackup: {
      messageIndex: 0,
      deletedTimeline: testChat('cut', 3).timeline ?? [],
      deletedDiffs: [],
      unrestoredScripts: [],
      previousModel: '',
      previousContextUsage: null,
      previousActivities: [],
    },
  });
  const pieces = [...((await buildChatSyncDescriptor(hub, 'chat-1'))?.quorvex_chat_file.content() ?? [])];
  expect(JSON.parse(pieces.join(''))).toEqual(chat);
  // What still waits here stays in the chat itself.
  expect(hub.store.getChatById('chat-1')?.unsentPrompts).toHaveLength(1);
});
