import { afterEach, expect, test, vi } from 'vitest';
import type { Hub } from '../core/hub.ts';
import { byId, el } from '../ui/dom.ts';
import { offerEarlyChat } from './early-chat.ts';

afterEach(() => document.body.replaceChildren());

test('what is written before the chats are loaded stands in the new chat', () => {
  document.body.append(
    el('section', { id: 'welcome-screen' }, el('button', { id: 'btn-start-chat' }, 'Start New Chat')),
    el('div', { id: 'chat-view', class: 'hidden' }, el('textarea', { id: 'input-message' })),
  );
  const input = byId('input-message', HTMLTextAreaElement);
  const createNewChat = vi.fn(() => {
    input.value = '';
    return null;
  });
  byId('btn-start-chat').addEventListener('click', createNewChat);

  const createEarlyChat = offerEarlyChat({ createNewChat } as Partial<Hub> as Hub);
  byId('btn-start-chat').click();
  expect(document.activeElement).toBe(input);
  input.value = 'add a door';
  expect(createNewChat).not.toHaveBeenCalled();

  createEarlyChat();
  expect(createNewChat).toHaveBeenCalledOnce();
  expect(input.value).toBe('add a door');
  byId('btn-start-chat').click();
  expect(createNewChat).toHaveBeenCalledTimes(2);
});
