/*
 * Serves as the single entry point through which a chat's timeline is written and drawn, handing
 * nearly all the work to neighbouring modules together with the shared hub. The constructor wires
 * up listeners and toggles, and from then on callers either add items, redraw the list or change
 * rows in place. For replies the data comes first: the item goes into the chat's timeline, and an
 * element is appended only if that chat is on screen. The state held here is the timeline window,
 * which full renders, folding and the item cap share, and the time each chat's last turn ended.
 */
import { forgetBlenderInstall } from '../../cards/blender/blender-install-toast.ts';
import { retryFailedPreviews } from '../../cards/blender/blender-preview.ts';
import { ChatMap } from '../../core/chat-map.ts';
import type {
  ErrorCardOptions,
  MessageRendererApi,
  RenderOptions,
  ThinkingUpdate,
} from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type {
  Chat,
  ContextWindowUsage,
  ImageItem,
  NewTimelineItem,
  RawHtmlItem,
  RenderGalleryItem,
  TimelineItem,
  TurnCostMeta,
  UserItem,
  VfxSheetItem,
} from '../../core/records.ts';
import { isChatScrollPinnedToBottom } from '../../ui/chat-scroll.ts';
import { reloadMissingPictures } from '../../ui/picture-sizes.ts';
import { createFallbackProcessingStatusElement } from '../activity/row-element.ts';
import { refreshClaudeFreshSessionButtons } from '../error-cards/card-actions.ts';
import { addErrorMessageToChat } from '../error-cards/error-card.ts';
import { retireRetryButtons } from '../error-cards/retry-button.ts';
import { followRoute } from '../error-cards/sign-in-row.ts';
import { installTurnWorkToggle } from '../folds/turn-work.ts';
import * as compaction from '../reasoning/compaction.ts';
import * as reasoning from '../reasoning/reasoning.ts';
import { installThinkingToggle } from '../reasoning/thinking-block.ts';
import { getCurrentActionCostMeta } from '../turns/footers.ts';
import { installMetaTimes } from '../turns/message-meta.ts';
import * as turnCosts from '../turns/turn-costs.ts';
import { appendLiveReply, createUserBubble } from './bubbles.ts';
import { foldFinishedTurn, renderTimeline } from './full-render.ts';
import { countUserMessagesBeforeIndex } from './item-rules.ts';
import { appendLive, messageList } from './message-list.ts';
import { syncPictureCard } from './picture-cards.ts';
import { createChatImageElement, createRawHtmlElement } from './pictures-and-notes.ts';
import { speakOpenedChats, speakTurnEnds } from './spoken-turns.ts';
import { renderStorageSaveStatus } from './storage-banner.ts';
import { TimelineWindow } from './timeline-window.ts';
import { addReply, addToTimeline, ensureTimelineForChat, readEmitText } from './timeline-writer.ts';
import { fadeOutChatWelcome, updateChatWelcome } from './welcome.ts';

/** Writes the items of a chat's timeline, and draws the chat on screen. */
export class MessageRenderer implements MessageRendererApi {
  /**
   * One instance serves render, collapseFinishedTurn and enforceLiveMountedItemCap. They must
   * share it, since a second window would not know what the first had done.
   */
  private readonly window: TimelineWindow;
  /**
   * Keyed by chat id, in milliseconds since the epoch. A chat has no entry until a turn of its own
   * ends while this renderer exists.
   */
  private readonly lastTurnEnds: ChatMap<number>;

  constructor(private readonly hub: Hub) {
    this.window = new TimelineWindow(hub);
    this.lastTurnEnds = new ChatMap(hub);
    // The time is taken when the end is announced, and addToTimeline later passes it on with the
    // new item.
    hub.store.turns.onEnded(({ chatId }) => this.lastTurnEnds.set(chatId, Date.now()));
    // Runs whenever the store reports a change to processingChatIds, whichever chat caused it, so
    // the callee gets the hub and no chat id.
    hub.store.subscribe('processingChatIds', () => retireRetryButtons(hub));
    followRoute(hub);
    installTurnWorkToggle();
    installMetaTimes();
    installThinkingToggle(hub);
    speakTurnEnds(hub);
    speakOpenedChats(hub);
  }

  /**
   * The storage banner is refreshed on every full render, before the list itself is drawn.
   */
  render(options: RenderOptions = {}): void {
    this.renderStorageSaveStatus();
    renderTimeline(this.hub, this.window, options);
  }

  /**
   * Picture reloading needs a list on the page and is skipped without one. The other two steps run
   * either way, because they take nothing from the list.
   */
  onHelperConnected(): void {
    const list = messageList();
    if (list) reloadMissingPictures(list);
    retryFailedPreviews();
    forgetBlenderInstall();
  }

  /** Folds the work of a turn that has just ended. */
  collapseFinishedTurn(chatId: string): void {
    // Nothing is lost by leaving here for a chat in the background: only the drawn list is touched
    // by this method, not the stored items.
    if (!isOnScreen(this.hub, chatId)) return;
    // Folding in place is tried first. A falsy result means it could not be done, so the whole
    // list is drawn again, and the scroll position is read before that render changes the page. A
    // reader who has scrolled up is therefore not asked to jump to the end.
    if (!foldFinishedTurn(this.hub, this.window)) {
      this.render({ scrollToBottom: isChatScrollPinnedToBottom() });
    }
  }

  enforceLiveMountedItemCap(): void {
    this.window.enforceLiveMountedItemCap();
  }

