/** Goes through the page by Tab, as whoever uses no mouse does. */
import type { Page } from 'puppeteer-core';

/** No screen has as many controls within a dialog, a menu or the window. */
const MOST_STOPS = 250;

/** The controls that Tab reaches and that are out of view or covered while they have the focus, each as a line. */
export async function findCoveredStops(page: Page): Promise<string[]> {
  await page.evaluate('globalThis.tabStops = new Set()');
  const covered: string[] = [];
  for (let stops = 0; stops < MOST_STOPS; stops += 1) {
    await page.keyboard.press('Tab');
    let stop = '';
    do stop = await page.evaluate(lookAtFocus);
    while (stop === 'drawn anew');
    if (stop === 'again') return covered;
    if (stop) covered.push(stop);
  }
  return [...covered, `${MOST_STOPS} stops and no end`];
}

/** Runs in the page. */
async function lookAtFocus(): Promise<string> {
  const { tabStops } = globalThis as unknown as { tabStops: Set<Element> };
  const { activeElement } = document;
  if (!activeElement) return '';
  if (tabStops.has(activeElement)) return 'again';
  tabStops.add(activeElement);
  // A list that was drawn anew has taken it along.
  if (activeElement === document.body) return '';
  // A list may scroll on smoothly.
  const placeOf = () => {
    // A switch is drawn by its label.
    const shown = activeElement.matches('.switch > input') ? activeElement.parentElement : activeElement;
    return (shown ?? activeElement).getBoundingClientRect();
  };
  let place = placeOf();
  for (let frames = 0; frames < 60; frames += 1) {
    await new Promise(requestAnimationFrame);
    // The browser has done so at the focus; a row that came late may have moved it out of view since.
    activeElement.scrollIntoView({ block: 'nearest', behavior: 'instant' });
    const next = placeOf();
    if (frames > 1 && next.x === place.x && next.y === place.y) break;
    place = next;
  }
  if (!activeElement.isConnected) return 'drawn anew';
  const [left, right] = [Math.max(place.left, 0), Math.min(place.right, innerWidth)];
  const [top, bottom] = [Math.max(place.top, 0), Math.min(place.bottom, innerHeight)];
  const hit = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
  const isSeen =
    hit && (activeElement.contains(hit) || (hit.contains(activeElement) && hit.matches('label, .switch')));
  if (isSeen || activeElement.closest('.switch')?.contains(hit)) return '';
  const name = (element: Element | null) =>
    element
      ? `${element.tagName.toLowerCase()}${element.id ? `#${element.id}` : ''}.${element.classList}`
      : 'nothing';
  return `${name(activeElement)} "${activeElement.textContent?.trim().slice(0, 40)}" at ${Math.round(place.x)},${Math.round(place.y)} ${Math.round(place.width)}x${Math.round(place.height)} lies under ${name(hit)}`;
}
