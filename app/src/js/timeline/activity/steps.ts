/** What an activity item stands for while its step runs, and how it reads once that is over. */
import type { StatusItem } from '../../core/records.ts';
import { formatDuration, toPastTense } from '../../core/text.ts';
import { CUT_OFF_PREFIX, matchStepGroupKind } from '../folds/step-kinds.ts';
import { itemsOfRunningTurn, type Timeline } from '../turns/turns.ts';
import { capCommandText } from './command-text.ts';
import { collapseMultilineDetail, joinStatusText } from './wording.ts';

export interface Step {
  label: string;
  detail: string;
  /** The command as the hint brought it; empty without one. */
  command: string;
}

type Words = NonNullable<StatusItem['step']>;

/** Of an item that an earlier version has left open, the first word counts as the label. */
export function stepOf({ step, text }: Pick<StatusItem, 'step' | 'text'>): Words {
  if (step) return step;
  const label = text.split(' ', 1)[0] ?? '';
  return { label, detail: text.slice(label.length + 1) };
}

/** A hint without a command keeps the step's earlier command. */
export function describeStep({
  label,
  detail,
  command,
}: Step): Pick<StatusItem, 'text' | 'step' | 'command'> {
  const text = joinStatusText(label, detail);
  return { text, step: { label, detail }, ...(command && { command: capCommandText(command) }) };
}

/** Whether a hint's command is one more call: other code, or the same code after it has answered. */
function isAnotherCall({ command: known, commandOutput }: StatusItem, command: string): boolean {
  return Boolean(command && known) && (capCommandText(command) !== known || commandOutput !== undefined);
}

/**
 * Most steps keep their row while their target changes. A search has a row for each target, a command one for each
 * call; a hint that only adds the command is the same call.
 */
export function continuesItem(item: StatusItem, { label, detail, command }: Step): boolean {
  const known = stepOf(item);
  if (item.thinkingHeadline || known.label !== label || isAnotherCall(item, command)) return false;
  return known.detail === detail || matchStepGroupKind(joinStatusText(label, detail)) === null;
}

export function isBareThinking(item: StatusItem): boolean {
  const { label, detail } = stepOf(item);
  return !item.thinkingHeadline && label === 'Thinking' && !detail;
}

export function openStatusItems(timeline: Timeline): StatusItem[] {
  return timeline.filter((item): item is StatusItem => item.type === 'status' && !item.finalized);
}

/** Steps that stand open before the running turn were left by a crash, and don't count. */
export function openStepsOfTurn(timeline: Timeline): StatusItem[] {
  return openStatusItems(itemsOfRunningTurn(timeline));
}

/** Puts an open item into its finished form; `endedAt` is null when nobody knows. */
export function finalizeTimelineItem(item: StatusItem, endedAt: number | null = Date.now()): void {
  item.text = settledStatusText(item, endedAt);
  item.finalized = true;
  delete item.step;
}

export function settledStatusText(item: StatusItem, endedAt: number | null): string {
  if (item.thinkingHeadline) return item.thinkingHeadline;
  const { label, detail } = item.text ? stepOf(item) : { label: 'Working', detail: '' };
  const text = joinStatusText(label, collapseMultilineDetail(detail));
  const isBareActivity = label === 'Thinking' || (label === 'Working' && !text.startsWith('Working on'));
  const past = toPastTense(label);
  if (isBareActivity && item.timestamp && endedAt !== null) {
    return `${past} for ${formatDuration(Math.max(0, endedAt - item.timestamp))}`;
  }
  return past + text.slice(label.length);
}

/**
 * What an open item says when its step may not have been completed, in place of the past form. Null for mere thinking, and
 * for a stop: whatever ends the turn, it is stopped.
 */
export function describeCutOffStep(item: StatusItem): string | null {
  const { label, detail } = stepOf(item);
  if (item.thinkingHeadline || ['Thinking', 'Stopping'].includes(label)) return null;
  return `${CUT_OFF_PREFIX}${joinStatusText(label, collapseMultilineDetail(detail))}`;
}
