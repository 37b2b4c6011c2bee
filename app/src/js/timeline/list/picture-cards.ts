/** Galleries and effect sheets in the list: both grow in place while their turn runs. */
import {
  createRenderGalleryElement,
  findRenderGalleryElement,
  updateRenderGalleryElement,
} from '../../cards/renders/render-gallery.ts';
import type { Hub } from '../../core/hub.ts';
import type { RenderGalleryItem, VfxSheetItem } from '../../core/records.ts';
import { scrollChatMessagesToEnd } from '../../ui/chat-scroll.ts';
import type { PictureOptions } from '../../ui/thumbnails.ts';
import { createVfxSheetElement, findVfxSheetElement, updateVfxSheetElement } from '../vfx/vfx-sheet.ts';
import { appendLive, messageList } from './message-list.ts';
import { fadeOutChatWelcome } from './welcome.ts';

type PictureCardItem = RenderGalleryItem | VfxSheetItem;

/**
 * Both callbacks look up the hub's method when they are called, so a card drawn earlier follows a
 * later replacement of openImagePreview.
 */
function getRenderGalleryOptions(hub: Hub): PictureOptions {
  return {
    resolveSrc: (path) => hub.normalizeLocalPreviewSrc(path),
    openPreview: (source, label) => hub.openImagePreview(source, label),
  };
}

export function createPictureCard(hub: Hub, item: PictureCardItem): HTMLElement {
  const options = getRenderGalleryOptions(hub);
  // Whatever is not a vfx_sheet is drawn as a gallery; the type leaves no third case.
  return item.type === 'vfx_sheet'
    ? createVfxSheetElement(item, options)
    : createRenderGalleryElement(item, options);
}

/** An older card that lies above the items drawn stays off the page. */
export function syncPictureCard(hub: Hub, item: PictureCardItem, created: boolean): void {
  const list = messageList();
  if (!list) return;
  // The finder must match the item's type, since the card it returns goes to the update function
  // of that same type below.
  const find = item.type === 'vfx_sheet' ? findVfxSheetElement : findRenderGalleryElement;
  const card = find(list, item.id);
  // A missing card for an item that is not new means it lies outside the drawn part. Appending it
  // would put an old card at the end of the list.
  if (!card && !created) return;
  if (!card) {
    fadeOutChatWelcome();
    appendLive(hub, createPictureCard(hub, item));
  } else if (item.type === 'vfx_sheet') updateVfxSheetElement(card, item, getRenderGalleryOptions(hub));
  else updateRenderGalleryElement(card, item, getRenderGalleryOptions(hub));
  // Reached after an append and after an update alike, because a card that grows in place also
  // pushes the end of the list down.
  scrollChatMessagesToEnd();
}
