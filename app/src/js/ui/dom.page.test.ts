import { afterEach, expect, test, vi } from 'vitest';
import { byId, el, findById, setDisabled } from './dom.ts';

afterEach(() => document.body.replaceChildren());

test('an element is built with its text as text', () => {
  const onClick = vi.fn();
  const name = '<img src=x onerror=alert(1)>';
  const button = el(
    'button',
    {
      class: 'row',
      title: 'Open',
      disabled: false,
      dataset: { chatId: 'c-1' },
      attrs: { 'aria-expanded': false },
      on: { click: onClick },
    },
    [name, null, el('b', {}, 3)],
    false,
  );
  expect(button.outerHTML).toBe(
    '<button class="row" aria-expanded="false" data-chat-id="c-1" title="Open">' +
      '&lt;img src=x onerror=alert(1)&gt;<b>3</b></button>',
  );
  button.click();
  expect(onClick).toHaveBeenCalledOnce();
});

test('a select takes its value after its options', () => {
  expect(el('select', { value: 'b' }, el('option', { value: 'a' }), el('option', { value: 'b' })).value).toBe(
    'b',
  );
});

test('a control is found with its type', () => {
  document.body.append(el('input', { id: 'input-message', value: 'x' }));
  expect(byId('input-message', HTMLInputElement).value).toBe('x');
  expect(findById('btn-send')).toBeNull();
  expect(() => byId('btn-send')).toThrow('#btn-send');
  expect(() => findById('input-message', HTMLButtonElement)).toThrow('HTMLButtonElement');
});

test.each([false, true])(
  'a button that has worked has the keyboard again, unless a field took it: %s',
  async (isElsewhere) => {
    const [button, field] = [el('button', {}, 'Update'), el('input', {})];
    document.body.append(button, field);
    button.focus();
    setDisabled(button, true);
    await vi.waitFor(() => expect(document.activeElement).toBe(document.body));
    if (isElsewhere) field.focus();
    setDisabled(button, false);
    expect(document.activeElement).toBe(isElsewhere ? field : button);
  },
);
