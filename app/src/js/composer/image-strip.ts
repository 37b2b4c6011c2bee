/** The pictures that go out with the next prompt, above the text. */
import type { Hub } from '../core/hub.ts';
import type { ImageAttachment } from '../core/records.ts';
import { el, findById } from '../ui/dom.ts';
import { icon } from '../ui/icons.ts';

export function drawImageStrip(
  hub: Hub,
  images: readonly ImageAttachment[],
  removeAt: (index: number) => void,
): void {
  const strip = findById('composer-image-previews');
  if (!strip) return;
  hub.imagePreview.hideComposerImageHoverPreview();
  strip.classList.toggle('hidden', images.length === 0);
  strip.replaceChildren(...images.map((image, index) => drawItem(hub, image, index, () => removeAt(index))));
}

function drawItem(
  hub: Hub,
  { mime_type, data }: ImageAttachment,
  index: number,
  remove: () => void,
): HTMLElement {
  const { imagePreview } = hub;
  const source = `data:${mime_type};base64,${data}`;
  const alt = `Attached image ${index + 1}`;
  const enlarge = () => imagePreview.showComposerImageHoverPreview(item, source, alt);
  const shrink = () => {
    if (imagePreview.activeComposerHoverAnchor === item) imagePreview.hideComposerImageHoverPreview();
  };
  const open = () => {
    imagePreview.hideComposerImageHoverPreview();
    hub.openImagePreview(source, alt);
  };
  const thumbnail = el('img', {
    src: source,
    alt,
    loading: 'lazy',
    tabIndex: 0,
    attrs: { role: 'button' },
    on: {
      focus: enlarge,
      blur: shrink,
      click: open,
      keydown: (event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return;
        event.preventDefault();
        open();
      },
    },
  });
  const removeButton = el(
    'button',
    {
      class: 'composer-image-remove',
      type: 'button',
      attrs: { 'aria-label': `Remove image ${index + 1}` },
      on: { click: remove },
    },
    icon('x', { size: 12 }),
  );
  const item = el(
    'div',
    { class: 'composer-image-preview-item', on: { pointerenter: enlarge, pointerleave: shrink } },
    thumbnail,
    removeButton,
  );
  return item;
}
