/**
 * The one writer of activity rows: each step goes into its chat's timeline, whether the chat is seen or not, and the chat
 * on screen is drawn from there.
 */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, StatusItem } from '../../core/records.ts';
import { isTempPath } from '../../core/text.ts';
import { FALLBACK_PROCESSING_TEXT } from '../list/constants.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { addToTimeline, ensureTimelineForChat } from '../list/timeline-writer.ts';
import { itemsOfRunningTurn } from '../turns/turns.ts';
import { isQuickLookupStatusText, isVagueActivityStatusText } from './activity-kinds.ts';
import {
  appendPassingRow,
  appendStatusRow,
  hasFallbackRow,
  removePassingLookups,
  removePassingRows,
  syncStatusRow,
} from './row-element.ts';
import { nextStatusId } from './status-ids.ts';
import {
  continuesItem,
  describeCutOffStep,
  describeStep,
  finalizeTimelineItem,
  isBareThinking,
  openStatusItems,
  openStepsOfTurn,
  type Step,
  stepOf,
} from './steps.ts';
import {
  joinStatusText,
  mapPathToGamePath,
  normalizeScriptMirrorStatus,
  normalizeScriptStatusLabel,
} from './wording.ts';

/** The least time between two headlines on a row: they grow word by word, and the row has to change calmly. */
const thinkingHeadlineDwellMs = 240;

interface HeadlineDrawing {
  item: StatusItem;
  lastAppliedAt: number;
  timer?: ReturnType<typeof setTimeout>;
}

/** A frame may come after the end of its turn. No later one would end what it begins, unless that end is unconfirmed. */
export function isChatTurnRunning({ store, messageSender }: Hub, chatId: string): boolean {
  return store.isChatProcessing(chatId) || messageSender.hasUnconfirmedTurnEnd(chatId);
}

export class ActivityRows {
  private readonly thinkingHeadlineUpdates: ChatMap<HeadlineDrawing>;

  constructor(private readonly hub: Hub) {
    this.thinkingHeadlineUpdates = new ChatMap(hub, ({ timer }) => clearTimeout(timer));
  }

  show(chatId: string, label: string, detail: string, command: string): void {
    const chat = this.hub.store.getChatById(chatId);
    if (!chat || (detail && isTempPath(detail)) || !isChatTurnRunning(this.hub, chatId)) return;
    if (this.showOnPlaytest(chat, joinStatusText(label, detail))) return;
    const step = readStep(chat, label, detail, command);
    const open = openStepsOfTurn(ensureTimelineForChat(chat));
    if (!step.detail && !command && isVagueActivityStatusText(step.label)) {
      // A vague status says nothing new beside an open row with its label.
      if (!open.some((item) => stepOf(item).label === step.label)) this.showVague(chat, open, step.label);
      return;
    }
    const known = open.findLast((item) => continuesItem(item, step));
    if (known) {
      Object.assign(known, describeStep(step));
      this.draw(chat, () => syncStatusRow(this.hub, known, command));
      this.hub.saveChat(chat);
    } else this.begin(chat, open, describeStep(step), command);
  }

  /** Ends the steps under way. Nobody knows whether one that was cut off was completed, so it must not say so. */
  finish(chatId: string, { cutOff = false } = {}): void {
    const chat = this.hub.store.getChatById(chatId);
    if (!chat) return;
    const open = openStatusItems(chat.timeline ?? []);
    const interrupted = new Map(cutOff ? open.map((item) => [item, describeCutOffStep(item)]) : []);
    this.settle(chat, open, (item) => {
      item.text = interrupted.get(item) ?? item.text;
    });
    this.draw(chat, removePassingRows);
  }

  /** Lookups have returned once the model thinks again; a child agent's long step may go on. */
  settleLookups(chatId: string, showThinking: boolean): void {
    const chat = this.hub.store.getChatById(chatId);
    if (!chat) return;
    const isLookup = (item: StatusItem) => !item.thinkingHeadline && isQuickLookupStatusText(item.text);
    const lookups = openStepsOfTurn(chat.timeline ?? []).filter(isLookup);
    this.settle(chat, lookups);
    if (showThinking && lookups.length > 0) {
      this.show(chatId, 'Thinking', '', '');
      return;
    }
    this.draw(chat, () => {
      if (removePassingLookups() && showThinking) appendPassingRow(this.hub, 'Thinking');
    });
  }

