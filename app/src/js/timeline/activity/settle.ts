/** How a saved activity row is finished. */
import type { StatusItem } from '../../core/records.ts';
import { formatDuration, toPastTense } from '../../core/text.ts';
import { itemsOfRunningTurn, type Timeline } from '../turns/turns.ts';
import { stepOf } from './running-step.ts';
import { collapseMultilineDetail, joinStatusText } from './wording.ts';

/** Puts an open row into its finished form; `endedAt` is null when nobody knows. False when it was finished already. */
export function settleStatusItem(item: StatusItem, endedAt: number | null = Date.now()): boolean {
  if (item.finalized) return false;
  item.text = item.thinkingHeadline || settledText(item, endedAt);
  item.finalized = true;
  return true;
}

function settledText(item: StatusItem, endedAt: number | null): string {
  const step = item.text ? stepOf(item) : { label: 'Working', detail: '' };
  const text = joinStatusText(step.label, collapseMultilineDetail(step.detail));
  const verb = text.split(' ', 1)[0] ?? '';
  const isBareActivity = verb === 'Thinking' || (verb === 'Working' && !text.startsWith('Working on'));
  const past = toPastTense(verb);
  if (isBareActivity && item.timestamp && endedAt !== null) {
    return `${past} for ${formatDuration(Math.max(0, endedAt - item.timestamp))}`;
  }
  return past + text.slice(verb.length);
}

/** In place of the past form, for an open row whose step may not have been completed. Null for mere thinking. */
export function describeCutOffStep(item: StatusItem): string | null {
  const { label, detail } = stepOf(item);
  if (item.thinkingHeadline || label === 'Thinking') return null;
  return `Interrupted: ${joinStatusText(label, collapseMultilineDetail(detail))}`;
}

export function openStatusItems(timeline: Timeline): StatusItem[] {
  return timeline.filter((item): item is StatusItem => item.type === 'status' && !item.finalized);
}

/** The newest open row of the running turn that matches. */
export function findOpenInTurn(
  timeline: Timeline,
  matches: (item: StatusItem) => boolean,
): StatusItem | null {
  return openStatusItems(itemsOfRunningTurn(timeline)).findLast(matches) ?? null;
}

/** Whether any row was open. */
export function settleOpenStatusItems(timeline: Timeline): boolean {
  const open = openStatusItems(timeline);
  const running = new Set(itemsOfRunningTurn(timeline));
  for (const item of open) settleStatusItem(item, running.has(item) ? Date.now() : null);
  return open.length > 0;
}
