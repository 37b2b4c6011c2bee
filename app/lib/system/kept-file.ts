/**
 * The host's own records that the user can't do without, with one rule for reading and one for writing them. Each file has
 * a twin of the same content: a power cut or a failing disk may empty or halve a file that seemed to be written.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { errorMessage, isMissingPath } from '../../src/js/core/errors.ts';
import { readRecord } from '../../src/js/core/outside-values.ts';
import { OWNER_ONLY, replaceFile } from './replace-file.ts';
import { whenFree } from './when-free.ts';

type Fields = Readonly<Record<string, unknown>>;

export class KeptFile {
  private readonly places: readonly [string, string];
  /** What the last read found and couldn't open. Empty when one of the two files has opened. */
  private unopened: readonly Buffer[] = [];

  constructor(
    path: string,
    private readonly decode = (content: Buffer) => content.toString('utf8'),
  ) {
    this.places = [path, `${path}.twin`];
  }

  /** The last read found something, and could open none of it. */
  get isUnopened(): boolean {
    return this.unopened.length > 0;
  }

  /** Null when no file opens. Rejects while another program holds one that may be whole: nothing may replace it then. */
  async read(): Promise<Fields | null> {
    this.unopened = [];
    const unopened: Buffer[] = [];
    let obstacle: unknown;
    for (const place of this.places) {
      const content = await whenFree(() => readFile(place)).catch((error: unknown) => {
        if (!isMissingPath(error)) obstacle = error;
        return null;
      });
      const fields = content && this.open(place, content);
      if (fields) return fields;
      if (content && !unopened[0]?.equals(content)) unopened.push(content);
    }
    if (obstacle) throw obstacle;
    this.unopened = unopened;
    return null;
  }

  /** For whoever can't wait. Null also for a file that is held. */
  readNow(): Fields | null {
    for (const place of this.places) {
      try {
        const fields = this.open(place, readFileSync(place));
        if (fields) return fields;
      } catch (error) {
        if (!isMissingPath(error)) console.error(`[FILES] Failed to read ${place}:`, errorMessage(error));
      }
    }
    return null;
  }

  private open(place: string, content: Buffer): Fields | null {
    try {
      const fields = readRecord(this.decode(content));
      if (!fields) throw new Error('The file is damaged');
      return fields;
    } catch (error) {
      console.error(`[FILES] Failed to open ${place}:`, errorMessage(error));
      return null;
    }
  }

  /** Comes after a `read`, on which the content builds. What that couldn't open stays beside the file. */
  async write(content: string | Uint8Array): Promise<void> {
    const [path, twin] = this.places;
    for (const left of this.unopened) await replaceFile(`${path}.unopened-${randomUUID()}`, left, OWNER_ONLY);
    this.unopened = [];
    await replaceFile(path, content, OWNER_ONLY);
    await replaceFile(twin, content, OWNER_ONLY).catch((error: unknown) => {
      // The file itself is whole.
      console.error(`[FILES] Failed to write ${twin}:`, errorMessage(error));
    });
  }
}
