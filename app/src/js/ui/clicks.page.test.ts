import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { press } from '../testing/press.ts';
import { ignoreStraySecondClicks } from './clicks.ts';
import { el } from './dom.ts';

const clicked = vi.fn();
const button = (label: string, options = {}) =>
  el('button', { on: { click: () => clicked(label) }, ...options }, label);

beforeAll(() => ignoreStraySecondClicks());

beforeEach(() => {
  clicked.mockClear();
  document.body.replaceChildren();
});

test.each([
  // pressed first, what is there by the second click, whether that acts
  ['a stepper', {}, null, true],
  [
    'a switch whose name tells its state',
    { attrs: { 'aria-pressed': false, 'aria-label': 'Off' } },
    { 'aria-label': 'On' },
    true,
  ],
  ['Send, now Stop', { title: 'Send' }, { title: 'Stop' }, false],
  [
    'what opens a menu, now open',
    { attrs: { 'aria-haspopup': 'menu', 'aria-expanded': false } },
    { 'aria-expanded': true },
    false,
  ],
] as const)('a second click on %s', (_, options, changes, acts) => {
  const control = button('+', options);
  document.body.append(control);
  press(control);
  for (const [name, value] of Object.entries(changes ?? {})) control.setAttribute(name, String(value));
  press(control, 2);
  expect(clicked).toHaveBeenCalledTimes(acts ? 2 : 1);
});

test.each([
  ['the row of another server', 'edit:b', false],
  ['its own row, drawn anew', 'edit:a', true],
])('a second click on %s', (_, control, acts) => {
  const first = button('Edit', { dataset: { control: 'edit:a' } });
  const second = button('Edit', { dataset: { control } });
  document.body.append(first);
  press(first);
  first.replaceWith(second);
  press(second, 2);
  expect(clicked).toHaveBeenCalledTimes(acts ? 2 : 1);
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
