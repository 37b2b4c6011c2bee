/*
 * Shows pictures in a dialog found by its id, and in a floating box that is made on first use.
 * Both ways turn their source into an address first and do nothing when it is empty. The box
 * belongs to `activeComposerHoverAnchor`: showing sets it, and the picture's load, a resize or a
 * scroll places the box again. Hiding clears it, and so does placing once the anchor has gone.
 */
import type { ComposerHoverPreviewApi, ImagePreviewApi } from '../core/contracts/link.ts';
import type { Hub } from '../core/hub.ts';
import { el, findById } from './dom.ts';
import { placeBesideAnchor } from './hover-placement.ts';
import { toImageSource } from './local-image-source.ts';
import { hideDialog, showDialog } from './modals.ts';
import { isShown } from './screens.ts';

const MODAL = 'image-preview-modal';
const DEFAULT_ALT = 'Image preview';

/** Pictures at full size over the page, and enlarged beside an attachment of the composer. */
export class ImagePreview implements ImagePreviewApi, ComposerHoverPreviewApi {
  activeComposerHoverAnchor: HTMLElement | null = null;
  private composerImageHoverPreviewEl: HTMLElement | null = null;
  private composerImageHoverPreviewImageEl: HTMLImageElement | null = null;
  /**
   * Outlives the box: a box that is made anew uses the listeners of the first, as they read the
   * current fields.
   */
  private composerImageHoverPreviewListenersBound = false;

  constructor(private readonly hub: Hub) {}

  normalizeLocalPreviewSrc(source: unknown): string {
    return toImageSource(source, this.hub.getLocalServerBaseUrl());
  }

  openImagePreview(source: unknown, altText = DEFAULT_ALT): void {
    const address = this.normalizeLocalPreviewSrc(source);
    const image = findById('image-preview-content', HTMLImageElement);
    if (!address || !image) return;
    // Before the new address is set, or the mark of an earlier failure would stay on this picture.
    image.classList.remove('is-missing');
    // Assigned and not added, so that repeated opening leaves one handler.
    image.onerror = () => image.classList.add('is-missing');
    image.src = address;
    // The parameter's default covers just undefined; an empty text gets the default here.
    image.alt = altText || DEFAULT_ALT;
    showDialog(this.hub, MODAL, findById('btn-close-image-preview'));
  }

  closeImagePreview(): void {
    // Closing twice must not give the focus back twice.
    if (!isShown(MODAL)) return;
    clearImage(findById('image-preview-content', HTMLImageElement));
    hideDialog(this.hub, MODAL);
  }

  showComposerImageHoverPreview(anchor: HTMLElement | null, source: unknown, altText = DEFAULT_ALT): void {
    const address = this.normalizeLocalPreviewSrc(source);
    // An anchor that has left the page can't be measured. A preview already shown for another one
    // stays as it is.
    if (!anchor?.isConnected || !address) return;
    const preview = this.ensureComposerImageHoverPreview();
    this.activeComposerHoverAnchor = anchor;
    preview.classList.add('visible');
    preview.dataset.side = 'top';
    const image = this.composerImageHoverPreviewImageEl;
    if (image) {
      image.src = address;
      image.alt = altText || DEFAULT_ALT;
    }
    // Places the box at once if the picture has its size already; otherwise its load event does.
    this.positionComposerImageHoverPreview();
  }

  /**
   * Can be called at any time, also before the box exists. Left and top are removed, so the next
   * showing begins without the old place.
   */
  hideComposerImageHoverPreview(): void {
    this.activeComposerHoverAnchor = null;
    const preview = this.composerImageHoverPreviewEl;
    if (!preview) return;
    preview.classList.remove('visible');
    preview.style.removeProperty('left');
    preview.style.removeProperty('top');
    delete preview.dataset.side;
    clearImage(this.composerImageHoverPreviewImageEl);
  }

  positionComposerImageHoverPreview(): void {
    const { composerImageHoverPreviewEl: preview, activeComposerHoverAnchor: anchor } = this;
    if (!preview || !anchor || !preview.classList.contains('visible')) return;
    const anchorBox = anchor.getBoundingClientRect();
    // An anchor that isn't rendered measures 0 by 0. There is nothing to stand beside, so the
    // preview goes too.
    if (!anchor.isConnected || isEmpty(anchorBox)) {
      this.hideComposerImageHoverPreview();
      return;
    }
    // Measured where nothing narrows it.
    preview.style.left = '0px';
    preview.style.top = '0px';
    const box = preview.getBoundingClientRect();
    // The picture isn't there yet; its load event comes back here.
    if (isEmpty(box)) return;
    const view = { width: window.innerWidth, height: window.innerHeight };
    const { left, top, side } = placeBesideAnchor(anchorBox, box, view);
    preview.style.left = `${left}px`;
    preview.style.top = `${top}px`;
    // The side may differ from the 'top' that showing put there, when there was no room above.
    preview.dataset.side = side;
  }

  ensureComposerImageHoverPreview(): HTMLElement {
    // Whoever replaces the body's content takes the box along; then a new one is made and both
    // element fields are set again.
    if (this.composerImageHoverPreviewEl?.isConnected) return this.composerImageHoverPreviewEl;
    const reposition = () => this.positionComposerImageHoverPreview();
    const image = el('img', {
      class: 'composer-image-hover-preview-image',
      alt: '',
      on: { load: reposition },
    });
    const name = 'composer-image-hover-preview';
    const preview = el('div', { id: name, class: name, attrs: { 'aria-hidden': true } }, image);
    document.body.append(preview);
    this.composerImageHoverPreviewEl = preview;
    this.composerImageHoverPreviewImageEl = image;
    if (!this.composerImageHoverPreviewListenersBound) {
      // Set before the listeners are added and never reset, so each is bound once for this object.
      this.composerImageHoverPreviewListenersBound = true;
      window.addEventListener('resize', reposition);
      // Scrolls of inner containers don't bubble.
      document.addEventListener('scroll', reposition, { capture: true, passive: true });
    }
    return preview;
  }
}

/**
 * The attribute is removed and not emptied: an empty `src` fires an error event, which the
 * dialog's handler would take for a missing picture.
 */
function clearImage(image: HTMLImageElement | null): void {
  if (!image) return;
  image.removeAttribute('src');
  image.alt = '';
}

/**
 * Both must be zero: a box with just one side at zero still counts as placed.
 */
function isEmpty({ width, height }: DOMRectReadOnly): boolean {
  return width === 0 && height === 0;
}
