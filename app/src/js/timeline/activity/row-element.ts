/** Activity rows, drawn from the items of a timeline and brought up to date in place. */
import {
  BLENDER_IMPORT_LABEL,
  stopBlenderImportProgress,
} from '../../cards/blender/blender-import-progress.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, StatusItem } from '../../core/records.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { statusCommandHTML } from '../../ui/status-command.ts';
import { placeStatusElement, refineSearchStepText } from '../folds/search-group.ts';
import { matchStepGroupKind } from '../folds/step-kinds.ts';
import { FALLBACK_PROCESSING_TEXT } from '../list/constants.ts';
import { findTagged, messageList } from '../list/message-list.ts';
import type { Timeline } from '../turns/turns.ts';
import { isQuickLookupStatusText } from './activity-kinds.ts';
import { reopenCommand, syncCommandNode } from './command-chips.ts';
import { bareLabelNodes, renderScriptsStatus, updateStatusText, updateStatusWithFlip } from './row-text.ts';
import { settledStatusText, stepOf } from './steps.ts';
import { splitSavedText } from './wording.ts';

/** A row that stands in for a silent turn, or for a step that names nothing, is in no timeline. */
type DrawnStatus = Omit<StatusItem, 'id'> & { id?: string };

/** A running compaction is a row too, but one of its own. */
const LIVE_ROW = '.message-status.status-active:not(.message-compaction)';
/** Passing rows go as soon as anything else is told. */
const PASSING_ROW = '.message-status:is([data-transient], [data-synthetic])';

export const createSpinner = (): HTMLElement => el('span', { class: 'status-spinner spin' });

/** Live only when it is the row that was chosen to spin; an open row of an earlier turn draws as finished. */
export function createStatusElement(hub: Hub, item: DrawnStatus, isLastActive = false): HTMLElement {
  const chat = hub.store.getActiveChat();
  const isLive = isLastActive && !item.finalized && chat !== null && hub.store.isChatProcessing(chat.id);
  const text = el('span', { class: 'status-text' });
  const content = el('div', { class: 'message-content status-content' }, isLive && createSpinner(), text);
  const row = el(
    'div',
    {
      class: `message assistant message-status ${isLive ? 'status-active' : 'status-done'}`,
      dataset: { timelineStatusId: item.id, statusId: isLive ? item.id : undefined },
    },
    content,
  );
  if (isLive) {
    row.dataset.startTime = String(item.timestamp || Date.now());
    showRunning(row, item, chat);
  } else showSettled(text, item, chat);
  content.append(fromMarkup(statusCommandHTML(item.command, item.commandOutput)));
  if (isLive && item.text.startsWith(BLENDER_IMPORT_LABEL))
    hub.statusManager.resumeBlenderImportProgress(row, chat.id);
  return row;
}

function showRunning(row: HTMLElement, item: DrawnStatus, chat: Chat | null): void {
  const text = row.querySelector<HTMLElement>('.status-text');
  if (!text) return;
  const { label, detail } = stepOf(item);
  const { thinkingHeadline: headline } = item;
  row.classList.toggle('status-thinking-headline', Boolean(headline));
  row.dataset.label = headline ? 'Thinking' : label;
  if (headline) updateStatusWithFlip(text, '', headline);
  else updateStatusText(text, label, detail, chat);
}

function showSettled(element: HTMLElement, item: DrawnStatus, chat: Chat | null): void {
  const text = item.finalized ? item.text : settledStatusText({ id: '', ...item }, null);
  const { label, detail } = item.thinkingHeadline ? { label: '', detail: '' } : splitSavedText(text);
  if (!detail || !renderScriptsStatus(element, label, detail, chat)) {
    element.replaceChildren(...bareLabelNodes(text));
  }
}

/** A headline may begin like a search, but is a thought. A row that is in no timeline goes again, and is no step. */
export function placeStatusRow(target: HTMLElement, row: HTMLElement, item: DrawnStatus): void {
  const isStep = item.id && !item.thinkingHeadline;
  placeStatusElement(target, row, isStep ? matchStepGroupKind(item.text) : null);
  reopenCommand(row);
}

