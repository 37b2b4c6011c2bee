import { expect, test } from 'vitest';
import type { TimelineItem } from '../../core/records.ts';
import { formatVfxTime, sanitizeVfxFrame, upsertVfxSheetItem } from './sheet-item.ts';

function add(timeline: TimelineItem[], path: string, fields: object = {}) {
  return upsertVfxSheetItem(timeline, { vfx_sheet: 'Burst', path, ...fields })?.item.frames.map(
    (frame) => frame.path,
  );
}

test('frames play in order, and a new capture of a shot replaces the old one', () => {
  const timeline: TimelineItem[] = [];
  add(timeline, 'untimed');
  add(timeline, 'late', { vfx_time: 0.5 });
  add(timeline, 'old', { vfx_time: 0.3, view: 'top' });
  add(timeline, 'other view', { vfx_time: 0.3 });
  add(timeline, 'other focus', { vfx_time: 0.3, view: 'top', caption: 'Core' });
  add(timeline, 'untimed too', { vfx_sheet: 'BURST' });
  add(timeline, 'first', { vfx_time: 0 });
  expect(add(timeline, 'new', { vfx_time: '0.3', view: 'TOP' })).toEqual([
    'first',
    'other view',
    'other focus',
    'new',
    'late',
    'untimed',
    'untimed too',
  ]);
  expect(timeline).toMatchObject([{ name: 'Burst' }]);

  timeline.push({ type: 'user', id: 'u', timestamp: 1, content: 'brighter', bubbleVariant: 'steer' });
  expect(add(timeline, 'next')).toEqual(['next']);
});

test('the 49th frame drops the one that came first, whatever its time', () => {
  const timeline: TimelineItem[] = [];
  for (let time = 48; time > 0; time -= 1) add(timeline, String(time), { vfx_time: time });
  expect(add(timeline, '0', { vfx_time: 0 })).toEqual(Array.from({ length: 48 }, (_, time) => String(time)));
});

test.each([
  [
    { time: 600, width: '16384', height: 1 },
    { time: 600, width: 16384, height: 1 },
  ],
  [{ time: 0.12345, view: 'inside', width: 100 }, { time: 0.123 }],
  [{ time: 600.5, width: 16385, height: 1, seq: -1 }, {}],
  [{ time: [], width: 1.5, height: 1, focus: `${'f'.repeat(199)}😀` }, { focus: 'f'.repeat(199) }],
])('a frame keeps its sound fields: %j', (raw, kept) => {
  expect(sanitizeVfxFrame({ path: ' /a ', ...raw })).toEqual({ path: '/a', ...kept });
});

test.each([
  [0.3, '0.30s'],
  [59.996, '1:00.00'],
  [62.5, '1:02.50'],
  [600, '10:00.00'],
])('%d seconds are stamped %s', (seconds, stamp) => {
  expect(formatVfxTime(seconds)).toBe(stamp);
});
