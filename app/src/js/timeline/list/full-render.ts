/** Draws the chat on screen anew, from the start of its window to the end of its timeline. */
import {
  createBlenderPreviewElement,
  pruneBlenderPreviews,
  syncLiveBlenderPreview,
} from '../../cards/blender/blender-preview.ts';
import { planLegacyPreviews } from '../../cards/blender/legacy-previews.ts';
import type { RenderOptions } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { passOver } from '../../core/pass-over.ts';
import type {
  AskQuestionItem,
  Chat,
  CompactionItem,
  ReplyItem,
  StatusItem,
  ThinkingItem,
  TimelineItem,
} from '../../core/records.ts';
import {
  getChatMessagesScroller,
  isChatScrollPinnedToBottom,
  scrollChatMessagesToEndNow,
} from '../../ui/chat-scroll.ts';
import { el } from '../../ui/dom.ts';
import { isFocusableVisible } from '../../ui/modals.ts';
import {
  createFallbackProcessingStatusElement,
  createStatusElement,
  placeEditCard,
  placeStatusRow,
} from '../activity/row-element.ts';
import { createRuntimeSetupElement } from '../activity/runtime-setup.ts';
import { createErrorElement } from '../error-cards/error-card.ts';
import { joinSteps } from '../folds/search-group.ts';
import {
  animateTurnWorkClosing,
  createTurnWorkElement,
  ensureWorkIsDrawn,
  keepFoldOpen,
  moveIntoFold,
  planTurnWork,
  putWorkAbove,
  type TurnFold,
} from '../folds/turn-work.ts';
import { createCompactionElement, findRunningCompaction } from '../reasoning/compaction.ts';
import { isStreaming } from '../reasoning/reasoning.ts';
import { createThinkingElement, isHideThinkingEnabled } from '../reasoning/thinking-block.ts';
import { findTurnCostItem } from '../turns/costs.ts';
import { findRunningTurnStart, getTurnFooterItems, itemsOfRunningTurn } from '../turns/turns.ts';
import { createReplyBubble, createTurnSeparatorElement, createUserBubble } from './bubbles.ts';
import { EXPANDED_RECENT_DIFF_CARDS } from './constants.ts';
import { showFromItsEnd } from './from-its-end.ts';
import {
  countUserMessagesBeforeIndex,
  findLastUnfinalizedStatusId,
  HeadlineRows,
  isContent,
  isFooterReplyItem,
  isPlanModeStatus,
  namesActivity,
  shouldInsertTurnSeparatorBefore,
} from './item-rules.ts';
import { messageList } from './message-list.ts';
import { createPictureCard } from './picture-cards.ts';
import {
  createAnsweredSummary,
  createCancelledNotice,
  createChatImageElement,
  createRawHtmlElement,
} from './pictures-and-notes.ts';
import { readItemIds, type TimelineWindow } from './timeline-window.ts';
import { ensureTimelineForChat } from './timeline-writer.ts';

export function renderTimeline(hub: Hub, window: TimelineWindow, options: RenderOptions): void {
  const list = messageList();
  if (!list) return;
  window.attachMessagesScrollHandler();
  const chat = hub.store.getActiveChat();
  if (!chat) {
    list.replaceChildren();
    syncPreviews(null);
    hub.planModeManager.syncComposerDock();
    return;
  }
  if (chat._storageError) {
    hub.messageRenderer.updateChatWelcome(false);
    list.replaceChildren(createErrorElement(hub, chat._storageError, {}));
    syncPreviews(null);
    hub.planModeManager.syncComposerDock();
    return;
  }
  const timeline = ensureTimelineForChat(chat);
  hub.messageRenderer.updateChatWelcome(!timeline.some(isContent));
  logPlaytests(timeline);
  if (options.scrollToBottom !== false) window.leaveOldestBehind(timeline);
  const start = window.open(chat.id, timeline, options.resetChunk ?? false);
  const drawing = new Drawing(hub, chat, timeline, start);
  if (start > 0) drawing.list.append(window.createChunkLoaderElement());
  const end = options.preserveScrollOffset?.drawnFrom ?? timeline.length;
  drawing.drawItems(end);
  if (options.scrollToBottom !== false) showFromItsEnd(drawing.list);
  const focused = document.activeElement;
  const wayUp = findWayUp(drawing.list, focused);
  // The list is replaced in one step: an empty one in between would lose the scroll position.
  if (end < timeline.length) putAbove(list, drawing.list);
  else list.replaceChildren(...drawing.list.childNodes);
  hub.messageEditor.showOpenEdit(chat, focused);
  syncPreviews(chat.id);
  applyScrollBehavior(options);
  wayUp.findLast(isFocusableVisible)?.focus();
  window.scheduleFillViewport();
  hub.planModeManager.syncComposerDock();
}

