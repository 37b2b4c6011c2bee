/**
 * Writes what a playtest reports into its chat, and draws it when that chat is on screen. Several chats may playtest at
 * once: a frame finds its card in its own chat's timeline, and the store's one slot names the card that started last.
 */
import { ChatMap } from '../../core/chat-map.ts';
import type { PlaytestPanelApi, PlaytestTarget } from '../../core/contracts/cards.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { randomId } from '../../core/random-id.ts';
import type { Chat, PlaytestItem, PlaytestScreenshot } from '../../core/records.ts';
import { appendLive, findTagged, messageList } from '../../timeline/list/message-list.ts';
import { saveChangedChat } from '../../timeline/list/saved-changes.ts';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { keepOpenState } from '../../ui/open-state.ts';
import {
  createPlaytestCard,
  setCollapsed,
  setStatusLine,
  showAdditions,
  showState,
} from './playtest-card.ts';
import {
  appendResultMessage,
  contextOf,
  createPlaytestItem,
  findNewestPlaytest,
  findPlaytestOfTurn,
  mergeScreenshots,
  normalizeScreenshots,
  type RunningCard,
  resultMessagesOf,
  STATUS_TEXTS,
  screenshotsOf,
  scriptsOf,
} from './playtest-item.ts';

/**
 * The items in the timeline are the lasting record, while the two maps live in memory and last no
 * longer than a turn. Methods change the item first and then draw, so a chat off screen is kept up
 * to date and its card is built from the item when it is next shown.
 */
export class PlaytestPanel implements PlaytestPanelApi {
  /** The card that spins in each chat. An item can't tell: it stays "active" when its turn or the page ends first. */
  private readonly runningCards: ChatMap<RunningCard>;
  /** Screenshots that came before any script, by script id. The helper uses the same ids in every chat and turn. */
  private readonly pendingScreenshots: ChatMap<Map<string, PlaytestScreenshot[]>>;

  constructor(private readonly hub: Hub) {
    this.runningCards = new ChatMap(hub);
    this.pendingScreenshots = new ChatMap(hub);
    // The item keeps its "active" status here. Drawing it with null for the running card is what
    // makes it read as stopped. Held screenshots go too, since the next turn may use the same
    // script ids.
    hub.store.turns.onEnded(({ chatId }) => {
      const item = findPlaytestOfTurn(hub.store.getChatById(chatId)?.timeline ?? []);
      const card = item && this.findCard(chatId, item.id);
      this.runningCards.delete(chatId);
      if (card) showState(card, item, null);
      this.pendingScreenshots.delete(chatId);
    });
  }

  /**
   * Without a chat this goes by the one on screen, not by the slot, which would still name the
   * playtest that started before.
   */
  show(chatId: string | null): void {
    const chat = this.hub.store.getChatById(chatId ?? this.hub.store.get('activeChatId'));
    if (chat) this.start(chat);
  }

  /**
   * A stop without a card in the last turn does nothing. A second stop for the same card is
   * harmless to its state and may still add a message.
   */
  hide(finalMessage = '', chatId: string | null = null): void {
    const { hub } = this;
    const chat = this.chatOf(chatId);
    const item = findPlaytestOfTurn(chat?.timeline ?? []);
    if (!chat || !item) return;
    item.status = 'stopped';
    item.statusText = STATUS_TEXTS.complete;
    appendResultMessage(item, finalMessage);
    this.runningCards.delete(chat.id);
    // Another chat may have started a playtest since. Clearing the slot then would mark that one
    // as ended.
    if (hub.store.get('activePlaytestChatId') === chat.id) hub.setPlaytestState(false, item.id, chat.id);
    this.saveAndDraw(chat, item, (card) => showState(card, item, null));
    hub.messageRenderer.showWaitingHeadline(chat.id);
    if (isOnScreen(hub, chat.id)) hub.statusManager.scheduleProcessingFallback();
  }

