/*
 * Plays through restarts of the app to check that a prompt is neither lost nor doubled between the
 * stash in localStorage and the chat's saved file. Each call of start builds a new hub over the
 * same localStorage, loads the stash, takes back the chat's unsent prompts and reports the draft
 * that the composer would show. The promise behind whenSaved decides whether the chat counts as
 * saved before the next start.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Chat } from '../core/records.ts';
import { createTestChat, createTestHub } from '../testing/test-hub.ts';

beforeEach(() => localStorage.clear());

/** The next start, with the chat as its file has it. */
function start(stored: Partial<Chat>, whenSaved = async () => {}) {
  // Cloned because taking prompts back changes the chat, and the same stored file is used for
  // several starts.
  const chat = createTestChat({ id: 'a', ...structuredClone(stored) });
  const hub = createTestHub({ chats: [chat] });
  hub.projectManager.syncManager.whenSaved = whenSaved;
  hub.loadPromptStash();
  hub.takeBackPrompts(chat);
  return { hub, chat, shown: hub.getRestorablePromptDraft('a') };
}

/**
 * A save that does not finish, which stands for a crash before the chat is written.
 */
const never = () => new Promise<void>(() => {});
const prompt = (id: string, text: string) => ({ type: 'user', id, timestamp: 1, content: text }) as const;

test('what was sent stands once, in the timeline or in the composer, whenever a crash comes', async () => {
  const { hub } = start({});
  const send = (text: string) => ({ text, id: hub.keepPrompt('a', text) });
  hub.stashPromptDraft('a', 'a roof');
  const [saved, go] = [send('yes'), send('go')];
  // "yes" is reported as saved and forgotten, so it appears in none of the drafts expected below.
  await hub.forgetOnceSaved('a', [saved.id]);
  const good = send('good');
  const stored = localStorage.getItem('quorvex_prompt_stash') ?? '';
  // Pairs what the chat's file holds with the draft expected. In the second case "good" is already
  // in the timeline, so just "go" and the unsent draft "a roof" come back, in that order and
  // parted by a blank line.
  const cases: [Partial<Chat>, string][] = [
    [{}, 'go\n\ngood\n\na roof'],
    [{ timeline: [prompt(good.id, 'good')] }, 'go\n\na roof'],
    [{ timeline: [prompt(go.id, 'go')], unsentPrompts: [good] }, 'good\n\na roof'],
    [{ unsentPrompts: [go, good] }, 'go\n\ngood\n\na roof'],
    [{ timeline: [prompt(go.id, 'go'), prompt(good.id, 'good')] }, 'a roof'],
  ];
  for (const [file, draft] of cases) {
    // Every case begins with the same stash, since the starts of the case before may have
    // rewritten it.
    localStorage.setItem('quorvex_prompt_stash', stored);
    expect(start(file, never).shown).toBe(draft);
    // The next crash comes before the chat is saved.
    expect(start(file, never).shown).toBe(draft);
  }
});

test('what waited in the queue comes back once, also when it is sent anew before the chat is saved', async () => {
  // Its words are those of the prompt before it.
  const file = { timeline: [prompt('sent', 'a door')], unsentPrompts: [{ id: 'p', text: 'a door' }] };
  const first = start(file, never);
  expect([first.shown, first.chat.unsentPrompts]).toEqual(['a door', undefined]);
  // Clearing the draft stands for sending it anew; the file still lists the prompt as unsent, yet
  // the next start must not bring it back.
  first.hub.stashPromptDraft('a', '');
  first.hub.savePromptStash();
  expect(start(file).shown).toBe('');
  // The stash is emptied only after whenSaved has resolved, hence the wait.
  await vi.waitFor(() => expect(localStorage.getItem('quorvex_prompt_stash')).toBe('[]'));
});

test.each([
  [false, 'a door'],
  [true, undefined],
])('a draft whose chat is missing stays until the list of chats is known (%s)', (isKnown, draft) => {
  // An entry pairs a chat's id with its draft, and no chat called "later" exists in this hub.
  localStorage.setItem('quorvex_prompt_stash', '[["later","a door"]]');
  const hub = createTestHub({ chats: [] });
  Object.assign(hub.projectManager, { treeIsKnown: isKnown });
  hub.loadPromptStash();
  hub.savePromptStash();
  // Loading again after the save checks what was written to storage: the draft survives while the
  // tree is unknown and is dropped once it is known.
  hub.loadPromptStash();
  expect(hub.promptStash.get('later')).toBe(draft);
});
