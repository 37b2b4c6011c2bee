import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Hub } from '../core/hub.ts';
import { el } from './dom.ts';
import { ImagePreview } from './image-preview.ts';

/**
 * An empty SVG of a known size in a data address: it needs no server, and the expected places can
 * be worked out from its width and height.
 */
const pictureOf = (width: number, height: number) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`)}`;
const PICTURE = pictureOf(200, 100);

let hub: Hub;
let preview: ImagePreview;

beforeAll(async () => {
  const href = new URL('../../css/ui.css', import.meta.url).href;
  // Holds the tests back until the styles apply; without them the computed styles and places would
  // be others.
  await new Promise((loaded) => {
    document.head.append(el('link', { rel: 'stylesheet', href, on: { load: loaded } }));
  });
});

beforeEach(() => {
  // The members that a preview uses.
  const members: Partial<Hub> = {
    getLocalServerBaseUrl: () => 'http://localhost:1',
    captureModalFocus: vi.fn(),
    restoreFocusAfterModal: vi.fn(),
  };
  hub = members as Hub;
  preview = new ImagePreview(hub);
});

afterEach(() => document.body.replaceChildren());

test('a picture opens over the page and gives the focus back', () => {
  const close = el('button', { id: 'btn-close-image-preview' });
  const image = el('img', { id: 'image-preview-content' });
  const modal = el('div', { id: 'image-preview-modal', class: 'hidden' }, image, close);
  document.body.append(modal);

  // A blank source trims to an empty address, so the dialog stays hidden and the focus isn't
  // captured.
  preview.openImagePreview('  ');
  expect(modal.className).toBe('hidden');
  preview.openImagePreview(PICTURE, '');
  expect(modal.className).toBe('');
  expect(image).toMatchObject({ src: PICTURE, alt: 'Image preview' });
  expect(document.activeElement).toBe(close);

  preview.closeImagePreview();
  // The second call finds the dialog hidden and returns early, so the focus is given back just
  // once.
  preview.closeImagePreview();
  expect(image.hasAttribute('src')).toBe(false);
  expect(hub.captureModalFocus).toHaveBeenCalledOnce();
  expect(hub.restoreFocusAfterModal).toHaveBeenCalledOnce();
});

test('a picture that is gone is said to be, and the next one shows', async () => {
  const image = el('img', { id: 'image-preview-content' });
  const frame = el('div', { class: 'image-preview-frame' }, image);
  document.body.append(el('div', { id: 'image-preview-modal' }, frame));
  const shown = () => [image.checkVisibility(), getComputedStyle(frame, '::before').content];
  preview.openImagePreview('data:,gone');
  // The address loads but holds text and no picture. The error event comes later, hence the
  // polling.
  await expect.poll(shown).toEqual([false, '"Image unavailable"']);
  preview.openImagePreview(PICTURE);
  // No waiting here: opening takes the mark of the failed picture away at once, before the new one
  // has loaded.
  expect(shown()).toEqual([true, 'none']);
});

test('the button leaves a small picture to be seen', async () => {
  const image = el('img', { id: 'image-preview-content' });
  const close = el('button', { class: 'icon-btn image-preview-close' });
  const frame = el('div', { class: 'image-preview-frame' }, image, close);
  document.body.append(el('div', { id: 'image-preview-modal', class: 'modal' }, frame));
  preview.openImagePreview(pictureOf(20, 20));
  // Until the picture is decoded its box may not have its real size.
  await image.decode();
  const { x, y, width, height } = image.getBoundingClientRect();
  expect(width).toBe(20);
  // Asks which element lies topmost at the picture's centre; a button over it would be found
  // instead.
  expect(document.elementFromPoint(x + width / 2, y + height / 2)).toBe(image);
});

const nextFrame = () => new Promise(requestAnimationFrame);

/**
 * Shows the preview for a 40 px chip at this place and returns once it is positioned. The chip
 * stands in a scrolling container, so that its scroll events are those of an inner element.
 */
async function showBeside(left: number, top: number) {
  const chip = el('button', {
    style: { position: 'absolute', left: `${left}px`, top: `${top}px`, width: '40px', height: '40px' },
  });
  const scroller = el('div', { style: { position: 'fixed', inset: '0', overflow: 'auto' } }, chip);
  scroller.append(el('div', { style: { height: '3000px' } }));
  document.body.append(scroller);
  preview.showComposerImageHoverPreview(chip, PICTURE);
  const shown = preview.ensureComposerImageHoverPreview();
  // Left stays at 0px while the picture has no size; the load event brings the real place.
  await vi.waitFor(() => expect(shown.style.left).not.toBe('0px'));
  return { chip, scroller, shown };
}

// The picture is 200 by 100. Above: 300 - 100 - 12 = 188. Near the top, 20 - 112 is negative, so
// it goes below: 20 + 40 + 12 = 72. At the left edge, 0 + 20 - 100 = -80 is raised to the margin
// of 16.
test.each([
  ['above the chip', 400, 300, { left: '320px', top: '188px' }, 'top'],
  ['below a chip near the top edge', 400, 20, { left: '320px', top: '72px' }, 'bottom'],
  ['inside the window at its left edge', 0, 300, { left: '16px', top: '188px' }, 'top'],
])('an attachment shows larger %s', async (_name, left, top, place, side) => {
  const { shown } = await showBeside(left, top);
  expect(shown.style).toMatchObject(place);
  expect(shown.dataset.side).toBe(side);
});

test('the enlargement moves with its chip and goes with it', async () => {
  const { chip, scroller, shown } = await showBeside(400, 300);
  scroller.scrollTop = 50;
  // Scroll events come with the rendering of a frame and not with the assignment.
  await nextFrame();
  await nextFrame();
  expect(shown.style.top).toBe('138px');

  chip.remove();
  // Removing the chip sends no event that the preview listens to; the resize makes it look at its
  // anchor again.
  window.dispatchEvent(new Event('resize'));
  expect(shown.classList.contains('visible')).toBe(false);
  expect(preview.activeComposerHoverAnchor).toBeNull();
});
