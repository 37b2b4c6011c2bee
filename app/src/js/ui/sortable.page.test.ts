/*
 * Drives a bound list with raw input sent over the browser's debugging protocol, so the browser
 * itself makes pointer events, clicks and native drags out of it. Each test gets a fresh list and
 * handle in the shared `list` and `sortable`. `drag` presses and moves but never releases, so a
 * test can look at the state in mid-drag and then end it itself. The drop handler really moves the
 * row, so `order()` shows the outcome.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { el } from './dom.ts';
import { bindPointerSortable, type SortableHandle } from './sortable.ts';

// The provider's own declaration would bring Node's globals into the page's types.
declare module 'vitest/browser' {
  interface CDPSession {
    send(method: string, parameters: object): Promise<unknown>;
  }
}

// Ten rows of 30 pixels, 10 apart, in a list that shows five of them. The pointer is the browser's own.

const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20"/>')}`;

let list: HTMLElement;
let sortable: SortableHandle;
/**
 * Both indices count in the order before the drop. Going forward, the row is put after the one in
 * the target slot, since its own removal moves that one up: from 0 to 2, `a` lands after `c`,
 * which gives `bca`.
 */
const onDrop = vi.fn((item: HTMLElement, oldIndex: number, newIndex: number) => {
  list.children[newIndex]?.[newIndex > oldIndex ? 'after' : 'before'](item);
});
const onDragStart = vi.fn(() => getSelection()?.rangeCount);
const onClick = vi.fn();
const onKey = vi.fn();

const order = () => [...list.children].map((row) => row.textContent).join('');
const centreOf = (index: number) => index * 40 + 15;
const nextFrame = () => new Promise(requestAnimationFrame);

/** The page under test is a frame that may be drawn at another scale. */
function inBrowser(x: number, y: number): { x: number; y: number } {
  // The protocol wants coordinates of the outer page. For a frame 800 wide that is drawn 400 wide
  // at left 10, an x of 50 becomes 10 + 50 * 0.5 = 35.
  const frame = window.frameElement?.getBoundingClientRect();
  const scale = frame ? frame.width / window.innerWidth : 1;
  return { x: (frame?.left ?? 0) + x * scale, y: (frame?.top ?? 0) + y * scale };
}

async function mouse(
  type: 'mousePressed' | 'mouseMoved' | 'mouseReleased',
  x: number,
  y: number,
  modifiers = 0,
) {
  const event = { type, ...inBrowser(x, y), button: 'left', buttons: 1, clickCount: 1, modifiers } as const;
  await cdp().send('Input.dispatchMouseEvent', event);
}

async function drag(fromY: number, toY: number, x = 50): Promise<void> {
  await mouse('mousePressed', x, fromY);
  // The first step may fall short of the 6 pixels that a drag needs: over a way of 40 the steps
  // lie at 4, 8, 20, 32 and 40, and the second one activates. That move notes no direction yet;
  // the later ones do.
  for (const part of [0.1, 0.2, 0.5, 0.8, 1]) await mouse('mouseMoved', x, fromY + (toY - fromY) * part);
}

beforeEach(() => {
  vi.clearAllMocks();
  const rows = [...'abcdefghij'].map((name) =>
    el('div', { style: { height: '30px', margin: '0 0 10px' } }, name, el('img', { src: PICTURE, alt: '' })),
  );
  list = el('div', { on: { click: onClick } }, rows);
  const style = { position: 'fixed', left: '0', top: '0', width: '200px', height: '200px', overflow: 'auto' };
  document.body.append(el('div', { style }, list));
  document.body.addEventListener('keydown', onKey);
  sortable = bindPointerSortable(list, {
    axis: 'y',
    collision: 'pointerWithin',
    overClass: 'over',
    items: () => [...list.children].filter((row) => row instanceof HTMLElement),
    itemFromEvent: ({ target }) => rows.find((row) => target instanceof Node && row.contains(target)),
    onDragStart,
    onDrop,
  });
});

afterEach(async () => {
  // Some tests leave the button down. Released while the list still stands, it ends the drag and
  // its window listeners before the next test.
  await mouse('mouseReleased', 0, 0);
  document.body.replaceChildren();
  document.body.removeEventListener('keydown', onKey);
});

test('a press that hardly moves is a click', async () => {
  await mouse('mousePressed', 50, centreOf(0));
  await mouse('mouseMoved', 50, centreOf(0) + 5);
  expect([sortable.isPressed, sortable.isDragging]).toEqual([true, false]);
  await mouse('mouseReleased', 50, centreOf(0) + 5);
  expect(onClick).toHaveBeenCalledOnce();
  expect(sortable.isPressed).toBe(false);
});

