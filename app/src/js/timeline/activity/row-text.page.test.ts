/*
 * Draws a status row in a real browser and compares it by pixels. The row is built with a label,
 * then a style sheet freezes the moving light and paints either the label's own letters or the
 * copy in the light white. Each picture is reduced to the pixel lines that hold letters, and both
 * lists must be equal.
 */
import { afterEach, beforeAll, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { loadStyles } from '../../testing/load-styles.ts';
import { el } from '../../ui/dom.ts';
import { updateStatusText } from './row-text.ts';

beforeAll(loadStyles);
afterEach(() => document.body.replaceChildren());

/** The lines of pixels that hold letters. */
async function findLetters(element: Element): Promise<number[]> {
  const screenshot = await page.screenshot({ element, save: false });
  const picture = await createImageBitmap(await (await fetch(`data:image/png;base64,${screenshot}`)).blob());
  const { width, height } = picture;
  const context = new OffscreenCanvas(width, height).getContext('2d');
  context?.drawImage(picture, 0, 0);
  // Pixels come as four bytes each, red first, so `index % 4 === 0` looks at red alone. White
  // letters pass 128, transparent ones add nothing.
  const holdsLetters = (y: number) =>
    context?.getImageData(0, y, width, 1).data.some((value, index) => index % 4 === 0 && value > 128);
  return Array.from({ length: height }, (_, y) => y).filter(holdsLetters);
}

test.each([[''], ['x.lua']])(
  'the light over a running label lies on its letters, also before "%s"',
  async (detail) => {
    const text = el('div', { class: 'status-text' });
    const show = el('style');
    const content = el('div', { class: 'message-content status-content' }, text);
    document.body.append(
      el('div', { class: 'message assistant message-status status-active' }, content),
      show,
    );
    updateStatusText(text, 'Reading', detail, null);
    const findLettersOf = (shown: string) => {
      show.textContent = `.running-light, .running-light::before { animation: none !important; mask: none !important }
        .status-prefix, .running-light { -webkit-text-fill-color: transparent }
        ${shown} { -webkit-text-fill-color: white }`;
      return findLetters(text.children[0] ?? text);
    };
    const words = await findLettersOf('.status-prefix');
    // Two empty lists would be equal too, so this makes sure that letters were drawn at all.
    expect(words.length).toBeGreaterThan(5);
    expect(await findLettersOf('.running-light')).toEqual(words);
  },
);
