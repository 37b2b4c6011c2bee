const WINDOW_MARGIN_PX = 8;

type Box = Pick<DOMRectReadOnly, 'left' | 'top' | 'width' | 'height'>;
type Size = Pick<Box, 'width' | 'height'>;

export interface TooltipAnchor {
  element: Box;
  /** The menu around the element, or the element itself. A tip at the side clears all of it. */
  menu: Box;
  side: string;
  gap: number;
}

function besideMenu({ element, menu, side, gap }: TooltipAnchor, tip: Size) {
  const onLeft = menu.left - gap - tip.width;
  return {
    left: side === 'left' && onLeft >= WINDOW_MARGIN_PX ? onLeft : menu.left + menu.width + gap,
    top: element.top + (element.height - tip.height) / 2,
  };
}

function aboveOrBelow({ element, gap }: TooltipAnchor, tip: Size) {
  const above = element.top - gap - tip.height;
  return {
    left: element.left + (element.width - tip.width) / 2,
    top: above >= WINDOW_MARGIN_PX ? above : element.top + element.height + gap,
  };
}

function keepInside(start: number, length: number, room: number): number {
  return Math.round(Math.min(Math.max(start, WINDOW_MARGIN_PX), room - WINDOW_MARGIN_PX - length));
}

export function placeTooltip(anchor: TooltipAnchor, tip: Size, view: Size): Pick<Box, 'left' | 'top'> {
  const { left, top } = (['left', 'right'].includes(anchor.side) ? besideMenu : aboveOrBelow)(anchor, tip);
  return { left: keepInside(left, tip.width, view.width), top: keepInside(top, tip.height, view.height) };
}