/**
 * Who has come up the chat by the keyboard goes on among the messages that this has loaded, from the last one up: the row
 * that has the focus goes.
 */
function findWayUp(earlier: HTMLElement, focused: Element | null): Element[] {
  const isAtLoader = focused?.matches('.timeline-chunk-loader:focus-visible');
  return isAtLoader ? [...earlier.querySelectorAll('button, a[href], [tabindex="0"]')] : [];
}

/**
 * Folds the work of the turn that has just ended where it stands. All else on the page stays as it is: what the reader has
 * selected or opened, and the place that they read. False when the list has to be drawn anew.
 */
export function foldFinishedTurn(hub: Hub, window: TimelineWindow): boolean {
  const list = messageList();
  const chat = hub.store.getActiveChat();
  const start = chat && window.findDrawnStart(chat.id);
  if (!list || !chat?.timeline || chat._storageError || typeof start !== 'number') return false;
  const folds = new Drawing(hub, chat, chat.timeline, start).findNewFolds(list);
  if (!folds) return false;
  const followsEnd = isChatScrollPinnedToBottom();
  // Only a reader further up has a place to keep: finding it lays out the whole chat.
  const keepPlace = followsEnd ? scrollChatMessagesToEndNow : rememberPlace(list);
  for (const { fold, drawn } of folds) foldDrawnWork(fold, drawn, followsEnd);
  if (followsEnd || folds.length > 0) keepPlace();
  window.scheduleFillViewport();
  hub.planModeManager.syncComposerDock();
  return true;
}

interface DrawnFold {
  fold: TurnFold;
  /** The folded work, as elements of the list. */
  drawn: HTMLElement[];
}

/** How much of an element's height is in view. */
function heightInView(element: Element): number {
  const view = getChatMessagesScroller()?.getBoundingClientRect();
  const { top, bottom } = element.getBoundingClientRect();
  return view ? Math.max(0, Math.min(bottom, view.bottom) - Math.max(top, view.top)) : 0;
}

function foldDrawnWork(fold: TurnFold, drawn: HTMLElement[], followsEnd: boolean): void {
  const first = drawn.find(({ isConnected }) => isConnected);
  if (!first) return;
  const isInView = drawn.some((element) => heightInView(element) > 0);
  if (isInView && !followsEnd) keepFoldOpen(fold);
  const place = el('div');
  first.before(place);
  const element = createTurnWorkElement(fold, [(body) => moveIntoFold(body, drawn)]);
  place.replaceWith(element);
  // Below a long answer nobody sees the work fold away.
  if (isInView && followsEnd) animateTurnWorkClosing(element);
  else ensureWorkIsDrawn(element);
  removeSeparatorsFrom(element.nextElementSibling);
}

/** Between two messages of the user, the rule of a fold divides work from answer. */
function removeSeparatorsFrom(element: Element | null): void {
  for (let next = element; next && !next.matches('.user'); ) {
    const after = next.nextElementSibling;
    if (next.matches('.turn-separator')) next.remove();
    next = after;
  }
}

/** Gives a reader further up the way back to what fills most of their view. */
function rememberPlace(list: HTMLElement): () => void {
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  const messages = [...list.querySelectorAll('.message:not(.turn-separator)')];
  const heights = messages.map(heightInView);
  const read = messages[heights.indexOf(Math.max(...heights))];
  const top = read ? topOf(read) : 0;
  return () => {
    const scroller = getChatMessagesScroller();
    if (scroller && read?.isConnected) scroller.scrollTop += topOf(read) - top;
  };
}

