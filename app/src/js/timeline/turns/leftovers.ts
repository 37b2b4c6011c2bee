import type { Hub } from '../../core/hub.ts';
import type { Chat } from '../../core/records.ts';
import { openStatusItems, settleStatusItem } from '../activity/steps.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { settleCutOffCompactions } from '../reasoning/compaction.ts';

/**
 * Settles what a crash left open before a turn without a prompt begins: nothing in the timeline would set the two
 * apart.
 */
export function settleLeftovers(hub: Hub, chat: Chat): void {
  const timeline = chat.timeline ?? [];
  const steps = openStatusItems(timeline);
  const thoughts = timeline
    .filter((item) => item.type === 'thinking')
    .filter((item) => item.startedAt && !item.endedAt);
  const cutOff = settleCutOffCompactions(timeline);
  for (const step of steps) settleStatusItem(step, null);
  for (const thought of thoughts) {
    for (const part of thought.parts ?? []) part.completed = true;
    // Without a start the thought is never given an end.
    delete thought.startedAt;
  }
  if (cutOff || steps.length > 0 || thoughts.length > 0) saveChangedChat(hub, chat.id);
}
