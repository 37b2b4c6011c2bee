/** A "Working" row for a running turn that has gone silent. */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { getChatMessagesScroller } from '../../ui/chat-scroll.ts';
import { messageList } from '../list/message-list.ts';

/** A turn often goes on right after a row is finished. */
const AFTER_ROW_MS = 3500;
/** Shorter gaps are those between a turn's last reply and its end. */
const MIN_SILENCE_MS = 5000;
const NEAR_END_PX = 80;

export class ProcessingFallback {
  /** One timer serves all chats: only the one on screen has rows. */
  private processingFallbackTimer: number | null = null;
  private readonly streamActivityAt: ChatMap<number>;

  constructor(private readonly hub: Hub) {
    this.streamActivityAt = new ChatMap(hub);
  }

  noteStreamActivity(chatId: string): void {
    if (chatId) this.streamActivityAt.set(chatId, Date.now());
  }

  scheduleProcessingFallback(delay = AFTER_ROW_MS): void {
    if (this.processingFallbackTimer !== null) clearTimeout(this.processingFallbackTimer);
    this.processingFallbackTimer = null;
    const chatId = this.hub.store.get('activeChatId');
    if (!chatId) return;
    this.processingFallbackTimer = window.setTimeout(() => {
      this.processingFallbackTimer = null;
      this.ensureProcessingFallback(chatId);
    }, delay);
  }

  private ensureProcessingFallback(chatId: string): void {
    const { hub } = this;
    const isWaitedFor =
      isOnScreen(hub, chatId) && hub.store.isChatProcessing(chatId) && !hub.playtestPanel.isRunningOnScreen();
    if (!isWaitedFor) return;
    const silence = Date.now() - (this.streamActivityAt.get(chatId) ?? 0);
    if (silence < MIN_SILENCE_MS) {
      this.scheduleProcessingFallback(MIN_SILENCE_MS - silence);
      return;
    }
    const list = messageList();
    if (!list || list.querySelector('.message-status.status-active')) return;
    const scroller = getChatMessagesScroller();
    const isNearEnd =
      !scroller || scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < NEAR_END_PX;
    list.append(hub.messageRenderer.createFallbackProcessingStatusElement(chatId));
    // Nobody did anything, so a reader further up stays where they are.
    if (scroller && isNearEnd) scroller.scrollTop = scroller.scrollHeight;
  }
}
