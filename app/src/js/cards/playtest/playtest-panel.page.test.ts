/*
 * Sends frames to a chat page that holds two chats, then checks both what is drawn and what the
 * timelines keep. Small helpers send the frames or read the page and the records, all through one
 * page that is built anew for each test. A turn already runs in chat a, which starts on screen; a
 * test that needs a turn in chat b starts it itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Chat, TimelineItem } from '../../core/records.ts';
import { ChatPage } from '../../testing/chat-page.ts';
import { scrollChatMessagesToEndNow } from '../../ui/chat-scroll.ts';

let page: ChatPage;
let a: Chat;
let b: Chat;

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  page = new ChatPage();
  ({ a, b } = page);
  page.startTurn(a);
});

afterEach(() => {
  page.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const start = (chat: Chat) => page.receive(chat, 'playtest_event', { event: 'start' });
/**
 * A null chat stands for a frame that names none, which the panel places by the chat whose
 * playtest started last.
 */
const stop = (chat: Chat | null, message?: string) =>
  page.receive(chat, 'playtest_event', { event: 'stop', message });
/**
 * The code holds a tag, so the text read back from the card would lose it if the code were drawn
 * as markup.
 */
const script = (chat: Chat, scriptId: string, runContext = 'server') =>
  page.receive(chat, 'playtest_script', { scriptId, runContext, code: 'print("<b>")' });
const shots = (chat: Chat, scriptId: string, ...screenshots: unknown[]) =>
  page.receive(chat, 'playtest_script_update', { scriptId, screenshots });
const result = (chat: Chat, message: string) =>
  page.receive(chat, 'playtest_result', { content: { message } });
const hint = (chat: Chat, label: string) => page.receive(chat, 'working_hint', { content: { label } });

const cards = (chat: Chat) => (chat.timeline ?? []).filter((item) => item.type === 'playtest');
/**
 * Nested by card, then script, then path: one card with one script and no pictures reads [[[]]].
 */
const pathsByScript = (chat: Chat) =>
  cards(chat).map(({ scripts }) => scripts.map(({ screenshots }) => screenshots.map(({ path }) => path)));
const statusLines = () => page.texts('.playtest-status-text');
const spinners = () => page.all('.playtest-panel .spin').length;

// Polls because the colours need not be there yet when the result is first drawn.
test('the code in a result has its colours', async () => {
  start(a);
  result(a, '```lua\nlocal a\n```');
  await expect.poll(() => page.texts('.playtest-result-entry .hljs-keyword')).toEqual(['local']);
});

test('a playtest grows in place, takes the hints while it runs, and still takes what comes after its stop', () => {
  start(a);
  // The second start finds the turn's card unfinished and takes it up, so one waiting line is
  // expected, not two.
  start(a);
  expect(page.texts('.playtest-waiting')).toEqual(['Waiting for scripts...']);
  script(a, 's1');
  expect([statusLines(), spinners()]).toEqual([['Running server script...'], 1]);
  page.all('.playtest-script-head')[0]?.click();
  hint(a, 'Jumping');
  // The path is decoded to "/a b.png" as it arrives, so the next frame's plain "/a b.png" counts
  // as the same picture.
  shots(a, 's1', { path: '/a%20b.png', filename: ' First ' });
  const [picture] = page.all('img');
  // Of four entries the first is already known and keeps its name "First", the relative path and
  // the null are dropped, and the last is named by its place, 4.
  shots(a, 's1', { path: '/a b.png' }, { path: 'relative.png' }, null, { path: 'C:\\b.png' });
  expect(page.texts('.playtest-shot')).toEqual(['First', 'Screenshot 4']);
  // The very same element must survive, which shows that the card was added to and not built
  // again.
  expect(page.all('img')[0]).toBe(picture);
  expect(page.texts('.expanded .playtest-code')).toEqual(['print("<b>")']);
  expect([statusLines(), page.all('.message-status')]).toEqual([['Jumping'], []]);
  // The hint is held in memory alone, so the record still has the text of its newest script.
  expect(cards(a)).toMatchObject([{ statusText: 'Running server script...' }]);

  stop(a, 'A');
  page.all('.playtest-toggle')[0]?.click();
  expect(page.all('.playtest-panel.collapsed')).toHaveLength(1);
  // " A " equals the last message once trimmed and is dropped. The last "A" follows "B" and is
  // kept, which gives A, B, A. A result also opens the collapsed card.
  for (const message of [' A ', '**B**', 'A']) result(a, message);
  script(a, 's2', 'client');
  // No script has this id, so the picture goes to the newest one, s2.
  shots(a, 'unknown', { path: '/c.png' });
  expect(page.texts('.playtest-panel:not(.collapsed) .playtest-result-entry')).toEqual(['A', 'B', 'A']);
  expect([statusLines(), spinners()]).toEqual([['Playtest complete'], 0]);
  expect(pathsByScript(a)).toEqual([[['/a b.png', 'C:\\b.png'], ['/c.png']]]);
  // After the stop no card runs in this chat, so the hint becomes an ordinary status row.
  hint(a, 'Building');
  expect(page.texts('.status-active')).toEqual(['Building']);

  start(a);
  expect(new Set(cards(a).map(({ id }) => id)).size).toBe(2);
});

