/**
 * Reordering of a list by pressing and dragging its items with a mouse, a pen or a finger. The dragged item follows the
 * pointer, the others slide aside, and on release the caller moves the item. Items move by transforms only, so the
 * list's layout is measured once per drag.
 */
import { prefersReducedMotion } from './reduced-motion.ts';
import {
  AXES,
  type Axis,
  autoScrollSpeed,
  type Box,
  boxOf,
  type Collision,
  clampStart,
  findTargetSlot,
  shiftBox,
  strategyOffset,
} from './sortable-rules.ts';

const ACTIVATION_DISTANCE_PX = 6;
const TRANSITION = 'transform 200ms ease';
/** After a cancelled drag: the transition's time and a little more. */
const SETTLE_TIME_MS = 240;
/** A late frame must not make the list jump. */
const MAX_FRAME_MS = 50;

export interface SortableOptions {
  /** The current items in display order; asked once, when a press becomes a drag. */
  items: () => readonly HTMLElement[];
  /** The item that this press drags, or nothing when it isn't on a handle. */
  itemFromEvent: (event: PointerEvent) => HTMLElement | null | undefined;
  axis: Axis;
  collision: Collision;
  draggingClass?: string;
  /** On the item whose slot is the target, never on the dragged item. */
  overClass?: string;
  onDragStart?: (item: HTMLElement) => void;
  /** Called only for another slot. Must reorder the elements, or draw the list anew, before it returns. */
  onDrop?: (item: HTMLElement, oldIndex: number, newIndex: number) => void;
  /** Called last, after every drag. */
  onDragEnd?: () => void;
}

/** A list isn't drawn anew while its items are dragged. */
export interface SortableHandle {
  readonly isDragging: boolean;
  /** Whether or not the press has become a drag. */
  readonly isPressed: boolean;
  /** The items still ease back after a cancelled drag. */
  readonly isSettling: boolean;
}

interface Press {
  readonly item: HTMLElement;
  readonly pointerId: number;
  readonly startX: number;
  readonly startY: number;
  lastX: number;
  lastY: number;
  /** Missing while the press may still be a click. */
  drag: Drag | null;
}

interface Drag {
  readonly items: readonly HTMLElement[];
  /** The items' boxes at the start, without transforms. */
  readonly rects: readonly Box[];
  readonly activeIndex: number;
  overIndex: number;
  readonly scroller: Element;
  readonly scrollStart: number;
  raf: number;
  lastTick: number;
  intentForward: boolean;
  intentBackward: boolean;
}

/** Binds a list once and for all. */
export function bindPointerSortable(container: HTMLElement, options: SortableOptions): SortableHandle {
  return new PointerSortable(container, options);
}

class PointerSortable implements SortableHandle {
  private press: Press | null = null;
  private settleTimer: ReturnType<typeof setTimeout> | null = null;
  private pressListeners = new AbortController();
  private readonly container: HTMLElement;
  private readonly options: SortableOptions;

  constructor(container: HTMLElement, options: SortableOptions) {
    this.container = container;
    this.options = options;
    container.addEventListener('pointerdown', (event) => this.onPointerDown(event));
    // A finger would scroll the list, which ends the drag.
    container.addEventListener('touchmove', (event) => this.isDragging && event.preventDefault(), {
      passive: false,
    });
  }

  get isDragging(): boolean {
    return Boolean(this.press?.drag);
  }

  get isPressed(): boolean {
    return this.press !== null;
  }

  get isSettling(): boolean {
    return this.settleTimer !== null;
  }

  private onPointerDown(event: PointerEvent): void {
    if (this.press || event.button !== 0 || !event.isPrimary || event.ctrlKey || event.metaKey) return;
    const item = this.options.itemFromEvent(event);
    if (!item) return;
    this.cancelSettling();
    const { pointerId, clientX, clientY } = event;
    const press: Press = {
      item,
      pointerId,
      startX: clientX,
      startY: clientY,
      lastX: clientX,
      lastY: clientY,
      drag: null,
    };
    this.press = press;
    this.listenWhilePressed(press);
  }

