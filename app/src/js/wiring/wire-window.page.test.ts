import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { byId, el } from '../ui/dom.ts';
import { wireWindow } from './wire-window.ts';

beforeAll(() => wireWindow());
afterEach(() => document.body.replaceChildren());

test('the press that activates the window can select text; any other return leads to the composer', () => {
  const answer = el('p', {}, 'An answer worth copying');
  document.body.append(el('div', { id: 'chat-view' }, answer, el('textarea', { id: 'input-message' })));
  const comeBack = () => window.dispatchEvent(new Event('focus'));
  const press = (type: string) => answer.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  const selected = () => getSelection()?.toString();

  press('pointerdown');
  comeBack();
  getSelection()?.selectAllChildren(answer);
  press('pointerup');
  expect([selected(), document.activeElement]).toEqual(['An answer worth copying', document.body]);

  getSelection()?.removeAllRanges();
  press('pointerdown');
  comeBack();
  expect(document.activeElement).toBe(document.body);
  press('pointerup');
  expect(document.activeElement).toBe(byId('input-message'));

  byId('input-message').blur();
  comeBack();
  expect(document.activeElement).toBe(byId('input-message'));
});

test.each([
  ['goes', (button: HTMLElement) => button.remove()],
  ['is disabled', (button: HTMLElement) => button.toggleAttribute('disabled')],
  ['is hidden', (button: HTMLElement) => button.toggleAttribute('hidden')],
])('a button that %s by being pressed leaves the keyboard to the composer', async (_, lose) => {
  const button = el('button');
  document.body.append(el('div', { id: 'chat-view' }, button, el('textarea', { id: 'input-message' })));
  button.focus();
  lose(button);
  await vi.waitFor(() => expect(document.activeElement).toBe(byId('input-message')));
});