test('cards that grow are followed, also after a click in the chat', async () => {
  const scroller = page.list.parentElement as HTMLElement;
  // At this height the content overflows, so a card that grows without being followed would leave
  // a gap below the view.
  Object.assign(scroller.style, { height: '50px', overflow: 'auto' });
  const gallery = (...paths: string[]) =>
    page.receive(a, 'render_gallery', { gallery_id: 'g', images: paths.map((path) => ({ path })) });
  for (const [open, grow] of [
    [() => start(a), () => script(a, 's1')],
    [() => gallery('/a.png'), () => gallery('/a.png', '/b.png', '/c.png')],
  ] as const) {
    open();
    scrollChatMessagesToEndNow();
    await new Promise(requestAnimationFrame);
    page.list.click();
    grow();
    await new Promise(requestAnimationFrame);
    expect(scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight).toBeLessThan(1);
  }
});

test('a turn that goes on silently after its playtest shows that it works on', () => {
  // Has to come before the start, so that the timers set from there on are fake ones.
  vi.useFakeTimers();
  start(a);
  vi.advanceTimersByTime(30_000);
  expect(page.all('.status-active')).toEqual([]);
  stop(a, 'It works');
  vi.advanceTimersByTime(10_000);
  expect(page.texts('.status-active')).toEqual(['Working']);
});

test('two chats playtest at once, with the same script ids', () => {
  page.startTurn(b);
  // This picture waits for a script of b. The s1 of chat a arrives first and must not take it.
  shots(b, 's1', { path: '/of-b.png' });
  script(a, 's1');
  script(b, 's1', 'client');
  result(a, 'of a');
  hint(a, 'Jumping');
  expect(statusLines()).toEqual(['Jumping']);
  stop(a);
  expect(cards(a)).toMatchObject([{ status: 'stopped', resultMessages: ['of a'] }]);
  expect(cards(b)).toMatchObject([{ status: 'active', finalMessage: null }]);
  expect([pathsByScript(a), pathsByScript(b)]).toEqual([[[[]]], [[['/of-b.png']]]]);
  page.show(b);
  expect([statusLines(), spinners()]).toEqual([['Running client script...'], 1]);
  // Chat b started last, and the stop of a has left that slot alone, so a stop without a chat ends
  // the card of b.
  stop(null, 'of the last to start');
  expect(page.texts('.playtest-result-entry')).toEqual(['of the last to start']);
});

test("a playtest in another chat leaves this chat's steps and words alone, and outlasts them", () => {
  page.startTurn(b);
  hint(a, 'Building');
  start(b);
  expect(page.texts('.status-active')).toEqual(['Building']);
  hint(a, 'Uploading');
  page.receive(a, 'thinking', { content: { item_id: 't', text: '**Weighing it**', completed: true } });
  expect(page.texts('.message-status')).toEqual(['Built', 'Uploaded', 'Weighing it']);
  page.receive(a, 'subagent_text', { content: { text: 'Mine' } });
  // Chat a has no playtest, so this stop finds no card there and must not end the one in b.
  stop(a);
  page.receive(a, 'done');
  expect(a.timeline?.at(-1)).toMatchObject({ type: 'assistant', content: 'Mine' });
  expect(cards(b)).toMatchObject([{ status: 'active', finalMessage: null }]);
  expect(page.hub.isPlaytestActive()).toBe(true);
});

