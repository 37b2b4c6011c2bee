/** What a crash, an exit or a lost connection leaves open in a chat's timeline. */
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { Chat, TimelineItem } from '../../core/records.ts';
import { describeCutOffStep, finalizeTimelineItem, openStatusItems } from '../activity/steps.ts';
import { RUNTIME_SETUP_LABEL } from '../list/constants.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { settleCutOffCompactions } from '../reasoning/compaction.ts';
import { itemsOfRunningTurn, type Timeline } from './turns.ts';

export const CUT_OFF_BY_CONNECTION =
  'The connection was lost before this turn finished. Its last step may be incomplete.';
const CUT_OFF_BY_EXIT = 'Quorvex closed before this turn finished. Its last step may be incomplete.';

/**
 * Settles what a crash left open before a turn without a prompt begins: nothing in the timeline would set the two
 * apart.
 */
export function settleLeftovers(hub: Hub, chat: Chat): void {
  if (settleOpenItems(chat.timeline ?? [])) saveChangedChat(hub, chat.id);
}

/** An installation ends with its page. Earlier versions told its row by the text alone. */
export function isEndedRuntimeSetup(item: TimelineItem): boolean {
  if (item.type !== 'status') return false;
  return item.isRuntimeSetup === true || readText(item.text).startsWith(RUNTIME_SETUP_LABEL);
}

/** Ends the turn that ran when the application was closed or crashed, as a lost connection ends one on screen. */
export function endCutOffTurn(timeline: TimelineItem[]): void {
  for (const step of openStatusItems(itemsOfRunningTurn(timeline))) {
    const interrupted = describeCutOffStep(step);
    finalizeTimelineItem(step, null);
    step.text = interrupted ?? step.text;
  }
  settleOpenItems(timeline);
  const last = timeline.at(-1);
  // The time since then wasn't work.
  const timestamp = last?.timestamp ?? 0;
  timeline.push({ type: 'error', id: `cut-off-${last?.id}`, timestamp, content: CUT_OFF_BY_EXIT });
}

function settleOpenItems(timeline: Timeline): boolean {
  const steps = openStatusItems(timeline);
  const thoughts = timeline
    .filter((item) => item.type === 'thinking')
    .filter((item) => item.startedAt && !item.endedAt);
  const cutOff = settleCutOffCompactions(timeline);
  for (const step of steps) finalizeTimelineItem(step, null);
  for (const thought of thoughts) {
    for (const part of thought.parts ?? []) part.completed = true;
    // Without a start the thought is never given an end.
    delete thought.startedAt;
  }
  return cutOff || steps.length > 0 || thoughts.length > 0;
}
