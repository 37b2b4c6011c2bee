import { readText } from '../core/outside-values.ts';
import type { ImageAttachment } from '../core/records.ts';

export const MAX_COMPOSER_IMAGES = 4;
const MAX_COMPOSER_IMAGE_BYTES = 5 * 1024 * 1024;
const SUPPORTED_COMPOSER_IMAGE_MIME_TYPES: ReadonlySet<string> = new Set([
  'image/png',
  'image/jpeg',
  'image/jpg',
  'image/webp',
  'image/gif',
]);

const OLDER_TYPE_NAMES: ReadonlyMap<string, string> = new Map([
  ['image/x-png', 'image/png'],
  ['image/pjpeg', 'image/jpeg'],
]);

/** 512 B, 1.5 KB, 5.0 MB, 10 MB. */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B';
  const units = ['B', 'KB', 'MB', 'GB'];
  const power = Math.min(Math.floor(Math.log2(bytes) / 10), units.length - 1);
  const value = bytes / 1024 ** power;
  return `${value.toFixed(power === 0 || value >= 10 ? 0 : 1)} ${units[power]}`;
}

function normalizeComposerImageMimeType(type: string): string {
  const declared = type.trim().toLowerCase();
  return OLDER_TYPE_NAMES.get(declared) ?? declared;
}

/** Fails with the message that the user gets to see. */
function checkType({ type, size }: Pick<File, 'type' | 'size'>): string {
  const mimeType = normalizeComposerImageMimeType(type);
  if (!mimeType.startsWith('image/')) throw new Error('Only image files are supported.');
  if (!SUPPORTED_COMPOSER_IMAGE_MIME_TYPES.has(mimeType)) {
    throw new Error('Supported image formats are PNG, JPEG, WEBP, and GIF.');
  }
  if (size > MAX_COMPOSER_IMAGE_BYTES) {
    throw new Error(`Each image must be ${formatBytes(MAX_COMPOSER_IMAGE_BYTES)} or smaller.`);
  }
  return mimeType;
}

function readDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(readText(reader.result));
    reader.onerror = () => reject(new Error('Failed to read image from clipboard.'));
    reader.readAsDataURL(file);
  });
}

export async function readComposerImageFile(file: File): Promise<ImageAttachment> {
  const mimeType = checkType(file);
  const dataUrl = await readDataUrl(file);
  if (!dataUrl) throw new Error('Clipboard image could not be processed.');
  const comma = dataUrl.indexOf(',');
  if (comma < 0) throw new Error('Clipboard image format is invalid.');
  const data = dataUrl.slice(comma + 1).trim();
  if (!data) throw new Error('Clipboard image is empty.');
  return { mime_type: mimeType, data };
}

/** A copied picture may come with the text beside it, which is pasted as usual. */
export function imagesFromClipboard(clipboard: DataTransfer | null): { files: File[]; hasText: boolean } {
  const items = [...(clipboard?.items ?? [])];
  return {
    files: items
      .filter(({ kind, type }) => kind === 'file' && type.startsWith('image/'))
      .map((item) => item.getAsFile())
      .filter((file) => file !== null),
    hasText: items.some(({ kind, type }) => kind === 'string' && type === 'text/plain'),
  };
}
