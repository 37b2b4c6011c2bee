import { afterEach, expect, test, vi } from 'vitest';
import { byId, el } from '../ui/dom.ts';
import { offerEarlyChat } from './early-chat.ts';

afterEach(() => document.body.replaceChildren());

test('whoever wants a chat before the chats are loaded can write at once, and gets it then', () => {
  document.body.append(
    el('section', { id: 'welcome-screen' }, el('button', { id: 'btn-start-chat' }, 'Start New Chat')),
    el('div', { id: 'chat-view', class: 'hidden' }, el('textarea', { id: 'input-message' })),
  );
  const createNewChat = vi.fn(() => null);
  byId('btn-start-chat').addEventListener('click', createNewChat);

  const createEarlyChat = offerEarlyChat({ createNewChat, messageSender: { send: vi.fn() } });
  byId('btn-start-chat').click();
  expect(document.activeElement).toBe(byId('input-message'));
  expect(createNewChat).not.toHaveBeenCalled();

  createEarlyChat();
  expect(createNewChat).toHaveBeenCalledOnce();
  byId('btn-start-chat').click();
  expect(createNewChat).toHaveBeenCalledTimes(2);
});

test.each([
  ['Add a coin', 1],
  ['Add a coin that spins', 0],
  ['', 0],
])('a prompt sent before the chats are loaded leaves with them, unless it has become %j', (text, sends) => {
  document.body.append(
    el('button', { id: 'btn-start-chat' }),
    el('div', { id: 'welcome-screen' }),
    el('div', { id: 'chat-view' }, el('textarea', { id: 'input-message' })),
  );
  const messageSender = { send: vi.fn() };
  const createEarlyChat = offerEarlyChat({ createNewChat: () => null, messageSender });
  byId('btn-start-chat').click();
  const input = byId('input-message', HTMLTextAreaElement);
  input.value = 'Add a coin';
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
  expect(input.dispatchEvent(enter)).toBe(false);
  input.value = text;
  createEarlyChat();
  expect(messageSender.send).toHaveBeenCalledTimes(sends);
});
