/** Where the items of a list go while one of them is dragged along an axis. Boxes are in viewport pixels. */

export type Axis = 'x' | 'y';

/** `pointerWithin`: the slot under the pointer; `closestCenter`: the slot whose centre is nearest to the dragged item's. */
export type Collision = 'pointerWithin' | 'closestCenter';

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
  right: number;
  bottom: number;
}

export interface Point {
  x: number;
  y: number;
}

/** The names that each measure has on an axis. */
export const AXES = {
  x: {
    start: 'left',
    end: 'right',
    size: 'width',
    overflow: 'overflowX',
    scroll: 'scrollLeft',
    extent: 'scrollWidth',
    visible: 'clientWidth',
  },
  y: {
    start: 'top',
    end: 'bottom',
    size: 'height',
    overflow: 'overflowY',
    scroll: 'scrollTop',
    extent: 'scrollHeight',
    visible: 'clientHeight',
  },
} as const;

/** Each edge zone takes this part of the scroller. */
const AUTO_SCROLL_THRESHOLD = 0.2;
/** Pixels for every 5 ms at the very edge. */
const AUTO_SCROLL_ACCELERATION = 10;

export function boxOf(element: Element): Box {
  const { left, top, width, height, right, bottom } = element.getBoundingClientRect();
  return { left, top, width, height, right, bottom };
}

export function shiftBox(box: Box, axis: Axis, by: number): Box {
  const { start, end } = AXES[axis];
  return { ...box, [start]: box[start] + by, [end]: box[end] + by };
}

/** The start edge of the dragged item, kept inside the scroller. */
export function clampStart(start: number, size: number, scroller: Box, axis: Axis): number {
  const { start: first, end: last } = AXES[axis];
  if (start <= scroller[first]) return scroller[first];
  return Math.min(start, scroller[last] - size);
}

function nearest(boxes: readonly Box[], distanceTo: (box: Box) => number): number {
  let found = -1;
  let shortest = Number.POSITIVE_INFINITY;
  boxes.forEach((box, index) => {
    const distance = distanceTo(box);
    if (distance >= shortest) return;
    shortest = distance;
    found = index;
  });
  return found;
}

function centreDistance(a: Box, b: Box): number {
  return Math.hypot(
    a.left + a.width / 2 - (b.left + b.width / 2),
    a.top + a.height / 2 - (b.top + b.height / 2),
  );
}

function cornerDistance(a: Box, b: Box): number {
  const [left, right] = [a.left - b.left, a.right - b.right];
  const [top, bottom] = [a.top - b.top, a.bottom - b.bottom];
  return (
    Math.hypot(left, top) + Math.hypot(right, top) + Math.hypot(left, bottom) + Math.hypot(right, bottom)
  );
}

function holds(box: Box, { x, y }: Point): boolean {
  return x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
}

/** The slot that the dragged item would take, its own included; -1 without any. */
export function findTargetSlot(
  collision: Collision,
  slots: readonly Box[],
  dragged: Box,
  pointer: Point,
): number {
  if (collision !== 'pointerWithin') return nearest(slots, (slot) => centreDistance(slot, dragged));
  const under = slots.findIndex((slot) => holds(slot, pointer));
  return under === -1 ? nearest(slots, (slot) => cornerDistance(slot, dragged)) : under;
}

/** The space that the list keeps at an item, towards where the dragged item came from. */
function itemGap(rects: readonly Box[], index: number, activeIndex: number, axis: Axis): number {
  const { start, end } = AXES[axis];
  const [before, box, after] = [rects[index - 1], rects[index], rects[index + 1]];
  if (!box) return 0;
  const gapBefore = before && box[start] - before[end];
  const gapAfter = after && after[start] - box[end];
  return (activeIndex < index ? (gapBefore ?? gapAfter) : (gapAfter ?? gapBefore)) ?? 0;
}

/** How far an item slides to open the target slot: by the dragged item's size and the list's own spacing. */
export function strategyOffset(
  rects: readonly Box[],
  index: number,
  activeIndex: number,
  overIndex: number,
  axis: Axis,
): number {
  const active = rects[activeIndex];
  if (!active || index === activeIndex) return 0;
  const distance = active[AXES[axis].size] + itemGap(rects, index, activeIndex, axis);
  if (activeIndex < index && index <= overIndex) return -distance;
  if (overIndex <= index && index < activeIndex) return distance;
  return 0;
}

export interface ScrollState {
  pointer: number;
  position: number;
  limit: number;
  /** Whether the pointer has moved that way since the drag began: a drag that starts near an edge must not scroll. */
  intentForward: boolean;
  intentBackward: boolean;
}

/** Pixels for every 5 ms; grows from the inner border of an edge zone on, and beyond the edge. */
export function autoScrollSpeed(scroller: Box, axis: Axis, state: ScrollState): number {
  const { start, end, size } = AXES[axis];
  const threshold = scroller[size] * AUTO_SCROLL_THRESHOLD;
  const intoBackwardZone = scroller[start] + threshold - state.pointer;
  const intoForwardZone = state.pointer - (scroller[end] - threshold);
  if (state.position > 0 && state.intentBackward && intoBackwardZone >= 0) {
    return (-AUTO_SCROLL_ACCELERATION * intoBackwardZone) / threshold;
  }
  if (state.position < state.limit && state.intentForward && intoForwardZone >= 0) {
    return (AUTO_SCROLL_ACCELERATION * intoForwardZone) / threshold;
  }
  return 0;
}
