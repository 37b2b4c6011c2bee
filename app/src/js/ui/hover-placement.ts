/**
 * Works out where a preview stands beside its anchor from three sizes alone, without touching the
 * page.
 */
const WINDOW_MARGIN_PX = 16;
const ANCHOR_SPACING_PX = 12;

interface Size {
  width: number;
  height: number;
}

interface Placement {
  left: number;
  top: number;
  side: 'top' | 'bottom';
}

/** Centred above the anchor, or below it when there is no room above, and inside the window. */
export function placeBesideAnchor(anchor: DOMRectReadOnly, preview: Size, view: Size): Placement {
  // A 200 px wide preview over a 40 px anchor at 400 starts at 400 + 20 - 100 = 320.
  const centred = anchor.left + anchor.width / 2 - preview.width / 2;
  const rightmost = view.width - preview.width - WINDOW_MARGIN_PX;
  const left = Math.round(Math.min(Math.max(centred, WINDOW_MARGIN_PX), rightmost));

  const above = anchor.top - preview.height - ANCHOR_SPACING_PX;
  if (above >= WINDOW_MARGIN_PX) return { left, top: Math.round(above), side: 'top' };
  // A preview taller than the window would get a negative top; the outer maximum keeps its upper
  // edge at the margin.
  const lowest = Math.max(view.height - preview.height - WINDOW_MARGIN_PX, WINDOW_MARGIN_PX);
  return { left, top: Math.round(Math.min(anchor.bottom + ANCHOR_SPACING_PX, lowest)), side: 'bottom' };
}
