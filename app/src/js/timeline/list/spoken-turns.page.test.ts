/*
 * Plays whole turns through a chat page and reads what the app puts into the announcement region,
 * which is added anew before each test. A turn's end in the chat on screen is spoken after a
 * paint, so the checks go through `heard`, which waits for one too. The region collects: a later
 * call returns the earlier announcements again unless the test has emptied it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatPage } from '../../testing/chat-page.ts';
import { afterPaint } from '../../ui/after-paint.ts';
import { el } from '../../ui/dom.ts';

let page: ChatPage;
let region: HTMLElement;

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  page = new ChatPage();
  region = el('div', { id: 'chat-announcements' });
  document.body.append(region);
});

afterEach(() => {
  page.close();
  vi.restoreAllMocks();
});

/** What has been said once a turn's end is on screen. */
async function heard() {
  await new Promise<void>(afterPaint);
  return [...region.children].map((said) => said.textContent);
}
const say = (text: string, chat = page.a) => page.receive(chat, 'agent_text', { content: { text } });

test('only the closing answer of a turn is read out, without its Markdown', async () => {
  // The step between the two texts makes them separate replies, of which the last one is the
  // answer.
  page.startTurn(page.a);
  say('First a look.');
  page.receive(page.a, 'working_hint', { content: { label: 'Reading', detail: 'game.Shop' } });
  say('**Done**: `Shop`\n\n- One\n- Two');
  expect(await heard()).toEqual([]);
  page.receive(page.a, 'done');
  // One announcement of three lines. Splitting at the breaks keeps the check independent of the
  // white space around them.
  expect((await heard()).map((text) => text?.split(/\s*\n\s*/))).toEqual([
    ['Quorvex has answered: Done: Shop', 'One', 'Two'],
  ]);
});

test('a stop and an error are told, of another chat only that its turn is over', async () => {
  page.b.title = 'Shop';
  page.startTurn(page.b);
  say('Elsewhere', page.b);
  page.receive(page.b, 'done');
  page.startTurn(page.b);
  page.receive(page.b, 'error', { error: 'Nobody looks here' });
  page.startTurn(page.b);
  page.receive(page.b, 'stopped');
  // Three turns ended but two are told: a stop has no text for a chat out of sight. The error's
  // own words are left out as well.
  expect(await heard()).toEqual(['Shop: Quorvex has finished.', 'Shop: Quorvex has met an error.']);
  region.replaceChildren();

  page.startTurn(page.a);
  page.receive(page.a, 'stopped');
  expect(await heard()).toEqual(['Quorvex has stopped.']);
  page.startTurn(page.a);
  page.receive(page.a, 'error', { error: 'The agent fell over' });
  expect(await heard()).toEqual(['Quorvex has stopped.', expect.stringMatching(/^Error: .*fell over/)]);
});

test('a chat that a shortcut opens is named, one whose row was pressed is not', async () => {
  page.b.title = 'Shop';
  const row = el('button', { class: 'chat-item' });
  document.body.append(row);
  row.focus();
  page.hub.store.setActiveChat(page.a.id);
  page.hub.store.setActiveChat(page.b.id);
  // From here the focus is in no row or tab, so the same two switches that were silent before are
  // now spoken.
  row.blur();
  page.hub.store.setActiveChat(page.a.id);
  page.hub.store.setActiveChat(page.b.id);
  expect(await heard()).toEqual([page.a.title, 'Shop']);
  row.remove();
});

test('an approved plan is carried out next, so nothing has stopped', async () => {
  page.startTurn(page.a);
  const plan = { sessionId: page.a.id, planText: 'A chest', feedback: '' };
  // The approval has to be in the timeline before the stop arrives, since the turn's items are
  // read at that moment.
  page.hub.addToTimeline({ type: 'plan_review', status: 'approved', ...plan }, page.a);
  page.receive(page.a, 'stopped');
  expect(await heard()).toEqual([]);
});

test('a failure that the agent puts in words is no finish; its retry may have one', async () => {
  page.startTurn(page.a);
  say('API Error: Rate limit reached');
  page.receive(page.a, 'done');
  // Goes on without a new prompt. The step that follows is then the last outcome in place of the
  // error, so this end is spoken.
  page.hub.startProcessingChat(page.a.id);
  page.receive(page.a, 'working_hint', { content: { label: 'Reading', detail: 'game.Shop' } });
  page.receive(page.a, 'done');
  expect(await heard()).toEqual([expect.stringMatching(/^Error: API Error/), 'Quorvex has finished.']);
});

test('no picture of an answer is loaded for being read out', async () => {
  // The list has room for 250 entries.
  performance.clearResourceTimings();
  page.startTurn(page.a);
  say('![plan](/plan.png)');
  page.receive(page.a, 'done');
  await heard();
  const loaded = () => performance.getEntriesByType('resource').map(({ name }) => new URL(name).pathname);
  // That something doesn't load can't be waited for. A picture requested afterwards marks the time
  // to look.
  const later = new Image();
  later.src = '/later.png';
  await vi.waitFor(() => expect(loaded()).toContain('/later.png'));
  expect(loaded()).not.toContain('/plan.png');
});
