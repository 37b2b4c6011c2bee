import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { clearClosingMark, markClosing, succeedClosing } from './closing-mark.ts';

test.each([
  ['runs on', 'running'],
  ['is closing and ends', 'succeeded'],
  ['is closing while another start takes its place', 'running'],
  ['is closing and never ends', 'stuck'],
])('a start beside an application that %s finds it %s', async (state, outcome) => {
  const mark = join(newFolder(), 'closing');
  if (state !== 'runs on') markClosing(mark);
  const takeLock = vi.fn(() => {
    if (state.includes('another start')) clearClosingMark(mark);
    return state.endsWith('and ends');
  });
  expect(await succeedClosing(mark, takeLock, 150)).toBe(outcome);
});
