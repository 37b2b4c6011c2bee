/** How a saved activity row is finished. */
import type { StatusItem } from '../../core/records.ts';
import { formatDuration, toPastTense } from '../../core/text.ts';
import type { Timeline } from '../turns/turns.ts';

/** Puts an open row into its finished form. False when it was finished already. */
export function settleStatusItem(item: StatusItem, now = Date.now()): boolean {
  if (item.finalized) return false;
  item.text = item.thinkingHeadline || settledText(item, now);
  item.finalized = true;
  return true;
}

function settledText({ text, timestamp }: StatusItem, now: number): string {
  const label = text ? text.split(' ', 1)[0] || text : 'Working';
  const isBareActivity = label === 'Thinking' || (label === 'Working' && !text?.startsWith('Working on'));
  const past = toPastTense(label);
  if (isBareActivity && timestamp) return `${past} for ${formatDuration(Math.max(0, now - timestamp))}`;
  return text?.startsWith(label) ? text.replace(label, () => past) : past;
}

export function openStatusItems(timeline: Timeline): StatusItem[] {
  return timeline.filter((item): item is StatusItem => item.type === 'status' && !item.finalized);
}

/** Whether any row was open. */
export function settleOpenStatusItems(timeline: Timeline): boolean {
  const open = openStatusItems(timeline);
  for (const item of open) settleStatusItem(item);
  return open.length > 0;
}
