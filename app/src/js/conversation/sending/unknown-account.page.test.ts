/*
 * Tests which payer a prompt is sent under while the choices of its account are still being
 * fetched. learnChoices is replaced by a promise that stays open until endWait is called, so a
 * test decides when the wait ends. Prompts enter through the message sender, and the frames that
 * the hub has collected show what left and on whose terms.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatPage } from '../../testing/chat-page.ts';
import { createTestChat } from '../../testing/test-hub.ts';
import { el } from '../../ui/dom.ts';

let page: ChatPage;
let endWait: (() => void) | undefined;
const input = () => document.querySelector<HTMLTextAreaElement>('#input-message') ?? el('textarea');

beforeEach(() => {
  page = new ChatPage();
  // Without this reset, waiting for endWait to be defined could pass on the resolver of the test
  // before.
  endWait = undefined;
  document.body.append(el('textarea', { id: 'input-message' }), el('button', { id: 'btn-send' }));
  const { hub } = page;
  hub.settings.learnChoices = () =>
    new Promise((resolve) => {
      endWait = resolve;
    });
  // This other account pays with credits, so a choice that leaked from it would show up as
  // use_quorvex_credits true.
  hub.accounts.change('test-key', { useQuorvexCredits: true, autoPlaytest: true });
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
  const { hub } = page;
  hub.apiKey = 'never seen';
  // Neither a look at another account nor a switch of Auto Playtest makes its route known.
  for (const key of ['never seen', 'test-key', 'never seen']) hub.accounts.show(key);
  hub.accounts.change('never seen', { autoPlaytest: true, hasChosenAutoPlaytest: true });
  type('one');
  type('two');
  await vi.waitFor(() => expect(endWait).toBeDefined());
  expect(turns()).toEqual([]);
  // The promise carries no value, so the choices must be in place before endWait lets the prompts
  // go.
  hub.accounts.change('never seen', { useQuorvexCredits: false, autoPlaytest: true });
  endWait?.();
  await vi.waitFor(() =>
    expect(turns()).toMatchObject([
      { prompt: 'one', api_key: 'never seen', use_quorvex_credits: false, auto_playtest: true },
      { prompt: 'two', type: 'steer' },
    ]),
  );
});

test('without them it runs on the own subscription, whatever the account on screen has chosen', async () => {
  const { hub } = page;
  const chat = createTestChat({ id: 'elsewhere' });
  hub.projects = [
    ...hub.projects,
    {
      id: 'p',
      name: 'P',
      chats: [chat],
      expanded: true,
      createdAt: 1,
      workingDir: null,
      apiKey: 'never seen',
    },
  ];
  expect(hub.messageSender.sendContentToChat('one', chat)).toBe(true);
  hub.apiKey = 'never seen';
  hub.accounts.show('never seen');
  type('two');
  await vi.waitFor(() => expect(endWait).toBeDefined());
  // One call has to release both prompts: endWait holds only the newest resolver, so an earlier
  // separate lookup would stay open.
  endWait?.();
  await vi.waitFor(() => expect(turns()).toHaveLength(2));
  for (const turn of turns())
    expect(turn).toMatchObject({ api_key: 'never seen', use_quorvex_credits: false });
});
