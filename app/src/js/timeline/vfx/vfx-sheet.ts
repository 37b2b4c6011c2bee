/** The contact sheet of an effect: its frames in playback order, each stamped with its time. */
import { readText } from '../../core/outside-values.ts';
import type { VfxSheetItem } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import { ownClick, type PictureOptions, reuseThumbnails } from '../../ui/thumbnails.ts';
import { findTagged } from '../list/message-list.ts';
import { formatVfxTime, readEffectName, sanitizeVfxFrames } from './sheet-item.ts';

export function createVfxSheetElement(item: VfxSheetItem, options: PictureOptions): HTMLElement {
  const id = readText(item.id);
  const element = el('div', {
    class: 'message assistant vfx-sheet-entry',
    dataset: { sheetId: id, timelineItemId: id },
  });
  updateVfxSheetElement(element, item, options);
  return element;
}

export function findVfxSheetElement(container: HTMLElement, sheetId: string): HTMLElement | null {
  return findTagged(container, 'data-sheet-id', sheetId);
}

export function updateVfxSheetElement(
  element: HTMLElement,
  item: VfxSheetItem,
  options: PictureOptions,
): void {
  const name = readEffectName(item.name) || 'Effect';
  const focused = element.querySelector<HTMLElement>('.vfx-sheet-thumb:focus')?.dataset;
  const thumbnail = reuseThumbnails(element);

  const thumbs = sanitizeVfxFrames(item.frames).map(({ path, time, width, height }, index) => {
    const stamp = time === undefined ? null : formatVfxTime(time);
    const label = `${name}, frame ${index + 1}${stamp ? ` at ${stamp}` : ''}`;
    const source = options.resolveSrc(path);
    const picture = thumbnail(source, label);
    picture.classList.add('vfx-sheet-img');
    return el(
      'button',
      {
        class: 'vfx-sheet-thumb thumb',
        type: 'button',
        title: label,
        attrs: { 'aria-label': `Open ${label}` },
        dataset: { path, index },
        style: width && height ? { 'aspect-ratio': `${width} / ${height}` } : {},
        on: ownClick(() => options.openPreview(source, label)),
      },
      picture,
      el('span', { class: 'vfx-sheet-stamp', attrs: { 'aria-hidden': true } }, stamp ?? `#${index + 1}`),
    );
  });
  element.replaceChildren(
    el(
      'section',
      { class: 'vfx-sheet', attrs: { 'aria-label': `VFX preview sheet: ${name}` } },
      el(
        'ol',
        { class: 'vfx-sheet-grid' },
        thumbs.map((thumb) => el('li', { class: 'vfx-sheet-frame' }, thumb)),
      ),
    ),
  );

  // Two frames may share a file.
  const successors = thumbs.filter(({ dataset }) => dataset.path === focused?.path);
  const successor = successors.find(({ dataset }) => dataset.index === focused?.index) ?? successors[0];
  successor?.focus({ preventScroll: true });
}
