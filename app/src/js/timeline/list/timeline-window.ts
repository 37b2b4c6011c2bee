/**
 * Which part of each timeline is drawn: from a start index to its end. The start moves back as the user scrolls up, and
 * forward while a long turn adds more.
 */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import type { TimelineItem } from '../../core/records.ts';
import { afterPaint } from '../../ui/after-paint.ts';
import {
  changeAboveEnd,
  getChatMessagesScroller,
  isChatScrollPinnedToBottom,
  scrollChatMessagesToEnd,
} from '../../ui/chat-scroll.ts';
import { el } from '../../ui/dom.ts';
import { opensTurn } from '../turns/turns.ts';
import {
  TIMELINE_INITIAL_CHUNK_SIZE,
  TIMELINE_LIVE_MOUNTED_CAP,
  TIMELINE_LOAD_CHUNK_SIZE,
  TIMELINE_LOAD_SLICE_SIZE,
  TIMELINE_LOAD_TRIGGER_PX,
  TIMELINE_TAGGED_SELECTOR,
} from './constants.ts';
import { messageList } from './message-list.ts';

/** A stored start that no longer fits the timeline gives way to the newest items. */
export function getTimelineStartIndex(stored: number | undefined, length: number): number {
  const fits = stored !== undefined && Number.isInteger(stored) && stored >= 0 && stored <= length;
  return fits ? stored : Math.max(0, length - TIMELINE_INITIAL_CHUNK_SIZE);
}

/** With one line of text, and the room between it and the next. */
const LEAST_HEIGHT_PX = { prompt: 105, answer: 60 } as const;

/** Where the newest turns begin that fill a view of this height for certain; the earliest index when it takes them all. */
export function findViewStart(
  timeline: readonly TimelineItem[],
  earliest: number,
  viewHeight: number,
): number {
  let room = viewHeight;
  let isAnswered = false;
  for (let index = timeline.length - 1; index > earliest; index -= 1) {
    const item = timeline[index];
    if (item?.type === 'assistant' || item?.type === 'emit') isAnswered = true;
    if (!item || !opensTurn(item)) continue;
    room -= LEAST_HEIGHT_PX.prompt + (isAnswered ? LEAST_HEIGHT_PX.answer : 0);
    if (room <= 0) return index;
    isAnswered = false;
  }
  return earliest;
}

export class TimelineWindow {
  private readonly timelineStartByChat: ChatMap<number>;
  private lastRenderedChatId: string | null = null;
  /** How long the chat's timeline was when the list last followed it. */
  private drawnLength = 0;
  private messagesScrollEl: HTMLElement | null = null;
  private sizeObserver: ResizeObserver | null = null;
  private fillViewportPending = false;
  /** The rest of a chunk is still to come. */
  private isLoading = false;

  constructor(private readonly hub: Hub) {
    this.timelineStartByChat = new ChatMap(hub);
  }

  /**
   * Opens the window for a full render. A chat that wasn't on screen before begins with its newest items, and so does
   * one that has grown unseen. Those above its first view follow after that is on screen.
   */
  open(chatId: string, timeline: readonly TimelineItem[], reset: boolean): number {
    const { length } = timeline;
    const isOther = chatId !== this.lastRenderedChatId;
    const hasGrown = length - this.drawnLength > TIMELINE_LIVE_MOUNTED_CAP;
    this.lastRenderedChatId = chatId;
    this.drawnLength = length;
    const start = getTimelineStartIndex(
      isOther || hasGrown || reset ? undefined : this.timelineStartByChat.get(chatId),
      length,
    );
    const shownFrom = isOther ? findViewStart(timeline, start, window.innerHeight) : start;
    this.timelineStartByChat.set(chatId, shownFrom);
    if (shownFrom > start) this.loadRest(start);
    return shownFrom;
  }

  /** Null when the list shows another chat. */
  findDrawnStart(chatId: string): number | null {
    return chatId === this.lastRenderedChatId ? (this.timelineStartByChat.get(chatId) ?? null) : null;
  }

