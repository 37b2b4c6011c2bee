/*
 * Checks the geometry of dragging on plain boxes, without a page: how far items slide, which slot
 * is hit, where the dragged item stops and how fast the list scrolls.
 */
import { expect, test } from 'vitest';
import { autoScrollSpeed, type Box, clampStart, findTargetSlot, strategyOffset } from './sortable-rules.ts';

function box(left: number, top: number, width: number, height: number): Box {
  return { left, top, width, height, right: left + width, bottom: top + height };
}

// Tabs of different widths with gaps of 4, 4 and 10.
const tabs = [box(0, 0, 100, 30), box(104, 0, 50, 30), box(158, 0, 80, 30), box(248, 0, 60, 30)];

// Dragging the first tab to the end moves each other tab by its width of 100 plus the gap before
// that tab: 104, 104 and 110. Dragging the last one back uses its width of 60 and the gap after
// each tab: 64 and 70.
test.each([
  // dragged, target, offsets
  [0, 2, [0, -104, -104, 0]],
  [0, 3, [0, -104, -104, -110]],
  [3, 1, [0, 64, 70, 0]],
  [1, 1, [0, 0, 0, 0]],
])('item %i over slot %i opens it', (active, over, offsets) => {
  expect(tabs.map((_tab, index) => strategyOffset(tabs, index, active, over, 'x'))).toEqual(offsets);
});

// The first box has its centre at 160, which is 31 from slot 1 and 38 from slot 2. Edges count as
// inside, so the pointer at 158, 30 still hits slot 2.
test.each([
  ['closestCenter', box(110, 0, 100, 30), { x: 0, y: 0 }, 1],
  ['closestCenter', box(900, 0, 100, 30), { x: 0, y: 0 }, 3],
  ['pointerWithin', box(0, 0, 100, 30), { x: 158, y: 30 }, 2],
  ['pointerWithin', box(150, 40, 80, 30), { x: 158, y: 31 }, 2], // beside every slot: by corners
] as const)('%s finds the slot', (collision, dragged, pointer, slot) => {
  expect(findTargetSlot(collision, tabs, dragged, pointer)).toBe(slot);
});

test('the dragged item stays inside the scroller', () => {
  const scroller = box(0, 100, 200, 300);
  // The last start is the scroller's end at 400 less the item's 40.
  expect([20, 250, 900].map((start) => clampStart(start, 40, scroller, 'y'))).toEqual([100, 250, 360]);
});

// The zones are 60 deep, a fifth of 300, so they reach from 100 to 160 and from 340 to 400. At 370
// the pointer is 30 in: 10 * 30 / 60 = 5; at 460 it is 120 in, which gives 20.
test.each([
  ['half into the end zone', { pointer: 370 }, 5],
  ['beyond the edge', { pointer: 460 }, 20],
  ['in the end zone without moving there', { pointer: 370, intentForward: false }, 0],
  ['in the end zone of a list at its end', { pointer: 370, position: 500 }, 0],
  ['half into the start zone', { pointer: 130 }, -5],
  ['between the zones', { pointer: 250 }, 0],
])('scrolls with the pointer %s', (_name, state, speed) => {
  const moving = { position: 50, limit: 500, intentForward: true, intentBackward: true };
  expect(autoScrollSpeed(box(0, 100, 200, 300), 'y', { ...moving, ...state })).toBeCloseTo(speed);
});
