/**
 * Reads Markdown within bounds, so that no text can hold up the page. They count work and not time: a text looks the
 * same on every computer, however busy.
 */
import { Lexer, type Token, Tokenizer, type TokenizerObject, type TokensList } from 'marked';
import { standsAlone } from '../ui/sanitize.ts';

/**
 * The most characters of one text that are formatted. The rest shows as it stands: its elements would hold up the page.
 */
export const MAX_MARKDOWN_LENGTH = 200_000;
/** The most elements that are made for one text, however little each of them says. */
export const MAX_ELEMENTS = 6_000;
/** The most lines of one text that are formatted. Fenced code counts as one. */
const MAX_LINES = 20_000;
/** Longer blocks are logs and data, not prose. */
export const MAX_BLOCK_LENGTH = 60_000;
const MAX_PARAGRAPH_LENGTH = 20_000;
/** The layout of text without blanks grows with the square of its length: every line is cut anew. */
const MAX_WORD_LENGTH = 4_000;
const MAX_UNDERLINED_HEADING_LENGTH = 1_000;
/** Each try at a table reads as far as its end, and the next one may begin a line further down. */
const MAX_REFUSED_TABLES = 8;
/** The deepest nesting of lists and quotes, or of emphasis and links, that is formatted. */
const MAX_DEPTH = 16;
/** What stands in a list or a quote is read again at each level. */
const MAX_NESTED_LENGTH = 2 * MAX_MARKDOWN_LENGTH;
/** See `estimateEffort`. */
const MAX_EFFORT = 2_000_000;
/** The end of a comment or script may be far away, and the next one looks for it again. */
const MAX_SEARCHED_LENGTH = 2 * MAX_MARKDOWN_LENGTH;

/** HTML that hides all up to its end, blank lines included. */
const HIDING_HTML: readonly (readonly [start: RegExp, end: RegExp])[] = [
  [/^ {0,3}<!--/, /-->/],
  [/^ {0,3}<(?:script|pre|style|textarea)(?:\s|>|$)/i, /<\/(?:script|pre|style|textarea)>/i],
];

