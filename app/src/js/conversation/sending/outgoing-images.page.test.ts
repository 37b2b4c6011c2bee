import { expect, test } from 'vitest';
import type { ImageAttachment } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import { downscaleImageIfNeeded } from './outgoing-images.ts';

function draw(width: number, height: number, type: string): ImageAttachment {
  const canvas = el('canvas', { width, height });
  const context = canvas.getContext('2d');
  for (let x = 0; x < width; x += 7) {
    if (context) context.fillStyle = `hsl(${x} 80% 50%)`;
    context?.fillRect(x, 0, 5, height);
  }
  return { mime_type: type, data: canvas.toDataURL(type).split(',')[1] ?? '' };
}

test.each(['image/png', 'image/jpeg'])('%s that is too large goes out smaller', async (type) => {
  const image = draw(2400, 1200, type);
  const smaller = await downscaleImageIfNeeded(image);
  expect(smaller.mime_type).toBe(type);
  expect(smaller.data.length).toBeLessThan(image.data.length);
  const picture = el('img', { src: `data:${type};base64,${smaller.data}` });
  await picture.decode();
  expect([picture.naturalWidth, picture.naturalHeight]).toEqual([1900, 950]);
});

test('a small picture, a moving one and one that is none stay as they are', async () => {
  const large = draw(2400, 10, 'image/png').data;
  for (const image of [
    draw(20, 20, 'image/png'),
    { mime_type: 'image/gif', data: large },
    { mime_type: 'image/png', data: 'nothing' },
  ]) {
    expect(await downscaleImageIfNeeded(image)).toBe(image);
  }
});