  /** Called before a full render that goes to the end: what a reader has loaded far above needn't be drawn again. */
  leaveOldestBehind(timeline: readonly TimelineItem[]): void {
    const elements = [...(messageList()?.children ?? [])];
    const isDrawn = this.hub.store.get('activeChatId') === this.lastRenderedChatId;
    if (!isDrawn || elements.length <= TIMELINE_LIVE_MOUNTED_CAP + 1) return;
    const newest = elements.slice(-TIMELINE_LIVE_MOUNTED_CAP);
    this.moveStartTo(findFirstDrawnIndex(newest, timeline, this.start), timeline.length);
  }

  /** Listens to the scroll box that the page has now. */
  attachMessagesScrollHandler(): void {
    const scroller = getChatMessagesScroller();
    if (!scroller || scroller === this.messagesScrollEl) return;
    this.messagesScrollEl?.removeEventListener('scroll', this.handleMessagesScroll);
    this.messagesScrollEl?.removeEventListener('wheel', this.handleMessagesWheel);
    this.sizeObserver?.disconnect();
    this.messagesScrollEl = scroller;
    scroller.addEventListener('scroll', this.handleMessagesScroll, { passive: true });
    scroller.addEventListener('wheel', this.handleMessagesWheel, { passive: true });
    this.sizeObserver = new ResizeObserver(() => {
      // A smaller window must not hide the end from who reads it.
      scrollChatMessagesToEnd();
      // The view may have been hidden, or has grown.
      this.scheduleFillViewport();
    });
    this.sizeObserver.observe(scroller);
  }

  /** Loads until the list overflows: many items may draw to nothing, or fold into one line. */
  scheduleFillViewport(): void {
    if (this.fillViewportPending) return;
    this.fillViewportPending = true;
    // Before, asking for a height would lay the chat out once more.
    afterPaint(() => {
      this.fillViewportPending = false;
      const isCurrent = this.hub.store.get('activeChatId') === this.lastRenderedChatId;
      if (isCurrent && this.messagesScrollEl?.clientHeight) this.handleMessagesScroll();
    });
  }

  createChunkLoaderElement(): HTMLElement {
    const load = () => this.loadOlderChunk();
    return el(
      'div',
      {
        class: 'message assistant message-status timeline-chunk-loader',
        tabIndex: 0,
        attrs: { role: 'button' },
        on: {
          click: load,
          keydown(event) {
            if (event.key !== 'Enter' && event.key !== ' ') return;
            event.preventDefault();
            load();
          },
        },
      },
      'Scroll up to load earlier messages',
    );
  }

  /**
   * Follows what was added, and keeps the list short. Nodes above a reader in the middle stay: removing them would move
   * what is read.
   */
  enforceLiveMountedItemCap(): void {
    scrollChatMessagesToEnd();
    const list = messageList();
    const timeline = this.hub.store.getActiveChat()?.timeline;
    if (!list || !timeline) return;
    this.drawnLength = timeline.length;
    const loader = list.firstElementChild?.matches('.timeline-chunk-loader') ? list.firstElementChild : null;
    const surplus = list.childElementCount - (loader ? 1 : 0) - TIMELINE_LIVE_MOUNTED_CAP;
    if (surplus <= 0 || !isChatScrollPinnedToBottom()) return;
    const elements = [...list.children].slice(loader ? 1 : 0);
    for (const element of elements.splice(0, surplus)) element.remove();
    // When the elements taken out were higher than what came, the view moves, which looks as if the user had scrolled
    // away from the end.
    scrollChatMessagesToEnd({ force: true });
    this.moveStartTo(findFirstDrawnIndex(elements, timeline, this.start), timeline.length);
    if (!loader && this.start > 0) list.prepend(this.createChunkLoaderElement());
  }

  private get start(): number {
    return this.timelineStartByChat.get(this.hub.store.get('activeChatId') ?? '') ?? 0;
  }

