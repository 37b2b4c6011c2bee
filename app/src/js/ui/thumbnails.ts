/** Small pictures of files on the user's disk, for cards that are drawn again while their pictures stay. */
import { el } from './dom.ts';
import { keepPictureSize } from './picture-sizes.ts';

export interface PictureOptions {
  /** The address under which the page can load a stored path; empty when there is none. */
  resolveSrc(path: string): string;
  openPreview(source: string, label: string): void;
}

/** Stands in an element of the class `thumb` or `chat-image`, which says so when the file is gone. */
export function createThumbnail(source: string, alt: string): HTMLImageElement {
  // `loading` before the address, or the picture loads at once.
  const picture = el('img', { loading: 'lazy', src: source || undefined, alt });
  keepPictureSize(picture);
  return picture;
}

/**
 * Like `createThumbnail`, but hands out the pictures that the card shows now, each once, before it makes new ones: the
 * helper serves them uncached.
 */
export function reuseThumbnails(card: HTMLElement): typeof createThumbnail {
  const shown = new Map<string, HTMLImageElement[]>();
  for (const picture of card.querySelectorAll<HTMLImageElement>('.thumb img:not(.is-missing)')) {
    const source = picture.getAttribute('src') ?? '';
    shown.set(source, [...(shown.get(source) ?? []), picture]);
  }
  return (source, alt) => {
    const picture = shown.get(source)?.shift() ?? createThumbnail(source, alt);
    picture.alt = alt;
    return picture;
  };
}

/** For a control on a card: the click is nobody else's. */
export function ownClick(act: (button: HTMLButtonElement) => void) {
  return {
    click(event: MouseEvent & { currentTarget: HTMLButtonElement }) {
      event.stopPropagation();
      act(event.currentTarget);
    },
  };
}