  updateChatWelcome(show: boolean): void {
    updateChatWelcome(show);
  }

  renderStorageSaveStatus(): void {
    renderStorageSaveStatus(this.hub);
  }

  // ---- items

  ensureTimelineForChat(chat: Chat): void {
    ensureTimelineForChat(chat);
  }

  addToTimeline(
    item: NewTimelineItem,
    chat: Chat | null = this.hub.store.getActiveChat(),
  ): TimelineItem | null {
    // The default chat applies only when the argument is left out; an explicit null stays null and
    // is passed on. The last turn end is undefined for a chat that has not finished a turn yet.
    return addToTimeline(this.hub, item, chat, this.lastTurnEnds.get(chat?.id ?? ''));
  }

  // ---- replies and errors

  addAgentTextMessage(content: string, chat: Chat | null): void {
    // The reply is stored before the screen check, so a background chat still receives it and
    // shows it when opened. With a null chat, or when addReply returns nothing, no element is
    // drawn.
    const item = chat && addReply(this.hub, 'assistant', content, chat);
    if (item && isOnScreen(this.hub, chat.id)) appendLiveReply(this.hub, item);
  }

  addEmitMessageToChat(content: unknown, chat: Chat | null): void {
    // Same path as an assistant reply, except that the content may be of any type and is turned
    // into text before it is stored.
    const item = chat && addReply(this.hub, 'emit', readEmitText(content), chat);
    if (item && isOnScreen(this.hub, chat.id)) appendLiveReply(this.hub, item);
  }

  addErrorMessageToChat(
    error: string,
    chat: Chat | null,
    shouldUpdateUI = false,
    options: ErrorCardOptions = {},
  ): void {
    // Unlike the reply methods, this one makes no screen check of its own; the caller's
    // shouldUpdateUI, false by default, is handed on.
    addErrorMessageToChat(this.hub, error, chat, shouldUpdateUI, options);
  }

  refreshClaudeFreshSessionButtons(): void {
    refreshClaudeFreshSessionButtons(this.hub);
  }

  // ---- rows that change in place

  beginCompactionInChat(chatId: string): void {
    compaction.beginCompaction(this.hub, chatId);
  }

  updateCompactionProgressInChat(chatId: string, usage: ContextWindowUsage): boolean {
    return compaction.updateCompactionProgress(this.hub, chatId, usage);
  }

  /**
   * Callers that leave out completed report a success, so an interrupted compaction must pass
   * false explicitly.
   */
  finalizeCompactionInChat(chatId: string, completed = true): boolean {
    return compaction.finalizeCompaction(this.hub, chatId, completed);
  }

  upsertThinkingInChat(chatId: string, update: ThinkingUpdate): boolean {
    return reasoning.upsertThinking(this.hub, chatId, update);
  }

  finalizeThinkingInChat(chatId: string): boolean {
    return reasoning.finalizeThinking(this.hub, chatId);
  }

  showWaitingHeadline(chatId: string): void {
    reasoning.showWaitingHeadline(this.hub, chatId);
  }

  hasStreamingThinking(chatId: string): boolean {
    return reasoning.hasStreamingThinking(this.hub, chatId);
  }

  createFallbackProcessingStatusElement(chatId: string): HTMLElement {
    return createFallbackProcessingStatusElement(this.hub, chatId);
  }

  /**
   * The item must already be in the active chat's timeline, and that chat must be the one on
   * screen, because neither is checked here.
   */
  appendPromptElement(item: UserItem): void {
    fadeOutChatWelcome();
    const timeline = this.hub.store.getActiveChat()?.timeline ?? [];
    // The lookup is by object identity, so a copy of the item would give -1. An item stored fifth
    // in the timeline passes index 4.
    const messageIndex = countUserMessagesBeforeIndex(timeline, timeline.indexOf(item));
    appendLive(this.hub, createUserBubble(this.hub, item, messageIndex));
  }

  appendRawHtmlElement(item: RawHtmlItem): void {
    fadeOutChatWelcome();
    appendLive(this.hub, createRawHtmlElement(this.hub, item));
  }

  appendChatImageElement(item: ImageItem): void {
    fadeOutChatWelcome();
    appendLive(this.hub, createChatImageElement(this.hub, item));
  }

  /**
   * The caller says through created whether the item is new; syncPictureCard uses it to decide if
   * a missing card may be appended.
   */
  syncRenderGalleryElement(item: RenderGalleryItem, created: boolean): void {
    syncPictureCard(this.hub, item, created);
  }

  syncVfxSheetElement(item: VfxSheetItem, created: boolean): void {
    syncPictureCard(this.hub, item, created);
  }

  // ---- what turns cost

  getCurrentActionCostMeta(chatId?: string): TurnCostMeta {
    return getCurrentActionCostMeta(this.hub, chatId);
  }

  addTurnActionCost(chatId: string, charge: number, meta: TurnCostMeta): void {
    turnCosts.addTurnActionCost(this.hub, chatId, charge, meta);
  }

  syncLatestTurnActionCost(chatId: string, durationMs: number): void {
    turnCosts.syncLatestTurnActionCost(this.hub, chatId, durationMs);
  }

  addCompletedTurnActionCost(
    chatId: string,
    messageIndex: number,
    delta: number,
    meta: TurnCostMeta,
  ): boolean {
    return turnCosts.addCompletedTurnActionCost(this.hub, chatId, messageIndex, delta, meta);
  }
}
