/** The text of one part of a word. */
export interface Piece {
  text: string;
  isQuoted: boolean;
}

/** Where a text comes from. Only what an unquoted expansion gives is split. */
export type Origin = 'quoted' | 'literal' | 'expanded';

const BLANKS = ' \t\n';

export const FIELDS_PER_PAUSE = 1_000;

/** Makes fields of the texts of one word. `IFS` names the separators; blanks among them count once for each run. */
export class FieldSplitter {
  private readonly fields: Piece[][] = [];
  private current: Piece[] | undefined;
  /** Blanks have ended the last field, and belong to a separator that follows them. */
  private endedByBlanks = false;
  private readonly separators: RegExp | undefined;

  /** `pause` gives the page its turn: a whole file may be split. */
  constructor(
    private readonly pause: () => Promise<void>,
    ifs = BLANKS,
  ) {
    const setOf = (characters: string[]) => `[${characters.join('').replace(/[\\\]^-]/g, '\\$&')}]`;
    const blanks = setOf([...ifs].filter((character) => BLANKS.includes(character)));
    const others = setOf([...ifs].filter((character) => !BLANKS.includes(character)));
    if (ifs !== '') this.separators = new RegExp(`${blanks}*(${others})${blanks}*|${blanks}+`, 'gu');
  }

  async add(text: string, origin: Origin): Promise<void> {
    if (origin !== 'expanded' || !this.separators) {
      this.extend(text, origin === 'quoted');
      return;
    }
    let start = 0;
    for (const { 0: found, 1: separator, index } of text.matchAll(this.separators)) {
      this.extend(text.slice(start, index), false);
      start = index + found.length;
      if (this.current) {
        this.endField();
        this.endedByBlanks = separator === undefined;
      } else if (separator !== undefined) {
        if (!this.endedByBlanks) this.fields.push([]);
        this.endedByBlanks = false;
      }
      if (this.fields.length % FIELDS_PER_PAUSE === 0) await this.pause();
    }
    this.extend(text.slice(start), false);
  }

  /** What comes next begins a field of its own. */
  endField(): void {
    if (this.current) this.fields.push(this.current);
    this.current = undefined;
    this.endedByBlanks = false;
  }

  finish(): Piece[][] {
    this.endField();
    return this.fields;
  }

  /** An empty text makes a field only in quotes. */
  private extend(text: string, isQuoted: boolean): void {
    if (text === '' && !isQuoted) return;
    this.current ??= [];
    this.current.push({ text, isQuoted });
  }
}