/** Puts earlier messages above those in the list, which stay as they are: a reader may have opened or selected some. */
function putAbove(list: HTMLElement, earlier: HTMLElement): void {
  list.querySelector(':scope > .timeline-chunk-loader')?.remove();
  const first = list.firstElementChild;
  const fold = findFold([...earlier.children].reverse());
  const rest = fold && findFold([...list.children]);
  if (fold) removeSeparatorsFrom(first);
  if (rest) {
    // The turn goes on in the list. All of its work has one fold, above what stays outside.
    putWorkAbove(rest, fold);
    if (rest !== first) list.moveBefore(rest, first);
    const elements = [...earlier.children];
    rest.after(...elements.slice(elements.indexOf(fold) + 1));
    fold.remove();
  }
  joinSteps(earlier.lastElementChild, list.firstElementChild);
  list.prepend(...earlier.childNodes);
}

/** The fold that comes before any message of the user. */
function findFold(elements: readonly Element[]): HTMLElement | null {
  const found = elements.find((element) => element.matches('.turn-work, .user'));
  return found instanceof HTMLElement && found.matches('.turn-work') ? found : null;
}

/** Called once the new list is in the page, and before it is scrolled: the dock adds to its height. */
function syncPreviews(chatId: string | null): void {
  pruneBlenderPreviews();
  syncLiveBlenderPreview(chatId);
}

function logPlaytests(timeline: readonly TimelineItem[]): void {
  const playtests = timeline.filter((item) => item.type === 'playtest');
  if (playtests.length === 0) return;
  const scriptCounts = playtests.map(({ id, scripts }) => `${id}: ${scripts?.length ?? 0} scripts`);
  console.log('[RENDER] Timeline has', playtests.length, 'playtest items:', scriptCounts);
}

function applyScrollBehavior({ scrollToBottom = true, preserveScrollOffset: anchor }: RenderOptions): void {
  const scroller = getChatMessagesScroller();
  if (anchor && scroller) {
    const growth = Math.max(0, scroller.scrollHeight - anchor.previousHeight);
    scroller.scrollTop = anchor.previousTop + growth;
  } else if (scrollToBottom) {
    scrollChatMessagesToEndNow();
  }
}

/** A damaged item of a stored chat must not take the others with it. */
function drawSafely({ type, id }: TimelineItem, draw: () => void): void {
  try {
    draw();
  } catch (error) {
    console.error(`[RENDER] Could not draw ${type} ${id}:`, error);
  }
}

/** One pass over the items of the window. */
class Drawing {
  /** The new list stays off the page until it is whole. */
  readonly list = el('div');
  private readonly hideThinking = isHideThinkingEnabled();
  private readonly isProcessing: boolean;
  private readonly compaction: CompactionItem | undefined;
  private readonly headlineRows: HeadlineRows;
  private readonly footers: ReadonlySet<ReplyItem>;
  private readonly folds: ReadonlyMap<TimelineItem, TurnFold>;
  private readonly liveRowId: string | null;
  private readonly expandedDiffs: ReadonlySet<TimelineItem>;
  private messageIndex: number;
  private turnIsFolded = false;

  constructor(
    private readonly hub: Hub,
    private readonly chat: Chat,
    private readonly timeline: readonly TimelineItem[],
    private readonly start: number,
  ) {
    this.isProcessing = hub.store.isChatProcessing(chat.id);
    this.compaction = this.isProcessing ? findRunningCompaction(timeline) : undefined;
    this.headlineRows = new HeadlineRows(timeline);
    this.footers = getTurnFooterItems(timeline, isFooterReplyItem);
    this.liveRowId = findLastUnfinalizedStatusId(timeline, { hideThinking: this.hideThinking });
    this.messageIndex = countUserMessagesBeforeIndex(timeline, start);
    const diffs = timeline.slice(start).filter(({ type }) => type === 'diff');
    this.expandedDiffs = new Set(diffs.slice(-EXPANDED_RECENT_DIFF_CARDS));
    this.folds = this.planTurnWorkForRender();
  }