  /**
   * A short reasoning summary as the text of the running "Thinking" row. On screen that row goes on from thought to
   * thought; unseen, each has a row of its own. False when there can be none.
   */
  showHeadline(chatId: string, thinkingItemId: string, headline: string, isFinal: boolean): boolean {
    const chat = this.hub.store.getChatById(chatId);
    if (!chat || !isChatTurnRunning(this.hub, chatId)) return false;
    const open = openStepsOfTurn(ensureTimelineForChat(chat));
    const words = { text: headline, thinkingHeadline: headline, thinkingItemId };
    const isSeen = isOnScreen(this.hub, chatId);
    const known = open.findLast(
      (item) =>
        item.thinkingItemId === thinkingItemId || isBareThinking(item) || (isSeen && item.thinkingHeadline),
    );
    if (!known) {
      this.begin(chat, open, words);
      return true;
    }
    const isNews = known.text !== headline;
    const isAtOnce = isFinal || known.thinkingItemId !== thinkingItemId;
    Object.assign(known, words);
    delete known.step;
    if (isNews || isFinal) this.drawHeadline(chat, known, isAtOnce);
    // A headline that still grows is written with the chat's next save.
    if (isFinal) saveChangedChat(this.hub, chatId);
    return true;
  }

  /** The headline that stands is over: a thought with more to say begins. */
  finalizePendingThinkingHeadlineInChat(chatId: string): void {
    const chat = this.hub.store.getChatById(chatId);
    if (chat)
      this.settle(
        chat,
        openStepsOfTurn(chat.timeline ?? []).filter((item) => item.thinkingHeadline),
      );
  }

  /** While a playtest runs, its card says what goes on. */
  private showOnPlaytest(chat: Chat, text: string): boolean {
    const { hub } = this;
    if (hub.playtestPanel.isRunningIn(chat.id)) {
      hub.updatePlaytestStatus(text, chat.id);
      return true;
    }
    if (hub.isPlaytestActive() && hub.store.get('activePlaytestChatId') === chat.id) {
      console.log('[STATUS] Clearing stale playtestActive in showStatus');
      hub.clearPlaytestState('stale panel in status');
    }
    return false;
  }

  private showVague(chat: Chat, open: StatusItem[], label: string): void {
    this.settle(chat, open);
    this.draw(chat, () => {
      removePassingRows();
      appendPassingRow(this.hub, label);
    });
  }

  private begin(
    chat: Chat,
    open: StatusItem[],
    words: Partial<StatusItem> & { text: string },
    command = '',
  ): void {
    this.settle(chat, open);
    const item = addToTimeline(
      this.hub,
      { type: 'status', id: nextStatusId(), finalized: false, ...words },
      chat,
    );
    if (item?.type !== 'status') return;
    // A step of a turn that the page has given up did happen, but nothing would end its spinner.
    if (!this.hub.store.isChatProcessing(chat.id)) finalizeTimelineItem(item, null);
    if (item.thinkingHeadline) this.noteHeadline(chat, item);
    this.draw(chat, () => {
      // The row that has stood for the whole turn so far goes on under this name, with its time.
      const startedAt = this.hub.processingStartedAt.get(chat.id);
      if (startedAt && item.step?.label === FALLBACK_PROCESSING_TEXT && hasFallbackRow())
        item.timestamp = startedAt;
      removePassingRows();
      appendStatusRow(this.hub, item, command);
    });
  }

  private settle(chat: Chat, items: StatusItem[], amend?: (item: StatusItem) => void): void {
    if (items.length === 0) return;
    const isRunning = this.hub.store.isChatProcessing(chat.id);
    const running = new Set(isRunning ? itemsOfRunningTurn(chat.timeline ?? []) : []);
    for (const item of items) {
      finalizeTimelineItem(item, running.has(item) ? Date.now() : null);
      amend?.(item);
    }
    saveChangedChat(this.hub, chat.id, () => {
      for (const item of items) syncStatusRow(this.hub, item);
    });
  }

  private draw(chat: Chat, draw: () => void): void {
    if (isOnScreen(this.hub, chat.id)) draw();
  }

  private noteHeadline({ id }: Chat, item: StatusItem): HeadlineDrawing {
    clearTimeout(this.thinkingHeadlineUpdates.get(id)?.timer);
    const drawing = { item, lastAppliedAt: Date.now() };
    this.thinkingHeadlineUpdates.set(id, drawing);
    return drawing;
  }

  /** The item holds the newest words at once; only its row takes its time. */
  private drawHeadline(chat: Chat, item: StatusItem, isAtOnce: boolean): void {
    const last = this.thinkingHeadlineUpdates.get(chat.id);
    const wait =
      last?.item === item && !isAtOnce ? last.lastAppliedAt + thinkingHeadlineDwellMs - Date.now() : 0;
    if (last && wait > 0) {
      last.timer ??= setTimeout(() => this.drawHeadline(chat, item, true), wait);
      return;
    }
    this.noteHeadline(chat, item);
    if (!item.finalized) this.draw(chat, () => syncStatusRow(this.hub, item));
  }
}

function readStep(chat: Chat, hintLabel: string, hintDetail: string, command: string): Step {
  const mirrored = normalizeScriptMirrorStatus(hintLabel, hintDetail);
  const detail = mapPathToGamePath(mirrored.detail, chat);
  if (detail !== mirrored.detail) console.log('[PATH MAPPING]', mirrored.detail, 'is', detail);
  return { label: normalizeScriptStatusLabel(mirrored.label, detail, chat), detail, command };
}
