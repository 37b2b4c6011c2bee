/** The activity rows of the chat on screen: one for each step, live until the next one begins. */

import {
  isBlenderImportLabel,
  startBlenderImportProgress,
} from '../../cards/blender/blender-import-progress.ts';
import type { Hub } from '../../core/hub.ts';
import type { StatusItem } from '../../core/records.ts';
import { formatDuration, isTempPath, toPastTense } from '../../core/text.ts';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import { el } from '../../ui/dom.ts';
import {
  matchStepGroupKind,
  placeStatusElement,
  refineSearchStepText,
  type StepGroupKind,
} from '../folds/search-group.ts';
import { messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { isQuickLookupStatusText, isVagueActivityStatusText } from './activity-kinds.ts';
import { syncCommandNode } from './command-chips.ts';
import { capCommandText } from './command-text.ts';
import {
  createSpinner,
  findLiveRow,
  findLiveRows,
  findStatusText,
  isHeadlineRow,
  markRowDone,
} from './live-row.ts';
import { firstOfLine, renderScriptsStatus, updateStatusText } from './row-text.ts';
import { continuesItem, type RunningStep, rememberStep } from './running-step.ts';
import { nextStatusId } from './status-ids.ts';
import { findStatusItem, type ThinkingHeadlines } from './thinking-headlines.ts';
import {
  collapseMultilineDetail,
  joinStatusText,
  mapPathToGamePath,
  normalizeScriptMirrorStatus,
  normalizeScriptStatusLabel,
} from './wording.ts';

interface Step extends RunningStep {
  /** Names nothing: its row leaves the page when it is over, and the timeline never holds it. */
  isVague: boolean;
  group: StepGroupKind | null;
}

export class LiveRows {
  constructor(
    private readonly hub: Hub,
    private readonly headlines: ThinkingHeadlines,
  ) {}

  show(label: string, detail: string, command: string): void {
    if (detail && isTempPath(detail)) return;
    if (this.showOnPlaytest(joinStatusText(label, detail))) return;
    const list = messageList();
    if (!list) return;
    const step = this.readStep(label, detail, command);
    const row = findLiveRow(list);
    if (row && !isHeadlineRow(row) && continuesStep(row, this.itemOf(row), step)) {
      this.updateRow(row, step);
      return;
    }
    if (row) this.finalizeEntry(row);
    this.addRow(list, step);
  }

  /** Settles every row that is live. */
  finishAll(): void {
    const chatId = this.hub.store.get('activeChatId');
    if (chatId) this.headlines.clear(chatId, { flush: true });
    for (const row of findLiveRows(document.body)) this.finalizeEntry(row);
  }

  /** Lookups have returned once the model thinks again; a child agent's long step may go on. */
  settleLookups(showThinking: boolean): void {
    const list = messageList();
    const rows = list ? findLiveRows(list) : [];
    const lookups = rows.filter((row) => !isHeadlineRow(row) && isQuickLookupStatusText(row.dataset.label));
    if (lookups.length === 0) return;
    if (showThinking) this.show('Thinking', '', '');
    else for (const row of lookups) this.finalizeEntry(row);
  }

  /** False when no card of this chat runs on screen: then the row shows as always. */
  private showOnPlaytest(text: string): boolean {
    const { hub } = this;
    if (hub.playtestPanel.isRunningOnScreen()) {
      // These rows began before the card was drawn, and no later row will end them.
      for (const row of findLiveRows(document.body)) this.finalizeEntry(row);
      hub.updatePlaytestStatus(text);
      return true;
    }
    if (hub.isPlaytestActive() && hub.store.get('activePlaytestChatId') === hub.store.get('activeChatId')) {
      console.log('[STATUS] Clearing stale playtestActive in showStatus');
      hub.clearPlaytestState('stale panel in status');
    }
    return false;
  }

  private readStep(hintLabel: string, hintDetail: string, command: string): Step {
    const chat = this.hub.store.getActiveChat();
    const mirrored = normalizeScriptMirrorStatus(hintLabel, hintDetail);
    const detail = mapPathToGamePath(mirrored.detail, chat);
    if (detail !== mirrored.detail) console.log('[PATH MAPPING]', mirrored.detail, 'is', detail);
    const label = normalizeScriptStatusLabel(mirrored.label, detail, chat);
    const isVague = !detail && !command && isVagueActivityStatusText(label);
    const group = isVague ? null : matchStepGroupKind(joinStatusText(label, detail));
    return { label, detail, command, isVague, group };
  }

  private itemOf(row: HTMLElement): StatusItem | null {
    const chat = this.hub.store.getActiveChat();
    return chat && findStatusItem(chat, row.dataset.statusId);
  }

  private updateRow(row: HTMLElement, step: Step): void {
    // It knows nothing that the row doesn't say already.
    if (step.isVague) return;
    this.hydrateSyntheticEntry(row, step);
    const text = findStatusText(row);
    if (text) updateStatusText(text, step.label, step.detail, this.hub.store.getActiveChat());
    const item = this.itemOf(row);
    if (item) rememberStep(item, step);
    if (!step.command) return;
    row.dataset.command = step.command;
    syncCommandNode(row, step.command);
    // Its output may arrive before the step ends, and is matched by the saved command.
    if (item) item.command = capCommandText(step.command);
  }

  /** A hint takes over a row that has no item: a vague one, or the one that was put up while the turn was silent. */
  private hydrateSyntheticEntry(row: HTMLElement, step: Step): void {
    if (row.dataset.statusId || !this.hub.store.getActiveChat()) return;
    delete row.dataset.synthetic;
    delete row.dataset.transient;
    row.dataset.statusId = nextStatusId();
    this.save(row.dataset.statusId, step);
  }

  private addRow(list: HTMLElement, step: Step): void {
    const { label, detail, command, isVague, group } = step;
    const text = el('span', { class: 'status-text' });
    const statusId = isVague ? undefined : nextStatusId();
    const row = el(
      'div',
      {
        class: 'message assistant message-status status-active',
        dataset: {
          label,
          startTime: Date.now(),
          statusId,
          transient: isVague ? true : undefined,
          command: command || undefined,
        },
      },
      el('div', { class: 'message-content status-content' }, createSpinner(), text),
    );
    updateStatusText(text, label, detail, this.hub.store.getActiveChat());
    syncCommandNode(row, command);
    if (isBlenderImportLabel(label)) startBlenderImportProgress(row);
    placeStatusElement(list, row, group);
    scrollChatMessagesToEnd();
    this.hub.messageRenderer.enforceLiveMountedItemCap();
    if (statusId) this.save(statusId, step);
  }

  private save(id: string, step: Step): void {
    const item: StatusItem = {
      type: 'status',
      id,
      timestamp: Date.now(),
      text: joinStatusText(step.label, step.detail),
      finalized: false,
      ...(step.command && { command: capCommandText(step.command) }),
    };
    rememberStep(item, step);
    this.hub.addToTimeline(item);
  }

  private finalizeEntry(row: HTMLElement): void {
    if (isHeadlineRow(row)) {
      const chatId = this.hub.store.get('activeChatId');
      if (chatId) this.headlines.flush(chatId);
      this.headlines.settleRow(row);
    } else if (row.dataset.statusId) {
      this.settleRow(row);
    } else {
      // Vague, or put up for a silent turn: it says nothing once it is over.
      row.remove();
    }
  }

  private settleRow(row: HTMLElement): void {
    markRowDone(row);
    const text = findStatusText(row);
    if (!text) return;
    const chat = this.hub.store.getActiveChat();
    const past = toPastTense(row.dataset.label ?? '');
    const detail = collapseMultilineDetail(row.dataset.detail ?? '');
    const settled = describeSettledRow(row, text.textContent, past, detail);
    if (!detail || !renderScriptsStatus(text, past, detail, chat)) text.textContent = firstOfLine(settled);
    refineSearchStepText(row);

    const item = chat && findStatusItem(chat, row.dataset.statusId);
    if (!item) return;
    item.text = settled;
    item.finalized = true;
    saveChangedChat(this.hub, chat.id);
  }
}

function describeSettledRow(row: HTMLElement, shown: string, past: string, detail: string): string {
  const { label = '', startTime } = row.dataset;
  const startedAt = Number(startTime) || 0;
  if ((label === 'Thinking' || label === 'Working') && startedAt > 0) {
    return `${past} for ${formatDuration(Math.max(0, Date.now() - startedAt))}`;
  }
  if (detail) return `${past} ${detail}`.trim();
  const current = shown.trim().replace(/\s+/g, ' ');
  return current.startsWith(label) ? current.replace(label, () => past) : past;
}

/** A vague row and that of a silent turn have no item. */
function continuesStep(row: HTMLElement, item: StatusItem | null, step: Step): boolean {
  if (row.dataset.label !== step.label) return false;
  if (step.isVague) return true;
  // A row that stands outside the boxes can't become a step of one.
  return item ? continuesItem(item, step) : step.group === null;
}
