import { afterEach, expect, test, vi } from 'vitest';
import { createTestHub } from '../testing/test-hub.ts';
import { byId, el } from '../ui/dom.ts';
import { wireComposer } from './wire-composer.ts';

afterEach(() => document.body.replaceChildren());

test.each([
  [{}, 'steer'],
  [{ ctrlKey: true }, 'steer'],
  [{ altKey: true }, 'queue'],
  [{ metaKey: true }, 'queue'],
  [{ shiftKey: true }, null],
  [{ isComposing: true }, null],
  [{ keyCode: 229 }, null],
])('Enter with %j: %s', (options, mode) => {
  const hub = createTestHub();
  const send = vi.fn();
  hub.messageSender = Object.assign(hub.messageSender, { send });
  document.body.append(el('textarea', { id: 'input-message' }));
  wireComposer(hub);
  const event = new KeyboardEvent('keydown', { key: 'Enter', cancelable: true, ...options });
  byId('input-message').dispatchEvent(event);
  expect(send.mock.calls).toEqual(mode ? [[{ mode }]] : []);
  expect(event.defaultPrevented).toBe(mode !== null);
});

test('after a click on the send button the user types the next prompt', () => {
  const hub = createTestHub();
  hub.messageSender = Object.assign(hub.messageSender, { send: vi.fn() });
  const button = el('button', { id: 'btn-send' });
  document.body.append(el('textarea', { id: 'input-message' }), button);
  wireComposer(hub);
  button.focus();
  button.click();
  expect(document.activeElement).toBe(byId('input-message'));
});

test('a model brings its provider; “Add more models” is none', () => {
  const hub = createTestHub();
  hub.returnToLoginScreen = vi.fn();
  const select = el(
    'select',
    { id: 'model-select' },
    ['claude-opus-5-5[1m]', 'gpt-6-astra', 'add_more_models'].map((value) => el('option', { value }, value)),
  );
  document.body.append(el('textarea', { id: 'input-message' }), select);
  wireComposer(hub);
  const choose = (value: string) => {
    select.value = value;
    select.dispatchEvent(new Event('change'));
  };
  choose('gpt-6-astra');
  expect([hub.modelProvider, hub.selectedModel]).toEqual(['codex', 'gpt-6-astra']);
  choose('add_more_models');
  expect([select.value, hub.selectedModel]).toEqual(['gpt-6-astra', 'gpt-6-astra']);
  expect(hub.returnToLoginScreen).toHaveBeenCalledOnce();
});
