/** Chats from before previews were items of their own keep their snapshots on activity rows. */
import type { TimelineItem } from '../../core/records.ts';
import type { StoredPreview } from './blender-preview.ts';

/** The last snapshot of each finished turn from `start` on, by the index of the item that it follows. */
export function planLegacyPreviews(
  timeline: readonly TimelineItem[],
  start: number,
  isProcessing: boolean,
): Map<number, StoredPreview> {
  const previews = new Map<number, StoredPreview>();
  let last: StoredPreview | null = null;
  let hasItem = false;
  for (let index = start; index <= timeline.length; index += 1) {
    const item = timeline[index];
    if (item?.type === 'blender_preview') hasItem = true;
    if (item?.type === 'status' && typeof item.blenderPreview?.path === 'string') last = item.blenderPreview;
    const turnIsOver = item ? item.type === 'user' : !isProcessing;
    if (!turnIsOver) continue;
    if (last && !hasItem) previews.set(index - 1, last);
    last = null;
    hasItem = false;
  }
  return previews;
}