/** Fenced code reaches up to its closing fence, or to the end of the quote or text that it stands in. */
const FENCED_CODE =
  /^ {0,3}(>?)(?:[ \t>]|(?:[-*+]|\d{1,9}[.)])[ \t]){0,99}(`{3,}(?=[^`\n]*$)|~{3,}).*[\s\S]*?(?:^[ \t>]*\2[`~]*[ \t]*$|^(?! {0,3}\1)|(?![\s\S]))/;
const INLINE_CODE =
  /(?<![`\\])(?<ticks>`+)(?!`)(?:(?!\n[ \t>]*(?:\n|`{3}|~{3}))[\s\S]){1,400}?(?<!`)\k<ticks>(?!`)/;
const INDENTED_CODE = /^(?<!\S[ \t]*\n)(?: {4}| {0,3}\t).*(?:\n(?: {4}| {0,3}\t).*)*/;
/** Fenced and inline code only: what is indented may be prose in a list. */
const MARKED_CODE = new RegExp(`${FENCED_CODE.source}|${INLINE_CODE.source}`, 'gm');
const ANY_CODE = new RegExp(`${MARKED_CODE.source}|${INDENTED_CODE.source}`, 'gm');

/** Stands for text that wasn't read; drawing it gives up its whole block. */
export const UNREAD = 'unread';

export class CautiousLexer extends Lexer {
  private closedTags: ReadonlySet<string> = new Set();
  private readLength = 0;
  private readParagraphs = 0;
  private readBlocks = 0;
  private readCells = 0;
  private refusedTables = 0;
  private nestedLength = 0;
  private effort = 0;
  private searchedLength = 0;
  private roomForReferences = 0;
  private depth = 0;
  private skipsBlocks = false;

  override lex(source: string): TokensList {
    const text = source.replace(/\r\n?/g, '\n');
    const read = text.slice(0, findEndOfReading(text));
    const prose = read.replace(MARKED_CODE, '').toLowerCase();
    this.closedTags = new Set(prose.match(/(?<=<\/)[a-z][\w-]*/g));
    this.roomForReferences = read.length + MAX_MARKDOWN_LENGTH;
    const tokens = super.lex(read);
    if (read.length < text.length) tokens.push({ type: UNREAD, raw: text.slice(read.length) });
    return tokens;
  }

  override blockTokens(source: string, tokens?: Token[], isClipped?: boolean): Token[];
  override blockTokens(source: string, tokens?: TokensList, isClipped?: boolean): TokensList;
  override blockTokens(source: string, tokens?: Token[], isClipped?: boolean): Token[] {
    this.skipsBlocks = this.depth > 0 && !this.takeNested(withoutPictureData(source).length);
    this.depth += 1;
    const blocks = super.blockTokens(source, tokens, isClipped);
    this.depth -= 1;
    this.skipsBlocks = false;
    return blocks;
  }

  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    const prose = withoutPictureData(source);
    if ((this.depth === 0 && !this.takeParagraph(prose)) || !this.takeEffort(prose)) {
      tokens.push({ type: UNREAD, raw: source });
      return tokens;
    }
    this.depth += 1;
    super.inlineTokens(source, tokens);
    this.depth -= 1;
    return tokens;
  }

  /** False once there are more blocks than can be drawn. The gap between two counts as one. */
  takeBlock(): boolean {
    this.readBlocks += 1;
    return !this.skipsBlocks && this.readBlocks <= 2 * MAX_ELEMENTS;
  }

  /** Short rows are filled up, so a few thousand characters can ask for millions of cells. */
  takeTable(source: string, pattern: RegExp): boolean {
    if (this.refusedTables > MAX_REFUSED_TABLES) return false;
    const [, head, , body = ''] = pattern.exec(source) ?? [];
    if (head === undefined) return false;
    const cells = this.readCells + head.split('|').length * body.split('\n').length;
    const fits = cells <= 2 * MAX_ELEMENTS;
    if (fits) this.readCells = cells;
    else this.refusedTables += 1;
    return fits;
  }

  takeReference(length: number): boolean {
    if (length > this.roomForReferences) return false;
    this.roomForReferences -= length;
    return true;
  }

  /** A tag that is never closed is a word of the prose. Read as HTML, it would take the Markdown behind it along. */
  beginsWithUnclosedTag(source: string): boolean {
    if (/^ {0,3}<(?:\?|!(?!--))/.test(source)) return true;
    const name = /^ {0,3}<([a-z][\w-]*)/i.exec(source)?.[1]?.toLowerCase();
    return name !== undefined && !this.closedTags.has(name) && !standsAlone(source.trimStart());
  }

  /**
   * A comment or script whose next end stands in code is never closed either, since that end doesn't count: its start
   * is prose.
   */
  beginsWithEndlessHtml(source: string): boolean {
    const end = HIDING_HTML.find(([start]) => start.test(source))?.[1];
    if (!end) return false;
    if (this.searchedLength > MAX_SEARCHED_LENGTH) return true;
    const at = source.search(end);
    const [paragraph = ''] = source.slice(Math.max(at, 0)).split(/\n[ \t]*\n/, 1);
    this.searchedLength += at < 0 ? source.length : at + paragraph.length;
    if (at < 0) return true;
    const codes = source.slice(0, at + paragraph.length).matchAll(ANY_CODE);
    return [...codes].some(({ 0: code, index }) => index <= at && at < index + code.length);
  }

  private takeNested(length: number): boolean {
    if (this.depth > MAX_DEPTH || length > MAX_BLOCK_LENGTH) return false;
    if (this.nestedLength + length > MAX_NESTED_LENGTH) return false;
    this.nestedLength += length;
    return true;
  }

  private takeParagraph(prose: string): boolean {
    if (this.readLength > MAX_MARKDOWN_LENGTH || this.readParagraphs > MAX_ELEMENTS) return false;
    if (prose.length > MAX_PARAGRAPH_LENGTH || holdsLongWord(prose)) return false;
    this.readLength += prose.length;
    this.readParagraphs += 1;
    return true;
  }

  private takeEffort(prose: string): boolean {
    const effort = this.effort + estimateEffort(prose);
    if (this.depth > MAX_DEPTH || effort > MAX_EFFORT) return false;
    this.effort = effort;
    return true;
  }
}

/** False leaves the source to the usual tokenizer, and undefined says that it is no such thing. */
export const CAUTIOUS_TOKENIZER: TokenizerObject = {
  table(source) {
    const { lexer, rules } = this;
    return lexer instanceof CautiousLexer && !lexer.takeTable(source, rules.block.table) ? undefined : false;
  },
  // Each line of a list item copies the whole item once more. A list of that length shows as it stands anyway.
  list(source) {
    const end = source.indexOf('\n', MAX_BLOCK_LENGTH);
    return end < 0 ? false : Tokenizer.prototype.list.call(this, source.slice(0, end + 1));
  },
  // Each line of a list item would look for its underline as far as the item's end.
  lheading(source) {
    return /\n {0,3}(?:=+|-+)[ \t]*$/m.test(source.slice(0, MAX_UNDERLINED_HEADING_LENGTH))
      ? false
      : undefined;
  },
  // One long address, named a thousand times, is written out a thousand times.
  reflink(source, links) {
    const token = Tokenizer.prototype.reflink.call(this, source, links);
    if (!token || token.type === 'text' || !(this.lexer instanceof CautiousLexer)) return token;
    return this.lexer.takeReference(token.href.length + (token.title?.length ?? 0)) ? token : undefined;
  },
};

/** Each mark may look at all the others for its partner. Laying a paragraph out grows likewise, but more slowly. */
function estimateEffort(prose: string): number {
  const marks = prose.match(/\*+|_+|~+|`+|\[/g)?.length ?? 0;
  return marks ** 2 + (prose.length / 25) ** 2;
}

function findEndOfReading(text: string): number {
  let lines = 0;
  for (const { index } of text.matchAll(/^ {0,3}(```|~~~)[^`\n]*$[\s\S]*?^ {0,3}\1|\n/gm)) {
    lines += 1;
    if (lines > MAX_LINES) return index;
  }
  return text.length;
}

/** The data of a picture is never laid out as text, unless it stands in code. */
export function withoutPictureData(text: string): string {
  if (text.length <= MAX_WORD_LENGTH || text.includes('`')) return text;
  return text.replace(/(?:!\[[^[\]\n]*\]\(|<img [^<>]*?src=")data:image\/[\w.+-]+;base64,[\w+/=]+[)"]/g, '');
}

function holdsLongWord(text: string): boolean {
  return text.length > MAX_WORD_LENGTH && text.split(/\s/).some((word) => word.length > MAX_WORD_LENGTH);
}
