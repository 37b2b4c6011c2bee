/*
 * Checks when the signal of `elementLifetime` aborts, in a real document whose mutation observer
 * reports in microtasks. A card is marked before it is on the page, then removed, moved or
 * emptied, and the test lets a microtask pass before it looks at the signal.
 */
import { afterEach, expect, test } from 'vitest';
import { el } from './dom.ts';
import { elementLifetime } from './element-lifetime.ts';

afterEach(() => document.body.replaceChildren());

type Change = (list: HTMLElement, row: HTMLElement, card: HTMLElement) => void;

test.each<[string, boolean, Change]>([
  ['the list is drawn anew', true, (list) => list.replaceChildren(el('div'))],
  ['its row is trimmed', true, (_list, row) => row.remove()],
  ['it is replaced', true, (_list, _row, card) => card.replaceWith(el('div'))],
  ['it moves into a fold', false, (list, row) => list.append(el('div', {}, row))],
  ['it is kept while the list is drawn anew', false, (list, _row, card) => list.replaceChildren(card)],
  ['its content changes', false, (_list, _row, card) => card.replaceChildren('done')],
])('when %s, a card has ended: %s', async (_name, ended, change) => {
  const card = el('div', {}, el('span'));
  const lifetime = elementLifetime(card);
  const row = el('div', {}, card);
  const list = el('div');
  document.body.append(list);
  // Lets the observer report the empty list first. The row's arrival and the change then come in
  // one report, which looks at where the card stands in the end.
  await Promise.resolve();
  list.append(row);

  change(list, row, card);
  await Promise.resolve();
  expect(lifetime.aborted).toBe(ended);
  expect(elementLifetime(card)).toBe(lifetime);
});

// The signal aborted while the card was away, so asking again on the page has to give a new one.
test('a card that is put back later begins anew', async () => {
  const card = document.body.appendChild(el('div'));
  elementLifetime(card);
  card.remove();
  await Promise.resolve();
  document.body.append(card);
  expect(elementLifetime(card).aborted).toBe(false);
});
