/** What an open activity item stands for. Its text can't tell where the label ends, and its command may be cut. */
import type { StatusItem } from '../../core/records.ts';
import { matchStepGroupKind } from '../folds/step-kinds.ts';
import { joinStatusText } from './wording.ts';

export interface RunningStep {
  label: string;
  detail: string;
  /** As the hint brought it; empty without one. */
  command: string;
}

/** Never stored: no step outlives the page. */
const runningSteps = new WeakMap<object, RunningStep>();

/** A hint without a command keeps the step's earlier command. */
export function rememberStep(item: StatusItem, { label, detail, command }: RunningStep): void {
  runningSteps.set(item, { label, detail, command: command || (runningSteps.get(item)?.command ?? '') });
}

/** Of an item that no hint of this page has written, the first word counts as the label. */
export function stepOf(item: Pick<StatusItem, 'text' | 'command'>): RunningStep {
  const known = runningSteps.get(item);
  if (known) return known;
  const label = item.text.split(' ', 1)[0] ?? '';
  return { label, detail: item.text.slice(label.length + 1), command: item.command ?? '' };
}

/** Whether a hint's command is one more call: other code, or the same code after it has answered. */
function isAnotherCall(item: StatusItem, command: string): boolean {
  const known = stepOf(item).command;
  return Boolean(command && known) && (command !== known || item.commandOutput !== undefined);
}

/**
 * Most steps keep their row while their target changes. A search has a row for each target, a command one for each
 * call; a hint that only adds the command is the same call.
 */
export function continuesItem(item: StatusItem, { label, detail, command }: RunningStep): boolean {
  const known = stepOf(item);
  if (known.label !== label || isAnotherCall(item, command)) return false;
  return known.detail === detail || matchStepGroupKind(joinStatusText(label, detail)) === null;
}
