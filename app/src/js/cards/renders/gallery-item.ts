/** The record of a batch of renders. Frames and stored chats may hold anything, so both are cleaned here. */
import { cutText } from '../../core/cut-text.ts';
import { isRecord, readList, readTrimmedText, toFiniteNumber } from '../../core/outside-values.ts';
import { randomId } from '../../core/random-id.ts';
import type { RenderGalleryImage, RenderGalleryItem, TimelineItem } from '../../core/records.ts';
import { counted, lastNameOf } from '../../core/text.ts';

const MAX_IMAGES = 500;
const NAME_MAX = 120;
const TITLE_MAX = 120;
const UPLOAD_ERROR_MAX = 300;
const GALLERY_ID_MAX = 200;
const ASSET_ID_PATTERN = /^\d{1,20}$/;
/** Further up, the user wouldn't see the uploads arrive. */
const RECENT_TIMELINE_ITEMS = 8;

const RENDER_FOLDER = /[\\/]Quorvex[\\/]Renders[\\/][^\\/]+[\\/]?$/;
/** From the root or a drive. The host opens no folder of another computer. */
const LOCAL_FOLDER = /^(?:[a-z]:[\\/]|[\\/](?![\\/]))/i;

export interface GalleryChange {
  item: RenderGalleryItem;
  created: boolean;
  /** The gallery further up, when `item` only repeats its uploads. */
  updated?: RenderGalleryItem;
}

const readShortText = (value: unknown, maxLength: number) => cutText(readTrimmedText(value), maxLength);

export const readGalleryTitle = (value: unknown): string => readShortText(value, TITLE_MAX);

function readSide(value: unknown): number | null {
  const pixels = toFiniteNumber(value);
  return pixels !== null && Number.isInteger(pixels) && pixels > 0 ? pixels : null;
}

function nameOfFile(path: string): string {
  const file = lastNameOf(path);
  return file.replace(/\.[^.]*$/, '') || file;
}

function sanitizeImage(raw: unknown): RenderGalleryImage | null {
  if (!isRecord(raw)) return null;
  const path = readTrimmedText(raw.path);
  if (!path) return null;
  const [width, height] = [readSide(raw.width), readSide(raw.height)];
  const assetId = Number.isSafeInteger(raw.asset_id) ? String(raw.asset_id) : readTrimmedText(raw.asset_id);
  const uploadError = readShortText(raw.upload_error, UPLOAD_ERROR_MAX);
  return {
    name: readShortText(raw.name, NAME_MAX) || cutText(nameOfFile(path), NAME_MAX),
    path,
    ...(width && height && { width, height }),
    ...(ASSET_ID_PATTERN.test(assetId) && { asset_id: assetId }),
    ...(uploadError && { upload_error: uploadError }),
  };
}

/** One image for each path: in its first place, with its last values. */
export function sanitizeRenderGalleryImages(list: unknown): RenderGalleryImage[] {
  const byPath = new Map<string, RenderGalleryImage>();
  for (const raw of readList(list)) {
    const image = sanitizeImage(raw);
    if (image) byPath.set(image.path, image);
  }
  return [...byPath.values()].slice(0, MAX_IMAGES);
}

export function mergeRenderGalleryImages(
  stored: unknown,
  incoming: readonly RenderGalleryImage[],
): RenderGalleryImage[] {
  return sanitizeRenderGalleryImages([...readList(stored), ...incoming]);
}

/** Changes the timeline in place. Null when the frame has nothing to show. */
export function upsertRenderGalleryItem(
  timeline: TimelineItem[],
  frame: Readonly<Record<string, unknown>>,
  now = Date.now(),
): GalleryChange | null {
  const galleryId = readShortText(frame.gallery_id, GALLERY_ID_MAX);
  const images = sanitizeRenderGalleryImages(frame.images);
  const title = readGalleryTitle(frame.title);
  const dir = readTrimmedText(frame.dir);
  const index = timeline.findLastIndex((item) => item.type === 'render_gallery' && item.id === galleryId);
  const known = galleryId ? timeline[index] : undefined;

  if (known?.type !== 'render_gallery') {
    if (images.length === 0) return null;
    const id = galleryId || `render-gallery-${now}-${randomId(6)}`;
    const item: RenderGalleryItem = { type: 'render_gallery', id, timestamp: now, title, dir, images };
    timeline.push(item);
    return { item, created: true };
  }

  if (title) known.title = title;
  if (dir) known.dir = dir;
  known.images = mergeRenderGalleryImages(known.images, images);
  const isRecent = index >= timeline.length - RECENT_TIMELINE_ITEMS;
  const reportsUploads = images.some((image) => image.asset_id || image.upload_error);
  if (isRecent || !reportsUploads) return { item: known, created: false };
  const copy: RenderGalleryItem = { ...known, id: `${known.id}-upload-${now}`, timestamp: now, images };
  timeline.push(copy);
  return { item: copy, created: true, updated: known };
}

export function describeCount(images: readonly RenderGalleryImage[]): string {
  const uploaded = images.filter((image) => image.asset_id).length;
  const count = counted(images.length, 'image', 'images');
  return uploaded > 0 ? `${count} · ${uploaded} uploaded` : count;
}

export const assetAddress = (assetId: string): string => `rbxassetid://${assetId}`;

/** Two columns, as a spreadsheet takes them. */
export function listAssetIds(images: readonly RenderGalleryImage[]): string {
  return images
    .flatMap(({ name, asset_id: id }) =>
      id ? [`${name.replace(/[\t\r\n]+/g, ' ')}\t${assetAddress(id)}`] : [],
    )
    .join('\n');
}

/** The folder comes from a frame, and opening just any path could run a program. */
export function isRenderFolder(folder: string): boolean {
  const path = folder.trim();
  return LOCAL_FOLDER.test(path) && RENDER_FOLDER.test(path) && !path.split(/[\\/]/).includes('..');
}
