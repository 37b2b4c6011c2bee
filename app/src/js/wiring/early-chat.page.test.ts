import { afterEach, expect, test, vi } from 'vitest';
import type { Hub } from '../core/hub.ts';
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

  const createEarlyChat = offerEarlyChat({ createNewChat } as Partial<Hub> as Hub);
  byId('btn-start-chat').click();
  expect(document.activeElement).toBe(byId('input-message'));
  expect(createNewChat).not.toHaveBeenCalled();

  createEarlyChat();
  expect(createNewChat).toHaveBeenCalledOnce();
  byId('btn-start-chat').click();
  expect(createNewChat).toHaveBeenCalledTimes(2);
});
