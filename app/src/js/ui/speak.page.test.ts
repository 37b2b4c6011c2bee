import { expect, test } from 'vitest';
import { el } from './dom.ts';
import { hushCount } from './speak.ts';

test('of a count that goes on, only its beginning is read out', () => {
  const line = el('div', { attrs: { role: 'status' } });
  const texts = [
    'Checking...',
    '4.6 MB of 45 MB (10%)',
    '18.3 MB of 45 MB (40%)',
    '45 MB of 45 MB (100%)',
    'Done',
  ];
  const read = texts.filter((text) => {
    hushCount(line, text);
    line.textContent = text;
    return line.ariaLive !== 'off';
  });
  expect(read).toEqual(['Checking...', '4.6 MB of 45 MB (10%)', 'Done']);
});