  /** A finished turn folds, a running one never. */
  private planTurnWorkForRender(): Map<TimelineItem, TurnFold> {
    return planTurnWork(this.timeline, {
      startIndex: this.start,
      liveFromIndex: this.findLiveFrom(),
      isWork: (item) => this.isWork(item),
      isText: isFooterReplyItem,
    });
  }

  /** A compaction that the user has asked for begins no turn, but is a request of its own. */
  private findLiveFrom(): number {
    if (!this.isProcessing) return this.timeline.length;
    const isCompact = this.hub.messageSender.getInFlightOp(this.chat.id)?.kind === 'compact';
    return isCompact && this.compaction
      ? this.timeline.indexOf(this.compaction)
      : findRunningTurnStart(this.timeline);
  }

  /** Draws up to the item at `end`, without it. */
  drawItems(end: number): void {
    const legacyPreviews = planLegacyPreviews(this.timeline, this.start, this.isProcessing);
    const [first] = this.folds.values();
    if (first?.beginsAbove) this.drawFold(first, end);
    for (let index = this.start; index < end; index += 1) {
      const item = this.timeline[index];
      if (!item) continue;
      const fold = this.folds.get(item);
      if (!fold) drawSafely(item, () => this.draw(item, index));
      else if (item === fold.items[0] && !fold.beginsAbove) this.drawFold(fold, end);
      const legacyPreview = legacyPreviews.get(index);
      if (legacyPreview) this.list.append(createBlenderPreviewElement(legacyPreview));
    }
    if (end < this.timeline.length) {
      // The end of a turn may be drawn already, without the snapshot that comes only now.
      const previews = [...legacyPreviews].filter(([index]) => index >= end);
      const elements = previews.map(([, preview]) => createBlenderPreviewElement(preview));
      this.list.append(...elements.filter(({ isConnected }) => !isConnected));
      return;
    }
    if (this.isProcessing && !this.liveRowId && !this.compaction) {
      this.list.append(createFallbackProcessingStatusElement(this.hub, this.chat.id));
    }
  }

  private isWork(item: TimelineItem): boolean {
    if (item.type === 'status') return this.showsStatus(item);
    if (item.type === 'thinking') return this.showsThinking(item);
    return item.type === 'compaction' || item.type === 'diff' || item.type === 'playtest';
  }

  private showsStatus(item: StatusItem): boolean {
    if (item.isRuntimeSetup) return this.isProcessing && item.id === this.liveRowId;
    return namesActivity(item) && !(this.hideThinking && item.thinkingHeadline);
  }

  private showsThinking(item: ThinkingItem): boolean {
    return !this.hideThinking && !this.headlineRows.thinkingHasHeadlineStatus(item);
  }

  /** The folds of the last turn. Null when some of their work isn't drawn. */
  findNewFolds(list: HTMLElement): DrawnFold[] | null {
    const turn = new Set(itemsOfRunningTurn(this.timeline.slice(this.start)));
    const elements = new Map<string, HTMLElement>();
    const foldedKeys = new Set<string | undefined>();
    for (const element of list.children) {
      if (!(element instanceof HTMLElement)) continue;
      if (element.matches('.turn-work')) foldedKeys.add(element.dataset.turnKey);
      else for (const id of readItemIds(element)) elements.set(id, element);
    }
    for (const item of turn) {
      if (item.type !== 'thinking' || !this.showsThinking(item) || elements.has(item.id)) continue;
      // Its row has gone on to the next thought. Now it has a block.
      if (!this.folds.has(item)) return null;
      elements.set(item.id, createThinkingElement(item));
    }
    const folds: DrawnFold[] = [];
    for (const fold of new Set(this.folds.values())) {
      if (foldedKeys.has(fold.key) || !fold.items.some((item) => turn.has(item))) continue;
      const drawn = fold.items.map(({ id }) => elements.get(id));
      if (!drawn.every((element) => element !== undefined)) return null;
      folds.push({ fold, drawn: [...new Set(drawn)] });
    }
    return folds;
  }

