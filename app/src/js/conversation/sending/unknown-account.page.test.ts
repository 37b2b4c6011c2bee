import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { KEYS } from '../../core/storage.ts';
import { ChatPage } from '../../testing/chat-page.ts';
import { el } from '../../ui/dom.ts';

let page: ChatPage;
let tellWhetherKnown: (isKnown: boolean) => void;
const input = () => document.querySelector<HTMLTextAreaElement>('#input-message') ?? el('textarea');

beforeEach(() => {
  page = new ChatPage();
  document.body.append(el('textarea', { id: 'input-message' }), el('button', { id: 'btn-send' }));
  const { hub } = page;
  hub.apiKey = 'never seen';
  hub.accounts.show('never seen');
  hub.settings.learnChoices = () =>
    new Promise((resolve) => {
      tellWhetherKnown = resolve;
    });
});

afterEach(() => {
  document.body.replaceChildren();
  localStorage.clear();
});

function type(text: string): void {
  input().value = text;
  page.hub.messageSender.send();
}

const turns = () => page.hub.frames.filter((frame) => 'prompt' in frame);

test('the first prompt of an account that was never seen waits for its settings, and the next for the first', async () => {
  const { hub, a } = page;
  type('one');
  type('two');
  expect([turns(), hub.isChatProcessing('a'), hub.messageQueues.get('a')?.length]).toEqual([[], true, 1]);
  hub.accounts.change('never seen', { useQuorvexCredits: false, autoPlaytest: true });
  tellWhetherKnown(true);
  await vi.waitFor(() =>
    expect(turns()).toMatchObject([
      { prompt: 'one', api_key: 'never seen', use_quorvex_credits: false, auto_playtest: true },
    ]),
  );
  expect(a.timeline?.filter(({ type }) => type === 'user')).toHaveLength(1);
});

test('without an answer the prompt is back in the composer, before what was typed since, and the reason is told', async () => {
  const { hub, a, list } = page;
  type('one');
  input().value = 'more';
  tellWhetherKnown(false);
  await vi.waitFor(() => expect(input().value).toBe('one\n\nmore'));
  // The chat's next save has them no more.
  expect(localStorage.getItem(KEYS.promptStash)).toContain('one');
  expect([turns(), hub.isChatProcessing('a'), a.title]).toEqual([[], false, 'New Chat']);
  expect(a.timeline?.map(({ type }) => type)).toEqual(['error']);
  expect(list.textContent).toContain('Choose Quorvex Credits or My subscription');
});
