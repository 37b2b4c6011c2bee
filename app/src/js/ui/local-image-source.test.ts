/*
 * Checks which sources `toImageSource` sends through the helper and which it leaves alone. The
 * expected path is written decoded and encoded again as a whole, so an encoding left over from the
 * source would show as a doubled one.
 */
import { expect, test } from 'vitest';
import { toImageSource } from './local-image-source.ts';

const helper = 'http://localhost:8765';
const route = `${helper}/playtest-image?path=`;

test.each([
  ['a drive path', ' C:\\Games\\a b.png ', 'C:\\Games\\a b.png'],
  ['a network path', '\\\\nas\\shots\\a.png', '\\\\nas\\shots\\a.png'],
  ['a path from a Markdown link', '/home/ann/My%20Game/a.png', '/home/ann/My Game/a.png'],
  ['a path with a plain percent sign', '/home/ann/100% done/a.png', '/home/ann/100% done/a.png'],
  ['a file address of a drive', 'file:///C:/My%20Game/a.png', 'C:/My Game/a.png'],
  ['an encoded folder name', 'FILE:///home/R%26D%20%231%20%2B%2050%25/a.png', '/home/R&D #1 + 50%/a.png'],
  ['a folder that is encoded in part', 'file:///home/50% off/%C3%A9.png', '/home/50% off/é.png'],
])('%s loads through the helper', (_name, source, path) => {
  expect(toImageSource(source, helper)).toBe(route + encodeURIComponent(path));
  // While the helper isn't known, the same sources come back trimmed and otherwise unchanged.
  expect(toImageSource(source, '')).toBe(source.trim());
});

test.each([
  ['https://site/a%20b.png?x=%26', 'https://site/a%20b.png?x=%26'],
  ['data:image/svg+xml,%3Csvg%2F%3E', 'data:image/svg+xml,%3Csvg%2F%3E'],
  ['icons/a.png', 'icons/a.png'],
  ['file://%', 'file://%'],
  ['  ', ''],
  [undefined, ''],
])('%s is an address already', (source, expected) => {
  expect(toImageSource(source, helper)).toBe(expected);
});
