/** Makes attached pictures small enough for the agent's provider before they are sent. */
import type { ImageAttachment } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';

/** The providers refuse sides of more than 2000 pixels when a request holds many pictures. */
export const IMAGE_MAX_DIMENSION = 1900;
export const IMAGE_MAX_BASE64_CHARS = 1.5 * 1024 * 1024;
const IMAGE_JPEG_QUALITY = 0.85;

export interface Size {
  width: number;
  height: number;
}

/** The size to encode a picture in; null for one that goes out as it is. */
export function sizeToSend({ width, height }: Size, base64Length: number): Size | null {
  const longest = Math.max(width, height);
  if (width === 0 || height === 0) return null;
  if (longest <= IMAGE_MAX_DIMENSION && base64Length <= IMAGE_MAX_BASE64_CHARS) return null;
  const scale = Math.min(1, IMAGE_MAX_DIMENSION / longest);
  return {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  };
}

async function loadImageFromDataUrl(src: string): Promise<HTMLImageElement> {
  const picture = el('img', { src });
  await picture.decode().catch((cause: unknown) => {
    throw new Error('Image decode failed', { cause });
  });
  return picture;
}

async function downscale(image: ImageAttachment): Promise<ImageAttachment> {
  const { mime_type: type, data } = image;
  // A GIF would lose its animation.
  if (!type.startsWith('image/') || type === 'image/gif') return image;
  const picture = await loadImageFromDataUrl(`data:${type};base64,${data}`);
  const size = sizeToSend({ width: picture.naturalWidth, height: picture.naturalHeight }, data.length);
  const canvas = el('canvas', size ?? {});
  const context = canvas.getContext('2d');
  if (!size || !context) return image;
  context.drawImage(picture, 0, 0, size.width, size.height);

  const newType = type === 'image/png' ? 'image/png' : 'image/jpeg';
  const [, encoded = ''] = canvas.toDataURL(newType, IMAGE_JPEG_QUALITY).split(',');
  return encoded && encoded.length < data.length ? { mime_type: newType, data: encoded } : image;
}

/** Never rejects: a picture that can't be made smaller goes out as it was attached. */
export async function downscaleImageIfNeeded(image: ImageAttachment): Promise<ImageAttachment> {
  try {
    return await downscale(image);
  } catch (error) {
    console.warn('[IMAGE] Downscale skipped:', error);
    return image;
  }
}

export function normalizeOutgoingImages(images: readonly ImageAttachment[]): Promise<ImageAttachment[]> {
  return Promise.all(images.map(downscaleImageIfNeeded));
}
