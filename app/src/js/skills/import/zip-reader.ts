/** Reads the Markdown of a ZIP archive. No size that the archive declares is trusted. */

import { delay } from '../../core/delay.ts';
import { formatBytes, LIMITS } from '../format/limits.ts';
import { isMarkdownPath } from '../format/skill-format.ts';
import type { ImportEntry } from './import-records.ts';
import { isJunkPath } from './paths.ts';

export const ZIP_LIMITS = Object.freeze({
  archiveBytes: 1024 * 1024,
  entries: 50,
  fileBytes: LIMITS.referenceBytesMax,
  totalBytes: LIMITS.totalMax,
});

type Bytes = Uint8Array<ArrayBuffer>;

const END_RECORD = { signature: 0x06054b50, size: 22, farthestFromEnd: 65_558 };
const DIRECTORY_HEADER = { signature: 0x02014b50, size: 46 };
const LOCAL_HEADER = { signature: 0x04034b50, size: 30 };
const ENCRYPTED = 1;
const STORED = 0;
const DEFLATED = 8;
/** No real folder is that deep, and every link of a file is resolved against its path. */
const MAX_PATH_LENGTH = 1024;

/** The decoder inflates all that it is handed in one go, and deflate packs up to a thousand bytes into one. */
const SLICE_BYTES = 512;
const BYTES_BETWEEN_PAUSES = 64 * SLICE_BYTES;

interface DirectoryEntry {
  path: string;
  /** The entry has a password. A stored file would else be taken for garbled text. */
  isEncrypted: boolean;
  method: number;
  packedSize: number;
  declaredSize: number;
  headerAt: number;
}

export function refuseLargeArchive(size: number, limits = ZIP_LIMITS): void {
  if (size <= limits.archiveBytes) return;
  throw new Error(
    `That zip is ${formatBytes(size)}. A skill zip can be up to ${formatBytes(limits.archiveBytes)}.`,
  );
}

const viewOf = (bytes: Bytes) => new DataView(bytes.buffer, bytes.byteOffset, bytes.length);

function holds(view: DataView, at: number, record: { signature: number; size: number }): boolean {
  return at + record.size <= view.byteLength && view.getUint32(at, true) === record.signature;
}

function findEndRecord(view: DataView): number {
  const first = Math.max(view.byteLength - END_RECORD.farthestFromEnd, 0);
  for (let at = view.byteLength - END_RECORD.size; at >= first; at -= 1) {
    if (holds(view, at, END_RECORD)) return at;
  }
  throw new Error("That file isn't a zip archive.");
}

/** Reads the directory as far as it is whole. */
function readDirectory(archive: Bytes, maxEntries: number): DirectoryEntry[] {
  const view = viewOf(archive);
  const end = findEndRecord(view);
  const count = view.getUint16(end + 10, true);
  if (count > maxEntries)
    throw new Error(`That zip has ${count} files. A skill zip can have up to ${maxEntries}.`);
  const entries: DirectoryEntry[] = [];
  let at = view.getUint32(end + 16, true);
  while (entries.length < count && holds(view, at, DIRECTORY_HEADER)) {
    const nameAt = at + DIRECTORY_HEADER.size;
    const nameEnd = nameAt + view.getUint16(at + 28, true);
    entries.push({
      path: new TextDecoder().decode(archive.subarray(nameAt, nameEnd)),
      isEncrypted: (view.getUint16(at + 8, true) & ENCRYPTED) !== 0,
      method: view.getUint16(at + 10, true),
      packedSize: view.getUint32(at + 20, true),
      declaredSize: view.getUint32(at + 24, true),
      headerAt: view.getUint32(at + 42, true),
    });
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return entries;
}

/** Null when they don't lie within the archive. */
function packedBytesOf(archive: Bytes, { headerAt, packedSize }: DirectoryEntry): Bytes | null {
  const view = viewOf(archive);
  if (!holds(view, headerAt, LOCAL_HEADER)) return null;
  const start =
    headerAt + LOCAL_HEADER.size + view.getUint16(headerAt + 26, true) + view.getUint16(headerAt + 28, true);
  return start + packedSize <= archive.length ? archive.subarray(start, start + packedSize) : null;
}

/** Null for an entry that gives nothing: a folder, junk, or one that is damaged. */
async function readEntry(archive: Bytes, entry: DirectoryEntry, budget: number): Promise<ImportEntry | null> {
  const { path, method } = entry;
  if (path.endsWith('/') || isJunkPath(path) || path.length > MAX_PATH_LENGTH) return null;
  if (!isMarkdownPath(path)) return { path, text: '' };
  if (entry.isEncrypted || (method !== STORED && method !== DEFLATED)) return { path, unsupported: true };
  if (entry.declaredSize > budget) return { path, tooLarge: true };
  const packed = packedBytesOf(archive, entry);
  if (!packed) return null;
  const bytes = method === STORED ? packed : await inflateBounded(packed, budget);
  return bytes && bytes.length <= budget ? { path, bytes } : { path, tooLarge: true };
}

export async function readZipEntries(archive: Bytes, limits = ZIP_LIMITS): Promise<ImportEntry[]> {
  refuseLargeArchive(archive.length, limits);
  const entries: ImportEntry[] = [];
  let bytesLeft = limits.totalBytes;
  for (const listed of readDirectory(archive, limits.entries)) {
    const entry = await readEntry(archive, listed, Math.min(limits.fileBytes, bytesLeft));
    if (!entry) continue;
    entries.push(entry);
    bytesLeft -= entry.bytes?.length ?? 0;
  }
  return entries;
}

/** Streams hand on their pieces without ever letting the page draw, so this one pauses by itself. */
function inSlices(data: Bytes): ReadableStream<BufferSource> {
  let at = 0;
  return new ReadableStream({
    async pull(controller) {
      if (at % BYTES_BETWEEN_PAUSES === 0) await delay(0);
      if (at >= data.length) return controller.close();
      controller.enqueue(data.subarray(at, at + SLICE_BYTES));
      at += SLICE_BYTES;
    },
  });
}

/** Null when the data grows beyond the limit, or is no deflate data. */
export async function inflateBounded(data: Bytes, limit: number): Promise<Bytes | null> {
  const reader = inSlices(data).pipeThrough(new DecompressionStream('deflate-raw')).getReader();
  const inflated = new Uint8Array(limit);
  let size = 0;
  try {
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      if (size + piece.value.length > limit) {
        await reader.cancel();
        return null;
      }
      inflated.set(piece.value, size);
      size += piece.value.length;
    }
  } catch {
    // The caller names the file among those that were left out.
    return null;
  }
  return inflated.slice(0, size);
}