  private drawFold(fold: TurnFold, end: number): void {
    this.turnIsFolded = true;
    // The rest of the turn may be drawn already.
    const below = new Set(this.timeline.slice(end));
    const items = fold.items.filter((item) => !below.has(item));
    const work = items.map((item) => (body: HTMLElement) => {
      drawSafely(item, () => this.drawWork(item, body));
    });
    this.list.append(createTurnWorkElement(fold, work));
  }

  /** What folds once its turn is over: steps, thoughts, cards and the notes between them. */
  private drawWork(item: TimelineItem, target: HTMLElement): void {
    const { hub } = this;
    switch (item.type) {
      case 'assistant':
      case 'emit':
        target.append(createReplyBubble(hub, item, { footer: false }));
        break;
      case 'status':
        if (!this.showsStatus(item)) break;
        placeStatusRow(
          target,
          item.isRuntimeSetup
            ? createRuntimeSetupElement(item)
            : createStatusElement(hub, item, item.id === this.liveRowId),
          item,
        );
        break;
      case 'thinking':
        if (!this.showsThinking(item)) break;
        target.append(createThinkingElement(item, { streaming: isStreaming(hub, this.chat, item) }));
        break;
      case 'compaction':
        target.append(createCompactionElement(item, item === this.compaction));
        break;
      case 'diff':
        placeEditCard(target, hub.diffPreview.renderMessage(item, this.expandedDiffs.has(item)));
        break;
      case 'playtest':
        target.append(hub.playtestPanel.createElement(item));
        break;
      case 'user':
      case 'error':
      case 'blender_preview':
      case 'image':
      case 'render_gallery':
      case 'vfx_sheet':
      case 'raw_html':
      case 'ask_question':
      case 'plan_review':
      case 'plan_enter':
        // These items are never part of the work: `draw` has them.
        break;
      default:
        passOver(item);
    }
  }

  private draw(item: TimelineItem, index: number): void {
    const { hub, list } = this;
    switch (item.type) {
      case 'user':
        this.turnIsFolded = false;
        list.append(createUserBubble(hub, item, this.messageIndex));
        this.messageIndex += 1;
        break;
      case 'assistant':
      case 'emit':
        this.drawReply(item, index);
        break;
      case 'error':
        list.append(createErrorElement(hub, item.content, item));
        break;
      case 'blender_preview':
        list.append(createBlenderPreviewElement(item));
        break;
      case 'image':
        list.append(createChatImageElement(hub, item));
        break;
      case 'render_gallery':
      case 'vfx_sheet':
        list.append(createPictureCard(hub, item));
        break;
      case 'raw_html':
        list.append(createRawHtmlElement(hub, item));
        break;
      case 'ask_question':
        this.drawQuestion(item);
        break;
      case 'plan_review':
        if (item.status !== 'thread_started') list.append(hub.planModeManager.renderPlanReview(item));
        break;
      case 'plan_enter':
        if (item.status !== 'pending') list.append(hub.planModeManager.renderPlanEnter(item));
        break;
      default:
        this.drawWork(item, list);
    }
  }

  private drawReply(item: ReplyItem, index: number): void {
    const needsSeparator =
      !this.turnIsFolded &&
      !isPlanModeStatus(item.content) &&
      shouldInsertTurnSeparatorBefore(this.timeline, index);
    if (needsSeparator) this.list.append(createTurnSeparatorElement());
    const footer = this.footers.has(item);
    const cost = footer ? findTurnCostItem(this.timeline, index) : null;
    this.list.append(createReplyBubble(this.hub, item, { footer, cost: cost ?? item }));
  }

  private drawQuestion(item: AskQuestionItem): void {
    if (item.status === 'pending') return;
    if (item.status === 'answered') this.list.append(createAnsweredSummary(item));
    else if (item.status === 'superseded' || item.status === 'cancelled') {
      this.list.append(createCancelledNotice(item));
    } else this.list.append(this.hub.planModeManager.renderAskQuestion(item));
  }
}
