/** The card of a batch of renders: thumbnails, and the asset ids that their uploads got. */
import { readText, readTrimmedText } from '../../core/outside-values.ts';
import { shellBridge } from '../../core/platform.ts';
import type { RenderGalleryImage, RenderGalleryItem } from '../../core/records.ts';
import { folderUrl } from '../../core/urls.ts';
import { findTagged } from '../../timeline/list/message-list.ts';
import { copyTextToClipboard } from '../../timeline/turns/message-meta.ts';
import { el } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { showNoticeToast } from '../../ui/notice-toast.ts';
import { isKeptOpen, keepOpenState } from '../../ui/open-state.ts';
import { ownClick, type PictureOptions, reuseThumbnails } from '../../ui/thumbnails.ts';
import {
  assetAddress,
  describeCount,
  isRenderFolder,
  listAssetIds,
  readGalleryTitle,
  sanitizeRenderGalleryImages,
} from './gallery-item.ts';

/**
 * Doubles as the index of the first tile that a collapsed card leaves out: with 30 images, tiles 0
 * to 23 are shown and showAll focuses tile 24. A card of exactly 24 images hides nothing and gets
 * no "Show all" button.
 */
const COLLAPSED_TILE_COUNT = 24;
const COPIED_RESET_MS = 1500;

export function createRenderGalleryElement(item: RenderGalleryItem, options: PictureOptions): HTMLElement {
  // The same id goes into both data attributes; findRenderGalleryElement looks the card up by
  // `data-gallery-id`.
  const id = readText(item.id);
  const element = el('div', {
    class: 'message assistant render-gallery-entry',
    dataset: { galleryId: id, timelineItemId: id },
  });
  updateRenderGalleryElement(element, item, options);
  return element;
}

export function findRenderGalleryElement(container: HTMLElement, galleryId: string): HTMLElement | null {
  return findTagged(container, 'data-gallery-id', galleryId);
}

/**
 * Rebuilds everything inside the card while the outer element stays the same, so references to it
 * remain good. What the rebuild would lose is gathered first: the focused control and the
 * thumbnails already there. It runs for the first drawing, for later changes of the item and again
 * from showAll.
 */
export function updateRenderGalleryElement(
  element: HTMLElement,
  item: RenderGalleryItem,
  options: PictureOptions,
): void {
  const images = sanitizeRenderGalleryImages(item.images);
  const title = readGalleryTitle(item.title);
  // The open state is kept under the item's id and not in the element, so a card once opened stays
  // open through later updates.
  const shown = isKeptOpen(item.id) ? images : images.slice(0, COLLAPSED_TILE_COUNT);
  // Each control names itself in `data-control`, by which its successor gets the focus.
  const focused = element.querySelector<HTMLElement>(':focus')?.dataset.control;
  // Must be asked for before replaceChildren below, while the old pictures still stand in the
  // element.
  const thumbnail = reuseThumbnails(element);

  function showAll(): void {
    // The state has to be set before the redraw, which reads it through isKeptOpen to decide how
    // many tiles to build.
    keepOpenState(item.id, true);
    updateRenderGalleryElement(element, item, options);
    // The redraw removes the "Show all" button and so finds no successor for its focus. The first
    // newly revealed tile takes it instead, and a keyboard user goes on from where the list had
    // ended.
    element.querySelectorAll<HTMLElement>('.render-thumb')[COLLAPSED_TILE_COUNT]?.focus();
  }

  const tiles = shown.map((image) => {
    // Resolved once, so the thumbnail and the preview that opens from it use the same address.
    const source = options.resolveSrc(image.path);
    return createTile(image, thumbnail(source, ''), () => options.openPreview(source, image.name));
  });
  // The comparison puts false in the button's place when no image is hidden. The live region at
  // the end starts empty with each rebuild; copyOnClick writes its outcome there.
  element.replaceChildren(
    el(
      'section',
      { class: 'card render-gallery', attrs: { 'aria-label': title ? `Renders: ${title}` : 'Renders' } },
      createHeader(title, images, readTrimmedText(item.dir)),
      el('div', { class: 'render-grid' }, tiles),
      shown.length < images.length &&
        el(
          'button',
          {
            class: 'render-show-all',
            type: 'button',
            dataset: { control: 'show-all' },
            on: ownClick(showAll),
          },
          `Show all ${images.length}`,
        ),
      el('span', { class: 'render-announcement', attrs: { 'aria-live': 'polite' } }),
    ),
  );
  // A control that the new content no longer has leaves the focus unset. preventScroll keeps the
  // page from jumping when an update arrives while the reader is elsewhere.
  if (focused) findTagged(element, 'data-control', focused)?.focus({ preventScroll: true });
}