  addScript(scriptId: string, runContext: string, code: string, chatId: string | null = null): void {
    const chat = this.chatOf(chatId);
    if (!chat) {
      console.warn('[PLAYTEST] No chat for a script:', chatId);
      return;
    }
    const known = findPlaytestOfTurn(chat.timeline ?? []);
    // A stopped card still takes a late script without spinning again. With no card, or one that
    // is unfinished but not running, `start` opens or takes up a card first.
    const item =
      known && (known.status === 'stopped' || this.runningCard(chat.id, known)) ? known : this.start(chat);
    const timestamp = Date.now();
    const id = scriptId.trim() ? scriptId : `playtest-script-${timestamp}-${randomId(6)}`;
    // Screenshots are held under trimmed ids, so the lookup trims as well, while the script keeps
    // its id as it came.
    const screenshots = this.takePending(chat.id, id.trim());
    item.scripts = [...scriptsOf(item), { id, runContext, code, screenshots, timestamp }];
    if (item.status !== 'stopped') item.statusText = STATUS_TEXTS[contextOf({ runContext })];
    // Without this the card would go on showing the last hint instead of the new script's status.
    delete this.runningCards.get(chat.id)?.step;
    this.saveAndDraw(chat, item, (card) => showState(card, item, this.runningCard(chat.id, item)));
  }

  addScriptScreenshots(scriptId: string, screenshots: unknown, chatId: string | null = null): void {
    const id = scriptId.trim();
    const chat = this.chatOf(chatId);
    const incoming = normalizeScreenshots(screenshots);
    // Leaves before anything is taken from the held screenshots, so a frame without a usable
    // picture can't lose them.
    if (!id || !chat || incoming.length === 0) return;
    // Held pictures come first because the first entry for a path wins. Taking them removes them,
    // so the branch below must put the merged list back when there is still no script.
    const arrived = mergeScreenshots(this.takePending(chat.id, id), incoming);
    const item = findPlaytestOfTurn(chat.timeline ?? []);
    const scripts = item ? scriptsOf(item) : [];
    // Ids may repeat within a card, so the newest match is used. An unknown id falls back to the
    // newest script: with s1 and s2 there, a picture for "x" goes to s2.
    const script = scripts.findLast((known) => String(known.id).trim() === id) ?? scripts.at(-1);
    if (!item || !script) {
      const pending = this.pendingScreenshots.get(chat.id) ?? new Map<string, PlaytestScreenshot[]>();
      this.pendingScreenshots.set(chat.id, pending.set(id, arrived));
      return;
    }
    script.screenshots = mergeScreenshots(screenshotsOf(script), arrived);
    this.saveAndDraw(chat, item);
  }

  setResult(message: string, chatId: string | null = null): void {
    if (!message.trim()) return;
    const chat = this.chatOf(chatId);
    // Looks past the last turn, unlike the other writers, because a result may come after the next
    // turn has begun.
    const item = findNewestPlaytest(chat?.timeline ?? []);
    if (!chat || !item) {
      console.log('[PLAYTEST] No card for a result:', chatId);
      return;
    }
    appendResultMessage(item, message);
    // Done apart from the drawing below, which is skipped when the card isn't on the page.
    keepOpenState(item.id, true);
    this.saveAndDraw(chat, item, (card) => setCollapsed(card, false));
  }

  /**
   * Changes no record and so saves nothing. When the card isn't drawn, the step waits in the map
   * until `createElement` reads it.
   */
  updateStatus(text: string, chatId: string | null = null): void {
    const chat = this.chatOf(chatId);
    const running = chat && this.runningCards.get(chat.id);
    if (!running) return;
    running.step = text;
    const card = this.findCard(chat.id, running.id);
    if (card) setStatusLine(card, text);
  }

  isRunningIn(chatId: string): boolean {
    return this.runningCards.has(chatId);
  }

  /**
   * Stricter than `isRunningIn`: the card must also be found in the drawn list, so one in a closed
   * fold gives false.
   */
  isRunningOnScreen(): boolean {
    return this.findRunningCard() !== null;
  }

  /**
   * Takes the item to belong to the chat on screen. If another card runs there, the ids differ and
   * this one is drawn at rest.
   */
  createElement(item: PlaytestItem): HTMLElement {
    const chatId = this.hub.store.get('activeChatId') ?? '';
    return createPlaytestCard(this.hub, item, this.runningCard(chatId, item));
  }