test('an item is dropped into another slot, and nothing is clicked', async () => {
  await drag(centreOf(0), centreOf(2));
  expect(sortable.isDragging).toBe(true);
  // The elements keep their order until the drop. `a` follows the pointer at once, 80 pixels down,
  // while `b` slides from 40 to 0 in a transition and has to be waited for.
  const [dragged, next, over] = [...list.children];
  expect(dragged?.getBoundingClientRect().top).toBeCloseTo(80);
  expect(over?.className).toBe('over');
  await vi.waitFor(() => expect(next?.getBoundingClientRect().top).toBeCloseTo(0));

  await mouse('mouseReleased', 50, centreOf(2));
  expect(onDrop.mock.calls).toEqual([[dragged, 0, 2]]);
  expect(order()).toBe('bcadefghij');
  expect([...list.children].map((row) => row.getBoundingClientRect().top)).toEqual(
    [...'abcdefghij'].map((_name, index) => index * 40),
  );
  expect(list.querySelector('[style*=trans], .over')).toBeNull();
  expect(onClick).not.toHaveBeenCalled();

  // Clicks are swallowed only around the release of the drag, so this next one must count again.
  await mouse('mousePressed', 50, centreOf(1));
  await mouse('mouseReleased', 50, centreOf(1));
  expect(onClick).toHaveBeenCalledOnce();
});

test('a drag leaves whoever writes the caret', async () => {
  document.body.appendChild(el('input')).focus();
  // Keeps the focus, and with it the caret, in the input; the press would otherwise take it away.
  list.addEventListener('mousedown', (event) => event.preventDefault());
  await drag(centreOf(0), centreOf(1));
  expect(onDragStart).toHaveReturnedWith(1);
});

test('a press on a picture drags the item, not the picture', async () => {
  const picture = list.querySelector('img')?.getBoundingClientRect();
  await drag(centreOf(0), centreOf(1), (picture?.left ?? 0) + 5);
  await mouse('mouseReleased', 50, centreOf(1));
  expect(order()).toBe('bacdefghij');
});

test('Escape lets everything ease back, and the release clicks nothing', async () => {
  // Read right after the key: on a busy machine all has settled when its command is answered.
  const states = new Promise((resolve) => {
    const read = () => resolve([sortable.isDragging, sortable.isSettling]);
    // Must be on the window before the drag adds its own key listener, which stops the event for
    // listeners added later. The timeout lets that one finish first, and reads before the 240 ms
    // of settling are over.
    addEventListener('keydown', () => setTimeout(read), { capture: true, once: true });
  });
  await drag(centreOf(0), centreOf(2));
  const key = { key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 };
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyDown', ...key });
  expect(await states).toEqual([false, true]);
  expect(onKey).not.toHaveBeenCalled();
  await mouse('mouseReleased', 50, centreOf(2));
  expect(onClick).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(sortable.isSettling).toBe(false));
  expect(list.querySelector('[style*=trans], .over')).toBeNull();
  expect(order()).toBe('abcdefghij');
  expect(onDrop).not.toHaveBeenCalled();
});

test('a press with Ctrl is left alone', async () => {
  await mouse('mousePressed', 50, centreOf(0), 2);
  expect(sortable.isPressed).toBe(false);
});

test('a list scrolls under a pointer at its edge, and the slot moves on', async () => {
  await drag(centreOf(3), 190);
  const scroller = list.parentElement;
  // Ten rows of 40 make 400, less the 200 in view: 200 is the end. The last row then spans 160 to
  // 190, where the pointer rests, hence slot 9.
  await vi.waitFor(() => expect(scroller?.scrollTop).toBe(200));
  await nextFrame();
  await mouse('mouseReleased', 50, 190);
  expect(onDrop).toHaveBeenCalledWith(expect.anything(), 3, 9);
});

test('a finger drags an item in a list that scrolls', async () => {
  const touch = async (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) => {
    const touchPoints = y === undefined ? [] : [inBrowser(50, y)];
    await cdp().send('Input.dispatchTouchEvent', { type, touchPoints });
  };
  await touch('touchStart', centreOf(0));
  for (const y of [20, 35, 50, 70, centreOf(2)]) await touch('touchMove', y);
  expect(sortable.isDragging).toBe(true);
  await touch('touchEnd');
  expect(order()).toBe('bcadefghij');
});
