import type { SearchOptions } from './search-options.ts';

/** Writes the selected lines of one text and the lines around them, while the text is read. */
export class SearchPrinter {
  private parts: string[] = [];
  private readonly isSilent: boolean;
  /** Under `-o` the matches come through `addMatch`, and their lines aren't printed. */
  readonly printsMatches: boolean;
  private readonly before: number;
  private readonly after: number;
  /** The last lines that weren't printed; the next selected line may claim them. */
  private readonly held: string[] = [];
  /** Lines that the last selected one still claims. */
  private owed = 0;
  private lastPrinted = 0;

  constructor(
    private readonly name: string | undefined,
    private readonly options: SearchOptions,
  ) {
    const { quiet, countOnly, filesWithMatches, filesWithoutMatch } = options;
    this.isSilent = quiet || countOnly || filesWithMatches || filesWithoutMatch;
    this.printsMatches = !this.isSilent && options.onlyMatching && !options.invertMatch;
    const printsContext = !this.isSilent && !this.printsMatches;
    this.before = printsContext ? options.beforeContext : 0;
    this.after = printsContext ? options.afterContext : 0;
  }

  /** What was written since the last call. */
  take(): string {
    const output = this.parts.join('');
    this.parts = [];
    return output;
  }

  get hasContext(): boolean {
    return this.before > 0 || this.after > 0;
  }

  get owesContext(): boolean {
    return this.owed > 0;
  }

  add(line: string, number: number, isSelected: boolean): void {
    if (isSelected) this.select(line, number);
    else if (this.owed > 0) {
      this.owed--;
      this.print(line, number, '-');
    } else if (this.before > 0) {
      this.held.push(line);
      if (this.held.length > this.before) this.held.shift();
    }
  }

  addMatch(text: string, number: number): void {
    if (text !== '') this.print(text, number, ':');
  }

  private select(line: string, number: number): void {
    if (this.isSilent || this.printsMatches) return;
    const first = number - this.held.length;
    if (this.hasContext && this.lastPrinted > 0 && first > this.lastPrinted + 1) this.parts.push('--\n');
    for (const [index, earlier] of this.held.entries()) this.print(earlier, first + index, '-');
    this.held.length = 0;
    this.print(line, number, ':');
    this.owed = this.after;
  }

  private print(text: string, number: number, separator: ':' | '-'): void {
    const name = this.name === undefined ? '' : this.name + separator;
    const position = this.options.lineNumbers ? number + separator : '';
    this.parts.push(`${name}${position}${text}\n`);
    this.lastPrinted = number;
  }
}
