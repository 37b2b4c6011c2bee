/** The rows of a turn that the page has ended by itself. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Chat } from '../core/records.ts';
import { ChatPage } from '../testing/chat-page.ts';

let page: ChatPage;

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  page = new ChatPage();
});

afterEach(() => {
  page.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const work = (chat: Chat, label: string, detail: string) =>
  page.receive(chat, 'working_hint', { content: { label, detail } });

test.each(['a', 'b'] as const)(
  'the step that a lost connection cuts off in chat %s is not told as done',
  (id) => {
    const chat = page[id];
    page.startTurn(chat);
    work(chat, 'Creating', 'game.Door');
    work(chat, 'Editing', 'game.Door');
    page.hub.messageSender.abandonTurn(id, 'disconnected');
    page.show(chat);
    expect(page.texts('.status-text')).toEqual(['Created game.Door', 'Interrupted: Editing game.Door']);
  },
);

test('what a helper begins after an unanswered stop ends with its late answer', () => {
  const { a, hub } = page;
  hub.messageSender.sendContentToChat('one', a);
  const stamp = hub.messageSender.getInFlightOp('a')?.clientSentAtMs;
  hub.stopInference();
  vi.advanceTimersByTime(10_000);
  work(a, 'Editing', 'game.Door');
  page.receive(a, 'stopped', { client_sent_at_ms: stamp });
  expect(page.all('.status-active')).toEqual([]);
});

test('the same words right after a turn that was stopped at once are another prompt', () => {
  const say = () => page.hub.addToTimeline({ type: 'user', content: 'yes' }, page.a);
  say();
  say();
  page.hub.startProcessingChat('a');
  page.receive(page.a, 'stopped');
  say();
  expect(page.a.timeline?.filter(({ type }) => type === 'user')).toHaveLength(2);
});