  private listenWhilePressed(press: Press): void {
    this.pressListeners = new AbortController();
    // The press is followed before any element sees its events.
    const options = { capture: true, signal: this.pressListeners.signal };
    const ofPress = (handle: (event: PointerEvent) => void) => (event: PointerEvent) => {
      if (event.pointerId === press.pointerId) handle(event);
    };
    window.addEventListener(
      'pointermove',
      ofPress((event) => this.onPointerMove(press, event)),
      options,
    );
    window.addEventListener(
      'pointerup',
      ofPress(() => this.finish(press, { isDrop: true })),
      options,
    );
    window.addEventListener(
      'pointercancel',
      ofPress(() => this.finish(press, { isDrop: false })),
      options,
    );
    window.addEventListener('keydown', (event) => this.onKeyDown(press, event), options);
    // The browser drags pictures and links itself after fewer pixels than ours, and takes the pointer with them.
    window.addEventListener('dragstart', (event) => event.preventDefault(), options);
    window.addEventListener('selectstart', (event) => press.drag && event.preventDefault(), options);
  }

  private onPointerMove(press: Press, event: PointerEvent): void {
    const step = this.along(event.clientX, event.clientY) - this.along(press.lastX, press.lastY);
    press.lastX = event.clientX;
    press.lastY = event.clientY;
    const { drag } = press;
    if (!drag) {
      const distance = Math.hypot(press.lastX - press.startX, press.lastY - press.startY);
      if (distance > ACTIVATION_DISTANCE_PX) this.activate(press);
      return;
    }
    if (step > 0) drag.intentForward = true;
    if (step < 0) drag.intentBackward = true;
    event.preventDefault();
    this.updateLayout(press, drag);
  }

  private onKeyDown(press: Press, event: KeyboardEvent): void {
    if (event.key !== 'Escape') return;
    if (press.drag) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    this.finish(press, { isDrop: false, isButtonDown: true });
  }

  private activate(press: Press): void {
    const items = [...this.options.items()];
    const activeIndex = items.indexOf(press.item);
    if (activeIndex === -1) {
      this.tearDown();
      return;
    }
    for (const item of items) setMotion(item, 'none');
    const scroller = this.findScroller(press.item);
    const drag: Drag = {
      items,
      rects: items.map(boxOf),
      activeIndex,
      overIndex: activeIndex,
      scroller,
      scrollStart: scroller[AXES[this.options.axis].scroll],
      raf: 0,
      lastTick: performance.now(),
      intentForward: false,
      intentBackward: false,
    };
    press.drag = drag;
    const transition = slideTransition();
    for (const item of items) item.style.transition = item === press.item ? '' : transition;
    this.markDragging(press.item, true);
    // A caret would go too, and with it the next words of whoever writes.
    if (getSelection()?.isCollapsed === false) getSelection()?.removeAllRanges();
    this.options.onDragStart?.(press.item);
    this.updateLayout(press, drag);
    this.requestAutoScroll(press, drag);
  }

  private updateLayout(press: Press, drag: Drag): void {
    const { axis, collision } = this.options;
    const { start, size, scroll } = AXES[axis];
    const { items, rects, activeIndex, scroller } = drag;
    const origin = rects[activeIndex];
    if (!origin) return;

    const scrolled = scroller[scroll] - drag.scrollStart;
    const pulled = this.along(press.lastX, press.lastY) - this.along(press.startX, press.startY);
    const moved = clampStart(origin[start] + pulled, origin[size], boxOf(scroller), axis) - origin[start];
    // The item's own place in the layout scrolls away under it.
    translate(press.item, axis, moved + scrolled);

    const slots = rects.map((rect) => shiftBox(rect, axis, -scrolled));
    const pointer = { x: press.lastX, y: press.lastY };
    const target = findTargetSlot(collision, slots, shiftBox(origin, axis, moved), pointer);
    this.setTarget(drag, target === -1 ? activeIndex : target);

    items.forEach((item, index) => {
      if (index === activeIndex) return;
      translate(item, axis, strategyOffset(rects, index, activeIndex, drag.overIndex, axis));
    });
  }

  private setTarget(drag: Drag, target: number): void {
    const { overClass } = this.options;
    if (overClass && target !== drag.overIndex) {
      drag.items[drag.overIndex]?.classList.remove(overClass);
      if (target !== drag.activeIndex) drag.items[target]?.classList.add(overClass);
    }
    drag.overIndex = target;
  }

  private requestAutoScroll(press: Press, drag: Drag): void {
    drag.raf = requestAnimationFrame(() => {
      const now = performance.now();
      const elapsed = Math.min(now - drag.lastTick, MAX_FRAME_MS);
      drag.lastTick = now;
      this.autoScroll(press, drag, elapsed);
      this.requestAutoScroll(press, drag);
    });
  }

