import { expect, test } from 'vitest';
import { placeTooltip } from './tooltip-placement.ts';

test.each([
  // side, the element's left and top, the tip's left and top
  ['top', 300, 200, 320, 176],
  ['top', 300, 20, 320, 54], // no room above
  ['top', 720, 200, 732, 176], // the window's edge
  ['left', 300, 200, 226, 205],
  ['left', 40, 200, 154, 205], // no room on the left
  ['right', 300, 590, 414, 572],
])('%s of an element at %i, %i', (side, x, y, left, top) => {
  const element = { left: x, top: y, width: 100, height: 30 };
  const menu = { left: x - 10, top: 0, width: 120, height: 600 };
  const placed = placeTooltip(
    { element, menu, side, gap: 4 },
    { width: 60, height: 20 },
    { width: 800, height: 600 },
  );
  expect(placed).toEqual({ left, top });
});