function createHeader(title: string, images: readonly RenderGalleryImage[], folder: string): HTMLElement {
  // Taken from the whole batch, so "Copy IDs" also covers tiles that a collapsed card doesn't
  // show. An empty result leaves the button out.
  const assetIds = listAssetIds(images);
  return el(
    'header',
    { class: 'card-head' },
    el('span', { class: 'badge brass' }, icon('image', { size: 12 }), 'Renders'),
    title && el('span', { class: 'card-title', title }, title),
    el('span', { class: 'render-count' }, describeCount(images)),
    el(
      'div',
      { class: 'card-tools' },
      assetIds &&
        el(
          'button',
          {
            class: 'btn quiet small',
            type: 'button',
            attrs: { 'aria-label': 'Copy asset IDs' },
            dataset: { control: 'copy-ids' },
            on: copyOnClick(assetIds, 'Copy IDs'),
          },
          'Copy IDs',
        ),
      shellBridge()?.openExternal &&
        isRenderFolder(folder) &&
        el(
          'button',
          {
            class: 'btn quiet small',
            type: 'button',
            title: folder,
            attrs: { 'aria-label': 'Open render folder' },
            dataset: { control: 'open-folder' },
            on: ownClick(() => void openFolder(folder)),
          },
          icon('folder-open', { size: 14 }),
          el('span', {}, 'Open folder'),
        ),
    ),
  );
}

/**
 * The path, not the name, goes into the control's key, so two images of the same name in different
 * places keep their focus apart.
 */
function createTile(image: RenderGalleryImage, picture: HTMLImageElement, open: () => void): HTMLElement {
  const { name, path } = image;
  return el(
    'div',
    { class: 'render-tile' },
    el(
      'button',
      {
        class: 'render-thumb thumb',
        type: 'button',
        attrs: { 'aria-label': `Open ${name}` },
        dataset: { control: `open ${path}` },
        on: ownClick(open),
      },
      picture,
    ),
    el('div', { class: 'render-name', title: name }, name),
    el('div', { class: 'render-status' }, createUploadState(image)),
  );
}

/**
 * An asset id wins over an error: an image that has both shows the id. With neither, the status
 * stays empty.
 */
function createUploadState({
  name,
  path,
  asset_id: assetId,
  upload_error: error,
}: RenderGalleryImage): HTMLElement | null {
  // The copy button and the failure note share this key, so the focus passes from one to the other
  // when an upload's state changes between two updates.
  const dataset = { control: `upload ${path}` };
  if (assetId) {
    const address = assetAddress(assetId);
    const attrs = { 'aria-label': `Copy ${address} for ${name}` };
    // The clipboard gets the full address, while the button shows the bare id and returns to it
    // after the outcome.
    const on = copyOnClick(address, assetId);
    return el('button', { type: 'button', title: `Copy ${address}`, attrs, dataset, on }, assetId);
  }
  if (!error) return null;
  const attrs = { role: 'note', 'aria-label': `Upload failed: ${error}` };
  // A span takes no focus by itself; tabIndex 0 lets the keyboard reach the note, whose title and
  // label carry the reason.
  return el(
    'span',
    { class: 'render-upload-failed', tabIndex: 0, title: error, attrs, dataset },
    'Upload failed',
  );
}

/** The button tells for a moment what became of the copy, then reads `label` again. */
function copyOnClick(text: string, label: string) {
  // One timer for each button. If the card is rebuilt before it fires, it still holds the old
  // button and changes only the detached section around it.
  let reset: number | undefined;

  // An empty outcome is the reset: the label returns, both classes go and the announcement is
  // emptied.
  function show(button: HTMLButtonElement, outcome: 'Copied' | 'Copy failed' | ''): void {
    button.textContent = outcome || label;
    button.classList.toggle('copied', outcome === 'Copied');
    button.classList.toggle('copy-failed', outcome === 'Copy failed');
    button.closest('.render-gallery')?.querySelector('.render-announcement')?.replaceChildren(outcome);
  }

  async function copy(button: HTMLButtonElement): Promise<void> {
    try {
      await copyTextToClipboard(text);
      show(button, 'Copied');
    } catch (error) {
      console.warn('[render-gallery] Copy failed:', error);
      show(button, 'Copy failed');
    }
    // A second click restarts the wait. With copies done at 0 and 1,000 ms, the label returns at
    // 2,500 ms; without this line the first timer would wipe the second outcome at 1,500 ms.
    clearTimeout(reset);
    reset = window.setTimeout(() => show(button, ''), COPIED_RESET_MS);
  }

  return ownClick((button) => void copy(button));
}

/**
 * The button exists only for a folder that isRenderFolder accepted. The address is built inside
 * the try, so a failure there is also logged and shown.
 */
async function openFolder(folder: string): Promise<void> {
  try {
    await shellBridge()?.openExternal?.(folderUrl(folder));
  } catch (error) {
    console.warn('[render-gallery] Could not open the folder:', error);
    // Repeated failures replace the earlier toast instead of piling up.
    document.querySelector('.render-folder-toast')?.remove();
    showNoticeToast({
      icon: 'triangle-alert',
      title: 'Could not open the folder',
      detail: `It may have been moved or deleted: ${folder}`,
      class: 'render-folder-toast',
    });
  }
}
