import { expect, test } from 'vitest';
import type { TimelineItem } from '../../core/records.ts';
import { formatElapsed } from './blender-import-progress.ts';
import { describeInstall } from './install-view.ts';
import { planLegacyPreviews } from './legacy-previews.ts';
import { pickViewerToEvict } from './viewer-budget.ts';

test.each([
  [-5000, '0:00'],
  [59_999, '0:59'],
  [61_000, '1:01'],
  [3_600_000, '60:00'],
])('%i ms of an import read %s', (ms, text) => {
  expect(formatElapsed(ms)).toBe(text);
});

test.each([
  [{ state: 'downloading', version: '4.5', received: 214e6, total: 371e6 }, '214 MB of 371 MB', 57],
  [{ state: 'downloading', received: 9e6, total: 2e6 }, '2 MB of 2 MB', 100],
  [{ state: 'downloading', received: 'much', total: 2e6 }, '0 MB of 2 MB', 0],
  [{ state: 'downloading', received: 9e6 }, 'Downloading…', undefined],
  [{ state: 'error' }, 'Unknown error. It retries on the next Blender request.', undefined],
  [
    { state: 'error', error: 'The disk is full.\n' },
    'The disk is full. It retries on the next Blender request.',
    undefined,
  ],
  [{ state: 'error', error: ' ' }, 'Unknown error. It retries on the next Blender request.', undefined],
  [{ state: 7 }, 'Starting…', undefined],
])('the installation at %j says %s', (progress, detail, percent) => {
  const view = describeInstall(progress);
  expect([view.detail, view.percent]).toEqual([detail, percent]);
});

test.each([
  // on screen, least recently shown first; the dock's; evicted
  [[true, false, false], -1, 1],
  [[true, true, true], -1, 0],
  [[false, true, true], 0, 1],
  [[false], 0, -1],
])('of viewers %j with the dock at %i, %i gives way', (seen, dock, evicted) => {
  const viewers = seen.map((onScreen) => ({ container: {}, onScreen }));
  expect(pickViewerToEvict(viewers, viewers[dock]?.container ?? null)).toBe(viewers[evicted] ?? null);
});

const base = { id: '', timestamp: 1 };
const user: TimelineItem = { ...base, type: 'user', content: '' };
const reply: TimelineItem = { ...base, type: 'assistant', content: '' };
const item: TimelineItem = { ...base, type: 'blender_preview', path: 'new', objects: 1, tool: 'import' };
const row = (path: string): TimelineItem => ({
  ...base,
  type: 'status',
  text: 'Ran Python',
  finalized: true,
  blenderPreview: { path },
});

test.each([
  ['ends each turn', [user, row('a'), row('b'), reply, user, row('c')], false, ['3 b', '5 c']],
  ['waits for a running turn', [user, row('a'), user, row('b')], true, ['1 a']],
  ['yields to an item of its turn', [user, item, row('a'), user, row('b')], false, ['4 b']],
])('the last snapshot of an old chat %s', (_, timeline, isProcessing, placed) => {
  const previews = [...planLegacyPreviews(timeline, 0, isProcessing)];
  expect(previews.map(([index, { path }]) => `${index} ${path}`)).toEqual(placed);
});