test('back in a chat whose playtest runs, its card says what goes on, above the row of the running turn', () => {
  script(a, 's1');
  page.show(b);
  page.show(a);
  expect([spinners(), page.texts('.status-active')]).toEqual([1, ['Working']]);

  page.show(b);
  // The card isn't drawn now. The step is kept with the running card and shows when the chat is
  // drawn again.
  hint(a, 'Building');
  page.show(a);
  expect(statusLines()).toEqual(['Building']);
  hint(a, 'Jumping');
  expect([statusLines(), page.texts('.status-active')]).toEqual([['Jumping'], ['Working']]);
  page.show(b);
  // A new script drops the step "Jumping", so the status falls back to the script's own text.
  script(a, 's2', 'client');
  page.show(a);
  expect(statusLines()).toEqual(['Running client script...']);
  // Steps that the card has shown don't pile up in the chat while it isn't seen.
  expect(a.timeline?.at(-1)).toMatchObject({ type: 'playtest' });
});

test.each(['done', 'stopped', 'error'] as const)('a turn that ends with %s takes its card with it', (end) => {
  script(a, 's1');
  page.receive(a, end);
  expect([statusLines(), spinners()]).toEqual([['Stopped'], 0]);
  // The turn is over, so the unfinished card is taken up again but isn't marked as running.
  start(a);
  expect(spinners()).toBe(0);

  // The script of this picture never comes, and the next turn's has the same id.
  page.startTurn(a);
  // The new turn has no card yet, so the picture is held back. The end of the turn must discard
  // it, or the next s1 would get it.
  shots(a, 's1', { path: '/old.png' });
  page.receive(a, end);
  page.startTurn(a);
  shots(a, 's1', { path: '/new.png' });
  script(a, 's1');
  expect(pathsByScript(a)).toEqual([[[]], [['/new.png']]]);
  expect([statusLines(), spinners()]).toEqual([['Stopped', 'Running server script...'], 1]);
});

test("a card takes the replies of its own turn, and never a later turn's answer", () => {
  const replies = () => a.timeline?.flatMap((item) => (/assistant|emit/.test(item.type) ? item.type : []));
  start(a);
  page.receive(a, 'subagent_text', { content: { text: 'It holds.' } });
  page.receive(a, 'emit', { content: { message: 'It works.' } });
  // With its trailing space trimmed, this repeats the message before it and is kept once.
  page.receive(a, 'agent_text', { content: { text: 'It works. ' } });
  page.receive(a, 'done');
  expect(replies()).toEqual([]);

  page.startTurn(a);
  page.receive(a, 'agent_text', { content: { text: 'It works.' } });
  page.receive(a, 'emit', { content: { message: 'Nothing to do.' } });
  // A result looks for the chat's newest playtest, across turns, so it still reaches the card of
  // the turn before.
  result(a, 'Late.');
  expect(replies()).toEqual(['assistant', 'emit']);
  expect(cards(a)[0]?.resultMessages).toEqual(['It holds.', 'It works.', 'Late.']);
});

// An "active" or missing status reads as "Stopped" because nothing runs after a load. Lists of the
// wrong type count as empty, and results that aren't text or are blank are left out.
test.each([
  [{ status: 'stopped', finalMessage: 'Old', collapsed: true }, 'Playtest complete', ['Old']],
  [
    { status: 'active', statusText: 'Starting...', scripts: 7, resultMessages: [3, ' ', 'x'] },
    'Stopped',
    ['x'],
  ],
  [{ scripts: [null, { code: {}, screenshots: 'none' }], finalMessage: {} }, 'Stopped', []],
])('a stored card is drawn whatever it holds: %j', (fields, status, results) => {
  a.timeline?.push({ type: 'playtest', id: 'old', timestamp: 1, ...fields } as TimelineItem);
  page.show(a);
  // Opening the scripts makes the card show their code too, here also a code that is an object.
  for (const head of page.all('.playtest-script-head')) head.click();
  expect([statusLines(), spinners(), page.texts('.playtest-result-entry')]).toEqual([[status], 0, results]);
  expect(page.all('#old.collapsed')).toHaveLength('collapsed' in fields ? 1 : 0);
});
