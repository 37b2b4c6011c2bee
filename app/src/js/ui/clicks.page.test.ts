import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { press } from '../testing/press.ts';
import { ignoreHastyClicks } from './clicks.ts';
import { el } from './dom.ts';

const clicked = vi.fn();
const button = (options = {}) => el('button', { on: { click: clicked }, ...options }, '+');
const later = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

beforeAll(() => ignoreHastyClicks());

beforeEach(() => {
  clicked.mockClear();
  document.body.replaceChildren();
});

test.each([
  ['a switch', { attrs: { 'aria-pressed': false } }, 0, 2],
  ['a fold', { attrs: { 'aria-expanded': false } }, 0, 2],
  ['a button, which may have become another,', {}, 0, 1],
  ['what opens a menu', { attrs: { 'aria-haspopup': 'menu', 'aria-expanded': true } }, 0, 1],
  ['a button', {}, 260, 2],
])('a second click on %s %o after %i ms', async (_, options: object, pause, times) => {
  const control = button(options);
  document.body.append(control);
  press(control);
  if (pause) await later(pause);
  press(control, 2);
  expect(clicked).toHaveBeenCalledTimes(times);
});

test('a switch that the first click has brought under the pointer isn’t switched by the second', () => {
  const [first, second] = [
    button({ attrs: { 'aria-pressed': false } }),
    button({ attrs: { 'aria-pressed': false } }),
  ];
  document.body.append(first, second);
  press(first);
  press(second, 2);
  expect(clicked).toHaveBeenCalledOnce();
});

test('a second press leaves the focus where the first click has put it; the keyboard presses at once', () => {
  const field = el('input');
  const opener = el('button', { on: { click: () => field.focus() } });
  document.body.append(opener, field);
  press(opener);
  press(opener, 2);
  expect(document.activeElement).toBe(field);
  const send = button();
  document.body.append(send);
  send.click();
  expect(clicked).toHaveBeenCalledOnce();
});
