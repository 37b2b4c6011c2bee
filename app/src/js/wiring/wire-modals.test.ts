import { expect, test } from 'vitest';
import { folderUrl } from './wire-modals.ts';

test.each([
  ['C:\\Users\\A #1\\quorvex/bin', 'file:///C:/Users/A%20%231/quorvex/bin'],
  ['/home/a%b/quorvex/bin', 'file:///home/a%25b/quorvex/bin'],
])('the folder %s opens as %s', (path, url) => {
  expect(folderUrl(path)).toBe(url);
});
