import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { press } from '../testing/press.ts';
import { afterPaint } from './after-paint.ts';
import { ignoreStraySecondClicks, REACTION_MS } from './clicks.ts';
import { el } from './dom.ts';

const clicked = vi.fn();
const button = (label: string, options = {}) =>
  el('button', { on: { click: () => clicked(label) }, ...options }, label);

/** Until a user has seen what the last click did, which takes a busy machine longer. */
const slowly = () => new Promise<void>((resolve) => setTimeout(() => afterPaint(resolve), REACTION_MS));

beforeAll(() => ignoreStraySecondClicks());

beforeEach(() => {
  clicked.mockClear();
  document.body.replaceChildren();
});

test.each([
  ['a switch', { attrs: { 'aria-pressed': false } }, 2],
  ['a fold', { attrs: { 'aria-expanded': false } }, 2],
  ['a button, which may have become another', {}, 1],
  ['what opens a menu', { attrs: { 'aria-haspopup': 'menu', 'aria-expanded': true } }, 1],
])('a second click on %s', (_, options: object, times) => {
  const control = button('+', options);
  document.body.append(control);
  press(control);
  press(control, 2);
  expect(clicked).toHaveBeenCalledTimes(times);
});

test.each([
  ["another row's switch", 'switch:b', 1],
  ['the same switch, drawn anew', 'switch:a', 2],
])('a second click on %s', (_, control, times) => {
  const drawSwitch = (name: string) =>
    button('On', { attrs: { 'aria-pressed': true }, dataset: { control: name } });
  const [first, second] = [drawSwitch('switch:a'), drawSwitch(control)];
  document.body.append(first);
  press(first);
  first.replaceWith(second);
  press(second, 2);
  expect(clicked).toHaveBeenCalledTimes(times);
});

test('a click on the same place counts again once the user could see what the last one did', async () => {
  const rows = ['first', 'second', 'third'].map((name) => button(name));
  document.body.append(...rows);
  for (const [index, row] of rows.entries()) {
    press(row, index + 1);
    row.remove();
    await slowly();
  }
  expect(clicked.mock.calls).toEqual([['first'], ['second'], ['third']]);
});

test('a click that was made while the page was still busy with the last one presses nothing', () => {
  const stop = button('Stop');
  const send = el('button', {
    on: {
      click() {
        const begun = performance.now();
        while (performance.now() < begun + 2 * REACTION_MS);
        send.replaceWith(stop);
      },
    },
  });
  document.body.append(send);
  press(send);
  press(stop, 2);
  expect(clicked).not.toHaveBeenCalled();
});

test('after a double click the keyboard presses at once', () => {
  const send = button('Send');
  document.body.append(send);
  press(send);
  press(send, 2);
  send.click();
  expect(clicked).toHaveBeenCalledTimes(2);
});

test('a double click on a row reaches who waits for it, unless another row came under the pointer', () => {
  const renamed = vi.fn();
  const rows = [1, 2].map(() => el('div', { attrs: { role: 'button' }, on: { dblclick: renamed } }));
  document.body.append(...rows);
  for (const row of rows) {
    press(rows[0] as HTMLElement);
    press(row, 2);
    row.dispatchEvent(new MouseEvent('dblclick', { detail: 2, bubbles: true, cancelable: true }));
  }
  expect(renamed).toHaveBeenCalledOnce();
});

test.each(['another control', 'the same, which does nothing now'])(
  'the focus stays where the first click has put it when the second lands on %s',
  (under) => {
    const field = el('input');
    const opener = el('button', { on: { click: () => field.focus() } });
    const row = el('div', { tabIndex: 0 });
    document.body.append(opener, field, row);
    press(opener);
    opener.addEventListener('click', (event) => event.stopImmediatePropagation(), { capture: true });
    press(under === 'another control' ? row : opener, 2);
    expect(document.activeElement).toBe(field);
  },
);

test.each([
  ['text leaves the focus where it is', 'p', 'input'],
  ['a field takes the focus there', 'textarea', 'textarea'],
] as const)('a slow second press that meets %s', async (_, under, focused) => {
  const field = el('input');
  const opener = el('button', { on: { click: () => field.focus() } });
  const successor = el(under, { tabIndex: -1 }, 'No longer available');
  document.body.append(opener, field);
  press(opener);
  opener.replaceWith(successor);
  await slowly();
  press(successor, 2);
  expect(document.activeElement?.localName).toBe(focused);
});

test('a slow double click leaves the dialog open that its first click has opened', async () => {
  const backdrop = el('div', { class: 'modal-backdrop', on: { click: () => clicked('close') } });
  const opener = el('button', { on: { click: () => document.body.append(backdrop) } });
  document.body.append(opener);
  press(opener);
  await slowly();
  press(backdrop, 2);
  expect(clicked).not.toHaveBeenCalled();
  press(backdrop);
  expect(clicked).toHaveBeenCalledOnce();
});