  private moveStartTo(index: number, length: number): void {
    const chatId = this.hub.store.get('activeChatId');
    const start = index >= 0 ? index : Math.max(0, length - TIMELINE_LIVE_MOUNTED_CAP);
    if (chatId && start > this.start) this.timelineStartByChat.set(chatId, start);
  }

  private readonly handleMessagesScroll = (): void => {
    const { messagesScrollEl: scroller, start } = this;
    if (scroller && start > 0 && scroller.scrollTop <= TIMELINE_LOAD_TRIGGER_PX) this.loadOlderChunk();
  };

  /** A box that doesn't overflow never scrolls; the wheel is then the only sign. */
  private readonly handleMessagesWheel = (event: WheelEvent): void => {
    const scroller = this.messagesScrollEl;
    if (!scroller || event.deltaY >= 0 || scroller.scrollHeight > scroller.clientHeight + 1) return;
    if (!scrollsInside(event.target, scroller)) this.handleMessagesScroll();
  };

  private loadOlderChunk(): void {
    if (this.isLoading || this.start === 0) return;
    this.loadSlice(Math.max(0, this.start - TIMELINE_LOAD_CHUNK_SIZE));
  }

  /** What is next to the reader comes at once, and the rest of the chunk in slices behind it. */
  private loadSlice(chunkStart: number): void {
    const { messagesScrollEl: scroller } = this;
    const chat = this.hub.store.getActiveChat();
    // The event of a scroll comes a frame late, when its list may be gone.
    if (!chat?.timeline || chat.id !== this.lastRenderedChatId || !scroller?.isConnected) return;
    const anchor = {
      previousHeight: scroller.scrollHeight,
      previousTop: scroller.scrollTop,
      drawnFrom: this.start,
    };
    const start = Math.max(chunkStart, this.start - TIMELINE_LOAD_SLICE_SIZE);
    this.timelineStartByChat.set(chat.id, start);
    this.hub.messageRenderer.render({ scrollToBottom: false, preserveScrollOffset: anchor });
    if (start > chunkStart) this.loadRest(chunkStart);
  }

  private loadRest(chunkStart: number): void {
    const { start } = this;
    const chatId = this.hub.store.get('activeChatId');
    this.isLoading = true;
    afterPaint(() => {
      this.isLoading = false;
      const isCurrent = this.hub.store.get('activeChatId') === chatId && this.start === start;
      if (isCurrent) changeAboveEnd(() => this.loadSlice(chunkStart));
      else this.scheduleFillViewport();
    });
  }
}

/** Whether something between the pointer and the chat can itself scroll up. */
function scrollsInside(target: EventTarget | null, scroller: Element): boolean {
  let element = target instanceof Element ? target : null;
  while (element && element !== scroller) {
    if (element.scrollTop > 0 && element.scrollHeight > element.clientHeight) return true;
    element = element.parentElement;
  }
  return false;
}

/** The item of the first element that has one in the timeline; nested rows name several. -1 without any. */
function findFirstDrawnIndex(
  elements: readonly Element[],
  timeline: readonly TimelineItem[],
  from: number,
): number {
  for (const element of elements) {
    const ids = readItemIds(element);
    for (let index = from; index < timeline.length; index += 1) {
      if (ids.has(timeline[index]?.id ?? '')) return index;
    }
  }
  return -1;
}

/** The ids of the items that an element draws. Boxes hold several. */
export function readItemIds(element: Element): Set<string> {
  const tagged = element.matches(TIMELINE_TAGGED_SELECTOR)
    ? [element]
    : [...element.querySelectorAll(TIMELINE_TAGGED_SELECTOR)];
  return new Set(tagged.map(readItemId));
}

function readItemId(element: Element): string {
  if (!(element instanceof HTMLElement)) return '';
  const { timelineItemId, timelineStatusId, statusId } = element.dataset;
  return timelineItemId || timelineStatusId || statusId || '';
}
