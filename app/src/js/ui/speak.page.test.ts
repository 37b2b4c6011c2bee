/*
 * Checks what reaches a screen reader: when a status line is muted, how queued text enters the
 * live region, and which words of an element are read.
 */
import { expect, test, vi } from 'vitest';
import { el } from './dom.ts';
import { hushCount, readAloud, speak } from './speak.ts';

test('of a count that goes on, only its beginning is read out', () => {
  const line = el('div', { attrs: { role: 'status' } });
  const texts = [
    'Checking...',
    '4.6 MB of 45 MB (10%)',
    '18.3 MB of 45 MB (40%)',
    '45 MB of 45 MB (100%)',
    'Done',
  ];
  // The line must still hold the old text when `hushCount` compares. Without numbers, 10% and 40%
  // read alike and are muted; `Done` differs and is read.
  const read = texts.filter((text) => {
    hushCount(line, text);
    line.textContent = text;
    return line.ariaLive !== 'off';
  });
  expect(read).toEqual(['Checking...', '4.6 MB of 45 MB (10%)', 'Done']);
});

test('a long answer is said whole and in its order, a part for each picture', async () => {
  const region = el('div', { id: 'chat-announcements' });
  document.body.append(region);
  const said: string[] = [];
  // Each part goes again by itself, on a slow machine before the last one has come.
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes)
      for (const { textContent } of addedNodes) said.push(...(textContent?.split('\n') ?? []));
  }).observe(region, { childList: true });
  const lines = Array.from({ length: 900 }, (_, index) => `The stage ${index} is saved`);
  speak(lines.join('\n'));
  speak('Quorvex has stopped.');
  // The lines come to some 20,000 characters, so only the first part of at most 3000 may be there
  // yet. The second call finds parts waiting and joins the queue behind them.
  expect(region.textContent.length).toBeLessThan(4000);
  await vi.waitFor(() => expect(said).toEqual([...lines, 'Quorvex has stopped.']));
  region.remove();
});

test('an element is read line by line, without its controls and what is hidden', () => {
  const hidden = el('p', { class: 'hidden' }, 'Later');
  const list = el('ul', {}, el('li', {}, 'One ', el('b', {}, 'coin')), el('li', {}, 'Two'));
  const card = el('div', {}, el('h2', {}, 'Coins'), hidden, list, el('button', {}, 'Copy'));
  // `b` is no block, so its word stays on the line; `h2` and `li` end theirs.
  expect(readAloud(card)).toBe('Coins\nOne coin\nTwo');
});
