/** Frames whose pictures gather in one card: a batch of renders, the moments of an effect. */
import { upsertRenderGalleryItem } from '../../cards/renders/gallery-item.ts';
import type { Hub } from '../../core/hub.ts';
import { saveChangedChat } from '../../timeline/list/saved-changes.ts';
import { ensureTimelineForChat } from '../../timeline/list/timeline-writer.ts';
import { upsertVfxSheetItem } from '../../timeline/vfx/sheet-item.ts';
import type { FrameContext } from './frame-context.ts';

export function onRenderGallery(hub: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  // A frame without a chat, or one that the upsert makes nothing of, ends at the check below:
  // nothing is saved or drawn.
  const change = chat && upsertRenderGalleryItem(ensureTimelineForChat(chat), ctx.msg);
  if (!change) return;
  saveChangedChat(hub, chat.id, () => {
    // One frame can touch two items. This one gets false where the next call passes its created
    // flag, so it is drawn as an item that exists already.
    if (change.updated) hub.messageRenderer.syncRenderGalleryElement(change.updated, false);
    hub.messageRenderer.syncRenderGalleryElement(change.item, change.created);
  });
}

export function onVfxFrame(hub: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  const change = chat && upsertVfxSheetItem(ensureTimelineForChat(chat), ctx.msg);
  if (!change) return;
  // Drawing is handed over as a callback, so saveChangedChat decides when it runs.
  saveChangedChat(hub, chat.id, () => hub.messageRenderer.syncVfxSheetElement(change.item, change.created));
}
