import { expect, test } from 'vitest';
import { describeQueuedPrompt } from './message-queue.ts';
import { sizeToSend } from './outgoing-images.ts';

const pictures = (count: number) =>
  Array.from({ length: count }, () => ({ mime_type: 'image/png', data: '' }));

test.each([
  [' short ', 0, 'short'],
  ['x'.repeat(50), 0, 'x'.repeat(50)],
  ['x'.repeat(51), 0, `${'x'.repeat(50)}...`],
  [' ', 1, '[Image attached]'],
  ['', 3, '[3 images attached]'],
  ['look', 1, 'look + image'],
  ['x'.repeat(48), 2, `${'x'.repeat(48)} +...`],
])('a waiting "%s" with %i pictures reads %s', (content, count, line) => {
  expect(describeQueuedPrompt({ content, images: pictures(count) })).toBe(line);
});

const LIMIT = 1_572_864;
test.each([
  [4000, 3000, 1, [1900, 1425]],
  [3000, 2000, 1, [1900, 1267]],
  [1900, 1200, LIMIT, null],
  [1000, 1000, LIMIT + 1, [1000, 1000]],
  [10_000, 1, 1, [1900, 1]],
  [0, 0, LIMIT + 1, null],
])('a picture of %i × %i with %i characters is sent as %o', (width, height, length, size) => {
  expect(sizeToSend({ width, height }, length)).toEqual(size && { width: size[0], height: size[1] });
});