/** Puts the card of a script edit at the end of a container. A row that spins there stays last. */
export function placeEditCard(container: HTMLElement, card: HTMLElement): void {
  const last = container.lastElementChild;
  container.insertBefore(card, last?.matches(LIVE_ROW) ? last : null);
}

/** A finished row goes back above the cards that came while it was spinning: its step began before them. */
function returnToItsPlace(row: HTMLElement, item: StatusItem, timeline: Timeline): void {
  const later = new Set(timeline.slice(timeline.lastIndexOf(item) + 1).map(({ id }) => id));
  const isLater = (element: Element | null): element is HTMLElement =>
    element instanceof HTMLElement && later.has(element.dataset.timelineItemId ?? '');
  let place = row;
  while (isLater(place.previousElementSibling)) place = place.previousElementSibling;
  // Unlike a row that is taken out and put in again, one that is moved keeps the keyboard.
  if (place !== row) row.parentElement?.moveBefore(row, place);
}

// ---- the rows of the chat on screen, while its turn runs

function findRow(item: StatusItem): HTMLElement | null {
  const list = messageList();
  return list && findTagged(list, 'data-timeline-status-id', item.id);
}

/** The chip shows a long command whole, which the item doesn't keep. */
export function appendStatusRow(hub: Hub, item: DrawnStatus, command = ''): HTMLElement | null {
  const list = messageList();
  if (!list) return null;
  const row = createStatusElement(hub, item, true);
  syncCommandNode(row, command);
  placeStatusRow(list, row, item);
  hub.messageRenderer.enforceLiveMountedItemCap();
  return row;
}

/** Brings the row up to date, unless it isn't drawn or is folded away. */
export function syncStatusRow(hub: Hub, item: StatusItem, command = ''): void {
  const row = findRow(item);
  if (!row?.classList.contains('status-active')) return;
  const chat = hub.store.getActiveChat();
  if (!item.finalized) {
    showRunning(row, item, chat);
    syncCommandNode(row, command);
    return;
  }
  row.classList.remove('status-active', 'status-thinking-headline');
  row.classList.add('status-done');
  row.querySelector('.status-spinner')?.remove();
  stopBlenderImportProgress(row);
  const text = row.querySelector<HTMLElement>('.status-text');
  if (text) showSettled(text, item, chat);
  refineSearchStepText(row);
  returnToItsPlace(row, item, chat?.timeline ?? []);
}

export function removeStatusRow(item: StatusItem): void {
  findRow(item)?.remove();
}

export function hasFallbackRow(): boolean {
  return messageList()?.querySelector('[data-synthetic]') != null;
}

export function removePassingRows(): void {
  for (const row of messageList()?.querySelectorAll(PASSING_ROW) ?? []) row.remove();
}

/** A step that names nothing is worth a spinner while it runs, and nothing once it is over. */
export function appendPassingRow(hub: Hub, label: string): void {
  const row = appendStatusRow(hub, {
    type: 'status',
    text: label,
    step: { label, detail: '' },
    finalized: false,
    timestamp: Date.now(),
  });
  if (row) row.dataset.transient = 'true';
}

/** A lookup that names nothing is over too when the model thinks again. False when none was shown. */
export function removePassingLookups(): boolean {
  const rows = [...(messageList()?.querySelectorAll<HTMLElement>('[data-transient]') ?? [])];
  const lookups = rows.filter(({ dataset }) => isQuickLookupStatusText(dataset.label));
  for (const row of lookups) row.remove();
  return lookups.length > 0;
}

export function createFallbackProcessingStatusElement(hub: Hub, chatId: string): HTMLElement {
  const timestamp = hub.processingStartedAt.get(chatId) ?? Date.now();
  const row = createStatusElement(
    hub,
    { type: 'status', text: FALLBACK_PROCESSING_TEXT, finalized: false, timestamp },
    true,
  );
  row.dataset.synthetic = 'true';
  return row;
}
