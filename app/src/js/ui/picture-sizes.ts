/**
 * A picture that is drawn again takes its room at once, whether it still has to load or its file is gone meanwhile: the
 * text below it must not jump. `thumbnails.css` lays out the class `is-sized`.
 */
const sizes = new Map<string, { width: number; height: number }>();
const missing = new Set<string>();

/** For a picture that has its address, but hasn't loaded yet. */
export function keepPictureSize(picture: HTMLImageElement): void {
  const source = picture.getAttribute('src') ?? '';
  picture.classList.toggle('is-missing', !source || missing.has(source));
  applySize(picture, source);
  picture.addEventListener('load', () => {
    // Data may be megabytes long, and is there at once.
    if (!/^data:/i.test(source)) {
      sizes.set(source, { width: picture.naturalWidth, height: picture.naturalHeight });
      missing.delete(source);
    }
    picture.classList.remove('is-missing');
    applySize(picture, source);
  });
  picture.addEventListener('error', () => {
    missing.add(source);
    picture.classList.add('is-missing');
  });
}

export function reloadMissingPictures(list: ParentNode): void {
  for (const picture of list.querySelectorAll<HTMLImageElement>('img.is-missing[src]')) {
    const { src } = picture;
    picture.src = src;
  }
}

function applySize(picture: HTMLImageElement, source: string): void {
  const size = sizes.get(source);
  if (!size?.width || !size.height) return;
  picture.classList.add('is-sized');
  picture.style.setProperty('--width', String(size.width));
  picture.style.setProperty('--height', String(size.height));
}
