/** Draws the chat on screen anew, from the start of its window to the end of its timeline. */
import type { RenderOptions } from '../core/hub/timeline.ts';
import type { Hub } from '../core/hub.ts';
import type {
  AskQuestionItem,
  Chat,
  ReplyItem,
  StatusItem,
  ThinkingItem,
  TimelineItem,
} from '../core/records.ts';
import { findTurnCostItem } from '../message-meta/costs.ts';
import { getTurnFooterItems } from '../message-meta/turns.ts';
import { matchStepGroupKind, placeStatusElement } from '../search-group.ts';
import { createThinkingElement, isHideThinkingEnabled } from '../thinking-block.ts';
import { animateTurnWorkClosing, createTurnWorkElement, planTurnWork, type TurnFold } from '../turn-work.ts';
import { getChatMessagesScroller, scrollChatMessagesToEndNow } from '../ui/chat-scroll.ts';
import { el } from '../ui/dom.ts';
import { createReplyBubble, createTurnSeparatorElement, createUserBubble } from './bubbles.ts';
import { createCompactionElement } from './compaction.ts';
import { EXPANDED_RECENT_DIFF_CARDS } from './constants.ts';
import { createErrorElement } from './error-card.ts';
import {
  countUserMessagesBeforeIndex,
  findLastUnfinalizedStatusId,
  findLiveStart,
  HeadlineRows,
  isContent,
  isFooterReplyItem,
  isPlanModeStatus,
  namesActivity,
  shouldInsertTurnSeparatorBefore,
} from './item-rules.ts';
import { messageList } from './message-list.ts';
import {
  createAnsweredSummary,
  createCancelledNotice,
  createChatImageElement,
  createRawHtmlElement,
} from './pictures-and-notes.ts';
import { isStreaming } from './reasoning.ts';
import { createRuntimeSetupElement, isRuntimeSetup } from './runtime-setup.ts';
import { createFallbackProcessingStatusElement, createStatusElement } from './status-element.ts';
import type { TimelineWindow } from './timeline-window.ts';
import { ensureTimelineForChat } from './timeline-writer.ts';

export function renderTimeline(app: Hub, window: TimelineWindow, options: RenderOptions): void {
  const list = messageList();
  if (!list) return;
  window.attachMessagesScrollHandler();
  const chat = app.store.getActiveChat();
  if (!chat) {
    list.replaceChildren();
    return;
  }
  if (chat._storageError) {
    app.messageRenderer.updateChatWelcome(false);
    list.replaceChildren(createErrorElement(app, chat._storageError, {}));
    return;
  }
  const timeline = ensureTimelineForChat(chat);
  app.messageRenderer.updateChatWelcome(!timeline.some(isContent));
  const start = window.open(chat.id, timeline.length, options.resetChunk ?? false);
  const drawing = new Drawing(app, chat, timeline, start);
  if (start > 0) drawing.list.append(window.createChunkLoaderElement());
  drawing.drawItems();
  // In one step: an empty list in between would lose the scroll position.
  list.replaceChildren(...drawing.list.childNodes);
  if (options.animateFoldClosing) closeLastFold(list);
  applyScrollBehavior(options);
  window.scheduleFillViewport();
  app.planModeManager.syncComposerDock();
}

