/**
 * Long JSON texts, made in steps that leave the page its turns. The most expensive step hands their bytes to the browser.
 * A chat that grows is saved again and again, so what stands in it as before goes out as the bytes of the last time.
 */
import { cutText } from '../../core/cut-text.ts';
import { EMPTY_TEXT_HASH, hashStringInto } from '../../core/text-hash.ts';
import type { WorkSlices } from './work-slices.ts';

/** The text of one JSON object. Its opening brace is a part of its own, so that a field can be put behind it. */
export type JsonParts = readonly (string | Blob)[];

/** The bytes of texts that a save has written. */
export type WrittenTexts = ReadonlyMap<string, Blob>;

/** So much is handed over in about a millisecond. */
const TEXT_LENGTH = 64_000;

export function encodeJson(text: string): JsonParts {
  return ['{', text.slice(1)];
}

export class JsonWriter {
  /** Length of the written text in UTF-16 units. */
  length = 0;
  /** For the next save. */
  readonly written = new Map<string, Blob>();
  private hashState = EMPTY_TEXT_HASH;
  private readonly parts: (string | Blob)[] = [];
  private open = '';

  constructor(
    private readonly slices: WorkSlices,
    private readonly writtenBefore: WrittenTexts = new Map(),
  ) {}

  async add(text: string): Promise<void> {
    for (let start = 0; start < text.length; ) {
      // A pasted log or a picture can be megabytes long.
      const piece = cutText(text.slice(start, start + TEXT_LENGTH + 1), TEXT_LENGTH);
      start += piece.length;
      this.length += piece.length;
      this.hashState = hashStringInto(this.hashState, piece);
      this.open += piece;
      if (this.open.length >= TEXT_LENGTH) this.takeBytes();
      if (this.slices.isOver) await this.slices.next();
    }
  }

  /** What follows is cut as it was last time, however long the text before it has become. */
  beginPart(): void {
    this.parts.push(this.open);
    this.open = '';
  }

  get hash(): string {
    return this.hashState.toString(16);
  }

  finish(): JsonParts {
    return [...this.parts, this.open];
  }

  private takeBytes(): void {
    const bytes = this.writtenBefore.get(this.open) ?? new Blob([this.open]);
    this.written.set(this.open, bytes);
    this.parts.push(bytes);
    this.open = '';
  }
}
