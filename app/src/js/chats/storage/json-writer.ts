/**
 * Long JSON texts, made in steps that leave the page its turns. They are kept as bytes: as strings, many megabytes at
 * once would occupy the garbage collector, and a Blob made of everything at once holds the page for tenths of a second.
 */
import { EMPTY_TEXT_HASH, hashStringInto } from '../../core/text-hash.ts';
import { WorkSlices } from './work-slices.ts';

/** UTF-8 of one JSON object. */
export type JsonBytes = readonly Uint8Array<ArrayBuffer>[];

/** Most chats fit into the first; each following one is longer, up to what a Blob takes in a moment. */
const FIRST_SEGMENT_BYTES = 16_000;
const LONGEST_SEGMENT_BYTES = 256_000;
/** Hashing so many characters takes about two milliseconds; a pasted log or a picture can be longer. */
const HASH_CHUNK_LENGTH = 1_000_000;

const encoder = new TextEncoder();

export function encodeJson(text: string): JsonBytes {
  return [encoder.encode(text)];
}

export class JsonWriter {
  /** Length of the written text in UTF-16 units. */
  length = 0;
  private hashState = EMPTY_TEXT_HASH;
  private readonly full: Uint8Array<ArrayBuffer>[] = [];
  private segment = new Uint8Array(FIRST_SEGMENT_BYTES);
  private filled = 0;

  constructor(private readonly slices: WorkSlices) {}

  async add(text: string): Promise<void> {
    this.length += text.length;
    for (let start = 0; start < text.length; start += HASH_CHUNK_LENGTH) {
      const chunk = text.length > HASH_CHUNK_LENGTH ? text.slice(start, start + HASH_CHUNK_LENGTH) : text;
      this.hashState = hashStringInto(this.hashState, chunk);
      if (this.slices.isOver) await this.slices.next();
    }
    for (let rest = text; rest; ) {
      const { read, written } = encoder.encodeInto(rest, this.segment.subarray(this.filled));
      this.filled += written;
      rest = rest.slice(read);
      if (!rest) return;
      this.full.push(this.segment.subarray(0, this.filled));
      this.segment = new Uint8Array(Math.min(4 * this.segment.length, LONGEST_SEGMENT_BYTES));
      this.filled = 0;
      if (this.slices.isOver) await this.slices.next();
    }
  }

  get hash(): string {
    return this.hashState.toString(16);
  }

  finish(): JsonBytes {
    return [...this.full, this.segment.subarray(0, this.filled)];
  }
}

export async function toBlob(
  parts: readonly (string | Uint8Array<ArrayBuffer>)[],
  isUrgent?: () => boolean,
): Promise<Blob> {
  const slices = new WorkSlices(isUrgent);
  const blobs: Blob[] = [];
  for (const part of parts) {
    if (slices.isOver) await slices.next();
    blobs.push(new Blob([part]));
  }
  return new Blob(blobs);
}
