/**
 * Short reasoning summaries as the text of the live "Thinking" row. Updates come token by token; most are skipped, so
 * that the row changes calmly.
 */

import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, StatusItem } from '../../core/records.ts';
import { messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { isHideThinkingEnabled } from '../reasoning/setting.ts';
import { findTimelineIndexById } from '../turns/turns.ts';
import { findLiveRow, findStatusText, isHeadlineRow, markHeadlineRow, markRowDone } from './live-row.ts';
import { bareLabelNodes, updateStatusWithFlip } from './row-text.ts';
import { findOpenInTurn, settleOpenStatusItems, settleStatusItem } from './settle.ts';
import { nextStatusId } from './status-ids.ts';

/** The least time between two headlines on a row. */
const DWELL_MS = 240;

/**
 * A headline moves from pending to applied once it has been shown or stored; an empty string means
 * there is none. The timer is set only while a pending headline waits out the dwell time.
 */
interface HeadlineState {
  itemId: string;
  applied: string;
  pending: string;
  timer: number | null;
  lastAppliedAt: number;
}

/**
 * Keeps one state per chat, for the thought that is current there. show() records the newest text,
 * flush() puts it on the screen row or into the timeline, and clear() drops the state.
 */
export class ThinkingHeadlines {
  private readonly thinkingHeadlineUpdates: ChatMap<HeadlineState>;

  constructor(private readonly hub: Hub) {
    this.thinkingHeadlineUpdates = new ChatMap(hub, (state) => this.stopTimer(state));
  }

  show(chatId: string, itemId: string, headline: string, { final = false } = {}): boolean {
    const text = headline.trim();
    if (!chatId || !itemId || !text) return false;
    const state = this.stateFor(chatId, itemId);
    // A repeated text counts as handled, so the answer is true. A final one goes on even when it
    // is the same, because it may still be waiting for the timer.
    if (!final && (text === state.applied || text === state.pending)) return true;
    state.pending = text;
    // With a headline applied at 1000, an update at 1100 waits 140 ms. Another at 1200 only
    // replaces the pending text, since the running timer is kept, and at 1240 the newest one
    // shows. The first headline of a thought doesn't wait.
    const wait = state.applied ? state.lastAppliedAt + DWELL_MS - Date.now() : 0;
    if (final || wait <= 0) {
      this.stopTimer(state);
      this.flush(chatId);
    } else {
      state.timer ??= window.setTimeout(() => {
        // Reset before the flush, or the next update would take the spent timer for a running one
        // and never be scheduled.
        state.timer = null;
        this.flush(chatId);
      }, wait);
    }
    return true;
  }

  /** Shows what waits. False when nothing did, or when it has to go on waiting. */
  flush(chatId: string): boolean {
    const state = this.thinkingHeadlineUpdates.get(chatId);
    if (!state?.pending) return false;
    const chat = this.hub.store.getChatById(chatId);
    if (!chat) {
      this.clear(chatId);
      return false;
    }
    const isShown = isOnScreen(this.hub, chatId);
    // On failure the text stays pending and the dwell time isn't restarted, so a later show() or
    // flush() can try again.
    if (isShown && !this.applyOnScreen(chat, state)) return false;
    if (!isShown) this.applyInTimeline(chat, state);
    state.applied = state.pending;
    state.pending = '';
    state.lastAppliedAt = Date.now();
    return true;
  }

  clear(chatId: string, { flush = false } = {}): void {
    // The flush has to come first, as it reads the state that is deleted below; otherwise the last
    // headline would be lost.
    if (flush) this.flush(chatId);
    const state = this.thinkingHeadlineUpdates.get(chatId);
    if (state) this.stopTimer(state);
    this.thinkingHeadlineUpdates.delete(chatId);
  }

  /** The chat's headline is over: another step or another thought begins. */
  finalizePendingThinkingHeadlineInChat(chatId: string): void {
    this.clear(chatId, { flush: true });
    const list = isOnScreen(this.hub, chatId) ? messageList() : null;
    const row = list && findLiveRow(list);
    if (row && isHeadlineRow(row)) this.settleRow(row);
    const timeline = this.hub.store.getChatById(chatId)?.timeline ?? [];
    // Covers chats off screen and items without a headline row. If settleRow has just finished the
    // item, it is no longer open, so it isn't found and saved twice.
    const item = findOpenInTurn(timeline, ({ thinkingHeadline }) => Boolean(thinkingHeadline));
    if (item && settleStatusItem(item)) saveChangedChat(this.hub, chatId);
  }

  /** A finished headline reads as itself, never "Thought for". */
  settleRow(row: HTMLElement): void {
    markRowDone(row);
    // Takes away what is left of the flip animation, so that the finished row holds only its
    // current text.
    for (const outgoing of row.querySelectorAll('.flip-out')) outgoing.remove();
    row.querySelector('.flip-in')?.classList.remove('flip-in');
    const chat = this.hub.store.getActiveChat();
    if (!chat) return;
    const item = findStatusItem(chat, row.dataset.statusId);
    if (item) {
      // The row's own headline wins over the item's. It is stored before settling because
      // settleStatusItem uses thinkingHeadline when there is one, and would otherwise build a past
      // form with a duration.
      const headline = row.dataset.thinkingHeadlineText || item.thinkingHeadline || item.text;
      item.thinkingHeadline = headline;
      item.thinkingItemId = row.dataset.thinkingItemId || item.thinkingItemId;
      settleStatusItem(item);
      saveChangedChat(this.hub, chat.id);
    }
    this.clear(chat.id);
  }

  private stateFor(chatId: string, itemId: string): HeadlineState {
    const known = this.thinkingHeadlineUpdates.get(chatId);
    if (known?.itemId === itemId) return known;
    // The timer's callback looks up the state by chat, so an old timer left running would flush
    // the new thought's headline too early. What the old thought had pending is dropped.
    if (known) this.stopTimer(known);
    const state: HeadlineState = { itemId, applied: '', pending: '', timer: null, lastAppliedAt: 0 };
    this.thinkingHeadlineUpdates.set(chatId, state);
    return state;
  }

  private stopTimer(state: HeadlineState): void {
    if (state.timer !== null) clearTimeout(state.timer);
    state.timer = null;
  }

  private applyOnScreen(chat: Chat, { itemId, pending }: HeadlineState): boolean {
    const list = messageList();
    if (!list || this.hub.playtestPanel.isRunningOnScreen()) return false;
    // Any other live row, or none, means that a Thinking row has to be asked for first. The row is
    // then looked up again, because the earlier result would be out of date.
    if (findLiveRow(list)?.dataset.label !== 'Thinking') this.hub.showStatus('Thinking');
    const row = findLiveRow(list);
    if (!row) return false;
    applyToRow(row, itemId, pending);
    const item = findStatusItem(chat, row.dataset.statusId);
    if (item) Object.assign(item, { text: pending, thinkingHeadline: pending, thinkingItemId: itemId });
    this.hub.messageRenderer.removeThinkingBlockElement(itemId, chat.id);
    return true;
  }

  private applyInTimeline(chat: Chat, { itemId, pending }: HeadlineState): void {
    chat.timeline ??= [];
    const headline = { text: pending, thinkingHeadline: pending, thinkingItemId: itemId };
    // A plain 'Thinking' item is taken over by the headline, and an item of the same thought is
    // updated in place, so that one thought doesn't leave a row for every update.
    const open = findOpenInTurn(
      chat.timeline,
      ({ text, thinkingItemId }) => text === 'Thinking' || thinkingItemId === itemId,
    );
    if (open) {
      Object.assign(open, headline);
    } else {
      // Steps still open are finished before the new item goes in, so it becomes the only open
      // one.
      settleOpenStatusItems(chat.timeline);
      const item: StatusItem = {
        type: 'status',
        id: nextStatusId(),
        timestamp: Date.now(),
        finalized: false,
        ...headline,
      };
      chat.timeline.push(item);
      this.hub.projectManager.queueMessage(chat.id, item);
    }
    saveChangedChat(this.hub, chat.id);
  }
}

function applyToRow(row: HTMLElement, itemId: string, headline: string): void {
  row.dataset.label = 'Thinking';
  row.dataset.detail = '';
  markHeadlineRow(row, itemId, headline);
  const text = findStatusText(row);
  if (!text) return;
  // Hiding thoughts hides their words, not that the model thinks.
  if (isHideThinkingEnabled()) {
    text.replaceChildren(...bareLabelNodes('Thinking'));
    return;
  }
  updateStatusWithFlip(text, '', headline);
  text.querySelector('.status-prefix')?.remove();
}

/**
 * Gives null for a chat without a timeline, an id that isn't found, or an item of another type.
 */
export function findStatusItem(chat: Pick<Chat, 'timeline'>, id = ''): StatusItem | null {
  const item = chat.timeline?.[findTimelineIndexById(chat.timeline, id)];
  return item?.type === 'status' ? item : null;
}