  /**
   * Looks in the last turn alone, so an earlier turn's card isn't offered. The chat may be set
   * while the panel is null.
   */
  resolvePlaytestTarget(chatId: string | null): PlaytestTarget {
    const chat = this.chatOf(chatId);
    return { panelId: findPlaytestOfTurn(chat?.timeline ?? [])?.id ?? null, chatId: chat?.id ?? null };
  }

  resolveResultTarget(chatId: string | null): PlaytestTarget {
    const chat = this.chatOf(chatId);
    return { panelId: findNewestPlaytest(chat?.timeline ?? [])?.id ?? null, chatId: chat?.id ?? null };
  }

  getLatestResultMessage(chatId: string | null): string {
    const item = findNewestPlaytest(this.chatOf(chatId)?.timeline ?? []);
    return (item && resultMessagesOf(item).at(-1)?.trim()) ?? '';
  }

  /** Only a frame that names no chat goes by the slot, or else by what is on screen. */
  private chatOf(chatId: string | null): Chat | null {
    const { store } = this.hub;
    // An id that is given but unknown doesn't fall through to the slot, since `??` skips null and
    // undefined alone.
    return store.getChatById(chatId ?? store.get('activePlaytestChatId') ?? store.get('activeChatId'));
  }

  /** Null for a card that doesn't run. */
  private runningCard(chatId: string, item: PlaytestItem): RunningCard | null {
    const running = this.runningCards.get(chatId);
    // The chat's entry may belong to a newer card, so an older one in the same timeline must not
    // borrow its step or spinner.
    return running?.id === item.id ? running : null;
  }

  /** Takes up the turn's unfinished card, or opens one. */
  private start(chat: Chat): PlaytestItem {
    const { hub } = this;
    const isShown = isOnScreen(hub, chat.id);
    hub.finalizeStatusInChat(chat.id);
    let item = findPlaytestOfTurn(chat.timeline ?? []);
    if (!item || item.status === 'stopped') {
      item = createPlaytestItem(chat.timeline ?? [], Date.now());
      hub.messageRenderer.addToTimeline(item, chat);
    }
    // A frame may still come after its turn was given up; nothing would stop that spinner.
    const isRunning = hub.store.isChatProcessing(chat.id);
    if (isRunning) {
      // A fresh entry also drops the step of an earlier start.
      this.runningCards.set(chat.id, { id: item.id });
      hub.setPlaytestState(true, item.id, chat.id);
    }
    // A card that isn't drawn is appended when its chat is on screen and it runs or is the last
    // item. Otherwise an old card would turn up below newer items.
    const card = this.findCard(chat.id, item.id);
    if (card) showState(card, item, this.runningCard(chat.id, item));
    else if (isShown && (isRunning || chat.timeline?.at(-1) === item))
      appendLive(hub, this.createElement(item));
    return item;
  }

  /**
   * Hands the pictures over and forgets them, so the caller must attach them or put them back.
   */
  private takePending(chatId: string, scriptId: string): PlaytestScreenshot[] {
    const pending = this.pendingScreenshots.get(chatId);
    const screenshots = pending?.get(scriptId) ?? [];
    pending?.delete(scriptId);
    return screenshots;
  }

  /** Null also for a card of the chat on screen that lies in a closed fold or above the items drawn. */
  private findCard(chatId: string, cardId: string): HTMLElement | null {
    // Two chats may hold the same card id, as ids are unique just within a timeline. The check on
    // the chat keeps a frame from drawing on the other's card.
    const list = isOnScreen(this.hub, chatId) ? messageList() : null;
    return list && findTagged(list, 'id', cardId);
  }

  private findRunningCard(): HTMLElement | null {
    const chatId = this.hub.store.get('activeChatId');
    const running = chatId && this.runningCards.get(chatId);
    return chatId && running ? this.findCard(chatId, running.id) : null;
  }

  /**
   * Expects the item to be changed already. New content is drawn before the caller's own step, and
   * the scroll comes last so that it reckons with the card's full height.
   */
  private saveAndDraw(chat: Chat, item: PlaytestItem, drawMore?: (card: HTMLElement) => void): void {
    saveChangedChat(this.hub, chat.id, () => {
      const card = this.findCard(chat.id, item.id);
      if (!card) return;
      showAdditions(this.hub, card, item);
      drawMore?.(card);
      scrollChatMessagesToEnd();
    });
  }
}