  private autoScroll(press: Press, drag: Drag, elapsed: number): void {
    const { scroller, intentForward, intentBackward } = drag;
    const { scroll, extent, visible } = AXES[this.options.axis];
    const position = scroller[scroll];
    const limit = scroller[extent] - scroller[visible];
    const pointer = this.along(press.lastX, press.lastY);
    const state = { pointer, position, limit, intentForward, intentBackward };
    const speed = autoScrollSpeed(boxOf(scroller), this.options.axis, state);
    if (speed === 0) return;
    scroller[scroll] = Math.min(Math.max(position + (speed * elapsed) / 5, 0), limit);
    this.updateLayout(press, drag);
  }

  private finish(
    press: Press,
    { isDrop, isButtonDown = false }: { isDrop: boolean; isButtonDown?: boolean },
  ): void {
    this.tearDown();
    const { item, drag } = press;
    // The release of a mere press is an ordinary click.
    if (!drag) return;
    swallowClick(isButtonDown);
    this.markDragging(item, false);
    const { items, activeIndex, overIndex } = drag;
    const { overClass, onDrop, onDragEnd } = this.options;
    if (overClass) for (const other of items) other.classList.remove(overClass);

    if (!isDrop && overIndex !== activeIndex) {
      this.easeBack(items);
    } else {
      for (const other of items) setMotion(other, 'none');
      if (overIndex !== activeIndex) onDrop?.(item, activeIndex, overIndex);
      // Laid out now, or the cleared transitions would animate the new order.
      void this.container.offsetWidth;
      for (const other of items) other.style.transition = '';
    }
    onDragEnd?.();
  }

  private easeBack(items: readonly HTMLElement[]): void {
    const transition = slideTransition();
    for (const item of items) setMotion(item, transition);
    this.cancelSettling();
    this.settleTimer = setTimeout(() => {
      this.settleTimer = null;
      for (const item of items) item.style.transition = '';
    }, SETTLE_TIME_MS);
  }

  private cancelSettling(): void {
    if (this.settleTimer !== null) clearTimeout(this.settleTimer);
    this.settleTimer = null;
  }

  private tearDown(): void {
    this.pressListeners.abort();
    if (this.press?.drag) cancelAnimationFrame(this.press.drag.raf);
    this.press = null;
  }

  private markDragging(item: HTMLElement, dragging: boolean): void {
    const { draggingClass } = this.options;
    if (draggingClass) item.classList.toggle(draggingClass, dragging);
    this.container.classList.toggle('is-sorting', dragging);
    document.body.classList.toggle('is-sortable-dragging', dragging);
  }

  private findScroller(item: HTMLElement): Element {
    const { overflow } = AXES[this.options.axis];
    for (let parent = item.parentElement; parent && parent !== document.body; parent = parent.parentElement) {
      if (/^(?:auto|scroll|overlay)$/.test(getComputedStyle(parent)[overflow])) return parent;
    }
    return document.scrollingElement ?? document.body;
  }

  private along(x: number, y: number): number {
    return this.options.axis === 'x' ? x : y;
  }
}

function slideTransition(): string {
  return prefersReducedMotion() ? 'none' : TRANSITION;
}

/** Back to its own place, in the given manner. */
function setMotion(item: HTMLElement, transition: string): void {
  item.style.transition = transition;
  item.style.transform = '';
}

function translate(item: HTMLElement, axis: Axis, by: number): void {
  const offset = axis === 'x' ? `${by}px, 0px` : `0px, ${by}px`;
  item.style.transform = by === 0 ? '' : `translate3d(${offset}, 0px)`;
}

/** The release of a drag would click what lies under the pointer. After Escape that release is still to come. */
function swallowClick(isButtonDown: boolean): void {
  const swallowing = new AbortController();
  const options = { capture: true, signal: swallowing.signal };
  const swallow = (event: MouseEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const stopSoon = () => setTimeout(() => swallowing.abort(), 0);
  window.addEventListener('click', swallow, options);
  if (!isButtonDown) {
    stopSoon();
    return;
  }
  window.addEventListener('pointerup', stopSoon, options);
  window.addEventListener('pointercancel', stopSoon, options);
}
