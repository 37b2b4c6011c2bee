import { afterEach, expect, test, vi } from 'vitest';
import { el } from '../ui/dom.ts';
import { drawMessage } from './message-formatter.ts';

const fenced = (code: string, language = 'lua') => `\`\`\`${language}\n${code}\n\`\`\`\n\n`;

function show(text: string): HTMLElement {
  const shown = el('div', {}, drawMessage(text));
  document.body.append(shown);
  return shown;
}

const colouredBlocks = (text: HTMLElement) => text.querySelectorAll('pre:has(span)').length;

afterEach(() => {
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

test('code in view has its colours in the first picture, and all other code of a long reply soon after', async () => {
  const text = show(fenced('local best = 1 -- <b>\n'.repeat(10)).repeat(60));
  // A picture shows what the frame's callbacks have left.
  await new Promise(requestAnimationFrame);
  expect(text.querySelector('pre .hljs-keyword')?.textContent).toBe('local');
  expect(colouredBlocks(text)).toBeLessThan(30);
  await expect.poll(() => colouredBlocks(text)).toBe(60);
  expect(text.querySelector('b')).toBeNull();
});

test('code that arrives while the window is minimised has no frame to wait for', async () => {
  const frames = vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(0);
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  const text = show(fenced('local a'));
  await expect.poll(() => colouredBlocks(text)).toBe(1);
  expect(frames).not.toHaveBeenCalled();
});

test('each text is coloured that is drawn while a longer one still takes its colours', async () => {
  const long = show(fenced('local a\n'.repeat(300)).repeat(20));
  await new Promise(requestAnimationFrame);
  const short = el('div', {}, drawMessage(fenced('local b')));
  document.body.prepend(short);
  await new Promise(requestAnimationFrame);
  expect(colouredBlocks(short)).toBe(1);
  await expect.poll(() => colouredBlocks(long)).toBe(20);
});

test.each([
  ['scripts', fenced('z.b(1)\n'.repeat(1700)).repeat(16), 12_000],
  ['words in one line', fenced(`b = 1\n${'z. '.repeat(3000)}`, 'ini'), 0],
  ['lines', fenced('local a\n'.repeat(2000)), 0],
  ['marks in the name of a language', fenced('local a', 'odd"'), 0],
])('too many %s keep one colour', async (_, code, most) => {
  document.body.append(el('div', { style: { height: '3000px' } }));
  // Out of view the last text comes first, so the other one shows when all is done.
  const first = show(fenced('local a'));
  const text = show(code);
  const plain = text.textContent;
  await expect.poll(() => colouredBlocks(first)).toBe(1);
  expect(text.querySelectorAll('pre span').length).toBeLessThanOrEqual(most);
  expect(text.textContent).toBe(plain);
});
