/*
 * Plays presses whose target is moved or replaced before the release, and reads from one shared
 * mock which handler got the click. Two tests dispatch the mouse events by hand; the last needs a
 * real click, since dispatched events move no focus.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { el } from './dom.ts';
import { clickWhatWasPressed } from './presses.ts';

const clicked = vi.fn();
const button = (label: string, control = label) =>
  el('button', { dataset: { control }, on: { click: () => clicked(label) } }, label);

/** What the browser sends; its click goes to what holds both places, and to nothing when the first is gone. */
function mouse(type: string, target: HTMLElement, clientX = 0): void {
  // A detail of 1 marks the browser's own click; 0 is what `click()` sends, and `onClick` lets
  // that through.
  target.dispatchEvent(new MouseEvent(type, { detail: 1, bubbles: true, cancelable: true, clientX }));
}

// Once for all tests: the listeners stay on the window, and a second set would click again.
beforeAll(() => clickWhatWasPressed());

beforeEach(() => {
  clicked.mockClear();
  document.body.replaceChildren();
});

test.each([
  ['is pushed away', 0, ['Edit']],
  ['is left by the pointer', 40, ['list']],
])('a button that %s during a press', (_, distance, expected) => {
  const [edit, other] = [button('Edit'), button('Other')];
  const list = el('div', { on: { click: ({ target }) => target === list && clicked('list') } }, edit, other);
  document.body.append(list);
  // At distance 0 the release clicks Edit and the click on the list is swallowed; 40 exceeds the 4
  // pixels allowed, so the list gets its click.
  mouse('mousedown', edit);
  mouse('mouseup', other, distance);
  mouse('click', list, distance);
  expect(clicked.mock.calls.flat()).toEqual(expected);
});

test.each([
  ['itself, drawn anew,', 'edit:a', 1],
  ['another one', 'edit:b', 0],
])('a button in whose place %s stands at the release', (_, control, times) => {
  const [before, now] = [button('Edit', 'edit:a'), button('Edit', control)];
  document.body.append(before);
  mouse('mousedown', before);
  before.replaceWith(now);
  mouse('mouseup', now);
  expect(clicked).toHaveBeenCalledTimes(times);
});

test('a press on a disabled button leaves the keyboard where it is', async () => {
  const field = el('input');
  document.body.append(field, el('button', { disabled: true }, 'Sending'));
  field.focus();
  // Without `force` the click would wait for the button to be enabled.
  await page.getByRole('button').click({ force: true });
  await expect.poll(() => document.activeElement).toBe(field);
});