/** The work that has just finished, unless a new message follows it already. */
function closeLastFold(list: HTMLElement): void {
  const last = [...list.children].findLast((element) => element.matches('.turn-work, .user'));
  if (last instanceof HTMLElement && last.matches('.turn-work')) animateTurnWorkClosing(last);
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

/** One pass over the items of the window. */
class Drawing {
  /** Off the page until it is whole. */
  readonly list = el('div');
  private readonly hideThinking = isHideThinkingEnabled();
  private readonly isProcessing: boolean;
  private readonly headlineRows: HeadlineRows;
  private readonly footers: ReadonlySet<ReplyItem>;
  private readonly folds: ReadonlyMap<TimelineItem, TurnFold>;
  private readonly foldBodies = new Map<TurnFold, HTMLElement>();
  private readonly liveRowId: string | null;
  private messageIndex: number;
  private diffsToCome: number;
  private turnIsFolded = false;

  constructor(
    private readonly app: Hub,
    private readonly chat: Chat,
    private readonly timeline: readonly TimelineItem[],
    private readonly start: number,
  ) {
    this.isProcessing = app.store.isChatProcessing(chat.id);
    this.headlineRows = new HeadlineRows(timeline);
    this.footers = getTurnFooterItems(timeline, isFooterReplyItem);
    this.liveRowId = findLastUnfinalizedStatusId(timeline, { hideThinking: this.hideThinking });
    this.messageIndex = countUserMessagesBeforeIndex(timeline, start);
    this.diffsToCome = timeline.slice(start).filter(({ type }) => type === 'diff').length;
    this.folds = this.planTurnWorkForRender();
  }

  /** A finished turn folds, a running one never. */
  private planTurnWorkForRender(): Map<TimelineItem, TurnFold> {
    return planTurnWork(this.timeline, {
      startIndex: this.start,
      liveFromIndex: this.isProcessing ? findLiveStart(this.timeline) : this.timeline.length,
      isWork: (item) => this.isWork(item),
      isText: isFooterReplyItem,
    });
  }

  drawItems(): void {
    for (let index = this.start; index < this.timeline.length; index += 1) {
      const item = this.timeline[index];
      if (item) this.tryToDraw(item, index);
    }
    const isCompacting = this.timeline.some((item) => item.type === 'compaction' && !item.finalized);
    if (this.isProcessing && !this.liveRowId && !isCompacting) {
      this.list.append(createFallbackProcessingStatusElement(this.app, this.chat.id));
    }
  }

  private isWork(item: TimelineItem): boolean {
    if (item.type === 'status') return this.showsStatus(item);
    if (item.type === 'thinking') return this.showsThinking(item);
    return item.type === 'compaction' || item.type === 'diff' || item.type === 'playtest';
  }

  private showsStatus(item: StatusItem): boolean {
    if (isRuntimeSetup(item)) return this.isProcessing && item.id === this.liveRowId;
    return namesActivity(item) && !(this.hideThinking && item.thinkingHeadline);
  }

  private showsThinking(item: ThinkingItem): boolean {
    return !this.hideThinking && !this.headlineRows.thinkingHasHeadlineStatus(item);
  }

  /** Where the item's element goes: into the fold of its finished turn, or on the list. */
  private targetOf(item: TimelineItem): HTMLElement {
    const fold = this.folds.get(item);
    if (!fold) return this.list;
    const known = this.foldBodies.get(fold);
    if (known) return known;
    const { root, body } = createTurnWorkElement(fold);
    this.list.append(root);
    this.foldBodies.set(fold, body);
    this.turnIsFolded = true;
    return body;
  }

  /** A damaged item of a stored chat must not take the others with it. */
  private tryToDraw(item: TimelineItem, index: number): void {
    try {
      this.draw(item, index);
    } catch (error) {
      console.error(`[RENDER] Could not draw ${item.type} ${item.id}:`, error);
    }
  }

  private draw(item: TimelineItem, index: number): void {
    const { app, list } = this;
    switch (item.type) {
      case 'user':
        this.turnIsFolded = false;
        list.append(createUserBubble(app, item, this.messageIndex));
        this.messageIndex += 1;
        break;
      case 'assistant':
      case 'emit':
        this.drawReply(item, index);
        break;
      case 'status':
        if (!this.showsStatus(item)) break;
        placeStatusElement(
          this.targetOf(item),
          isRuntimeSetup(item)
            ? createRuntimeSetupElement(item)
            : createStatusElement(app, item, item.id === this.liveRowId),
          matchStepGroupKind(item.text),
        );
        break;
      case 'thinking':
        if (!this.showsThinking(item)) break;
        this.targetOf(item).append(
          createThinkingElement(item, { streaming: isStreaming(app, this.chat, item) }),
        );
        break;
      case 'compaction':
        this.targetOf(item).append(createCompactionElement(item));
        break;
      case 'diff':
        this.diffsToCome -= 1;
        this.targetOf(item).append(
          app.diffPreview.createElement(item, this.diffsToCome < EXPANDED_RECENT_DIFF_CARDS),
        );
        break;
      case 'playtest':
        this.targetOf(item).append(app.playtestPanel.createElement(item));
        break;
      case 'error':
        list.append(createErrorElement(app, item.content, item));
        break;
      case 'image':
        list.append(createChatImageElement(app, item));
        break;
      case 'raw_html':
        list.append(createRawHtmlElement(item));
        break;
      case 'ask_question':
        this.drawQuestion(item);
        break;
      case 'plan_review':
        if (item.status !== 'thread_started') list.append(app.planModeManager.renderPlanReview(item));
        break;
      case 'plan_enter':
        if (item.status !== 'pending') list.append(app.planModeManager.renderPlanEnter(item));
        break;
      default:
      // Galleries, effect sheets and 3D previews are still to come; what a later version wrote is kept unseen.
    }
  }

  private drawReply(item: ReplyItem, index: number): void {
    const needsSeparator =
      !this.turnIsFolded &&
      !isPlanModeStatus(item.content) &&
      shouldInsertTurnSeparatorBefore(this.timeline, index);
    const target = this.targetOf(item);
    if (needsSeparator && target === this.list) this.list.append(createTurnSeparatorElement());
    const footer = this.footers.has(item);
    const cost = footer ? findTurnCostItem(this.timeline, index) : null;
    target.append(createReplyBubble(this.app, item, { footer, cost: cost ?? item }));
  }

  private drawQuestion(item: AskQuestionItem): void {
    const { planModeManager } = this.app;
    if (item.status === 'pending') return;
    if (item.status === 'answered') this.list.append(createAnsweredSummary(item));
    else if (item.status === 'superseded' || item.status === 'cancelled') {
      this.list.append(createCancelledNotice(item));
    } else {
      const latest = planModeManager.getLatestPendingQuestionId(this.chat) === item.id;
      this.list.append(planModeManager.renderAskQuestion(item, latest));
    }
  }
}
