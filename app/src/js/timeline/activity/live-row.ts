/** Finding and reading activity rows of the chat on screen. */
import { stopBlenderImportProgress } from '../../cards/blender/blender-import-progress.ts';
import type { StatusItem } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import { stepOf } from './running-step.ts';

/** A running compaction is a row too, but one of its own. */
const LIVE_ROW = '.message-status.status-active:not(.message-compaction)';

/** Also those inside boxes of steps, in the order of the page. */
export function findLiveRows(list: HTMLElement): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>(LIVE_ROW)];
}

export const findLiveRow = (list: HTMLElement): HTMLElement | null =>
  list.querySelector<HTMLElement>(LIVE_ROW);

export const isHeadlineRow = (row: HTMLElement): boolean => row.dataset.thinkingHeadline === 'true';

export function findStatusText(row: HTMLElement): HTMLElement | null {
  return row.querySelector<HTMLElement>('.status-text');
}

/** Leaves the look of a running row: no spinner, no shimmer. */
export function markRowDone(row: HTMLElement): void {
  row.classList.remove('status-active', 'status-thinking-headline');
  row.classList.add('status-done');
  row.querySelector('.status-spinner')?.remove();
  stopBlenderImportProgress(row);
}

export const createSpinner = (): HTMLElement => el('span', { class: 'status-spinner spin' });

/** For a row drawn from the timeline: from here on it is driven like one that a hint made. */
export function markRowLive(row: HTMLElement, item: Omit<StatusItem, 'id'> & { id?: string }): void {
  const { id, timestamp, thinkingHeadline, thinkingItemId } = item;
  const { label, command } = stepOf(item);
  row.dataset.label = (!thinkingHeadline && label) || 'Thinking';
  if (command) row.dataset.command = command;
  row.dataset.startTime = String(timestamp || Date.now());
  if (id) row.dataset.statusId = id;
  if (thinkingHeadline) markHeadlineRow(row, thinkingItemId ?? '', thinkingHeadline);
  row.querySelector('.status-content')?.prepend(createSpinner());
}

export function markHeadlineRow(row: HTMLElement, itemId: string, headline: string): void {
  Object.assign(row.dataset, {
    thinkingHeadline: 'true',
    thinkingItemId: itemId,
    thinkingHeadlineText: headline,
  });
  row.classList.add('status-thinking-headline');
}
