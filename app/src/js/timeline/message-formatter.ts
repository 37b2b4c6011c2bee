/** Turns the Markdown of replies, prompts and summaries into markup for the page. */
import { Lexer, Marked, type MarkedExtension, type Token, type Tokens, type TokensList } from 'marked';
import { cutText } from '../core/cut-text.ts';
import { asSafeMarkup, escapeHtml, markup, type SafeMarkup } from '../core/markup.ts';
import { highlightCode } from '../ui/code-highlighter.ts';
import { highlightLua } from '../ui/lua-highlighter.ts';
import { sanitizeHtml, standsAlone } from '../ui/sanitize.ts';

/** So much of one text is formatted. What follows shows as it stands: its elements would hold up the page. */
const MAX_MARKDOWN_LENGTH = 200_000;
/** Nor are more elements made for it, however little each of them says. */
const MAX_ELEMENTS = 6_000;
/** Longer blocks are logs and data, not prose. */
const MAX_BLOCK_LENGTH = 60_000;
/** Time for links and emphasis grows with the square of a paragraph's length. */
const MAX_PARAGRAPH_LENGTH = 20_000;
/** So does the layout of text without blanks, where every line is cut anew. */
const MAX_WORD_LENGTH = 4_000;
/** Above it code keeps one colour. */
const MAX_COLOURED_CODE_LENGTH = 12_000;
/** A long text is laid out in parts, each only while it is near the view. */
const PART_LENGTH = 4_000;

/** Stands for text that wasn't read; drawing it gives up its whole block. */
const UNREAD = 'unread';

class TooLongForMarkdown extends Error {}

class CautiousLexer extends Lexer {
  private closedTags: ReadonlySet<string> = new Set();
  private closesComment = false;
  private readLength = 0;
  private readParagraphs = 0;
  private readBlocks = 0;
  private isInsideParagraph = false;

  override lex(text: string): TokensList {
    this.closedTags = new Set(text.toLowerCase().match(/(?<=<\/)[a-z][\w-]*/g));
    this.closesComment = text.includes('-->');
    return super.lex(text);
  }

  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    if (this.isInsideParagraph) return super.inlineTokens(source, tokens);
    const prose = withoutPictureData(source);
    if (
      prose.length > MAX_PARAGRAPH_LENGTH ||
      this.readLength > MAX_MARKDOWN_LENGTH ||
      this.readParagraphs > MAX_ELEMENTS ||
      holdsLongWord(prose)
    ) {
      tokens.push({ type: UNREAD, raw: source });
      return tokens;
    }
    this.readLength += prose.length;
    this.readParagraphs += 1;
    this.isInsideParagraph = true;
    super.inlineTokens(source, tokens);
    this.isInsideParagraph = false;
    return tokens;
  }

  /** False once there are more blocks than can be drawn. The gap between two counts as one. */
  takeBlock(): boolean {
    this.readBlocks += 1;
    return this.readBlocks <= 2 * MAX_ELEMENTS;
  }

  /** Such a tag is a word of the prose. Read as HTML, it would take the Markdown behind it along. */
  beginsWithUnclosedTag(source: string): boolean {
    if (/^ {0,3}<!--/.test(source)) return !this.closesComment;
    const name = /^ {0,3}<([a-z][\w-]*)/i.exec(source)?.[1]?.toLowerCase();
    return name !== undefined && !this.closedTags.has(name) && !standsAlone(source.trimStart());
  }
}

/** The data of a picture is never laid out as text, unless it stands in code. */
function withoutPictureData(text: string): string {
  if (text.length <= MAX_WORD_LENGTH || text.includes('`')) return text;
  return text.replace(/(?:!\[[^[\]\n]*\]\(|<img [^<>]*?src=")data:image\/[\w.+-]+;base64,[\w+/=]+[)"]/g, '');
}

function holdsLongWord(text: string): boolean {
  return text.length > MAX_WORD_LENGTH && text.split(/\s/).some((word) => word.length > MAX_WORD_LENGTH);
}

const COMMON: MarkedExtension = {
  gfm: true,
  breaks: true,
  extensions: [
    {
      name: UNREAD,
      level: 'block',
      tokenizer(raw) {
        return this.lexer instanceof CautiousLexer && !this.lexer.takeBlock()
          ? { type: UNREAD, raw }
          : undefined;
      },
      renderer() {
        throw new TooLongForMarkdown();
      },
    },
  ],
  tokenizer: {
    // Short rows are filled up, so a few thousand characters can ask for millions of cells.
    table(source) {
      const [, head = '', , body = ''] = this.rules.block.table.exec(source) ?? [];
      return head.split('|').length * body.split('\n').length > 2 * MAX_ELEMENTS ? undefined : false;
    },
  },
  renderer: {
    code({ text, lang }: Tokens.Code): string {
      const language = lang?.match(/^\S+/)?.[0].toLowerCase() ?? '';
      const code = colourCode(text, language) ?? escapeHtml(text);
      return markup`<pre><code class="language-${escapeHtml(language)}">${code}</code></pre>`;
    },
  },
};

/** For a tokenizer of tags: false leaves the source to the usual one, and undefined makes it text. */
function passUnlessProse(lexer: Lexer, source: string): false | undefined {
  return lexer instanceof CautiousLexer && lexer.beginsWithUnclosedTag(source) ? undefined : false;
}

const messages = new Marked(COMMON, {
  tokenizer: {
    html(source) {
      return passUnlessProse(this.lexer, source);
    },
    tag(source) {
      return passUnlessProse(this.lexer, source);
    },
  },
});

/** Tags and quote marks stay text, pictures show their names, and links lead nowhere. */
const reasoning = new Marked(COMMON, {
  tokenizer: { html: () => undefined, tag: () => undefined, blockquote: () => undefined },
  renderer: {
    image: ({ text }) => escapeHtml(text),
    link({ tokens }) {
      return `<a>${this.parser.parseInline(tokens)}</a>`;
    },
  },
});

function colourCode(code: string, language: string): SafeMarkup | null {
  if (!language || code.length > MAX_COLOURED_CODE_LENGTH) return null;
  if (language === 'lua' || language === 'luau') return highlightLua(code);
  try {
    return highlightCode(code, language);
  } catch (error) {
    console.warn('Code without colours:', error);
    return null;
  }
}

/** A chat is drawn anew at each prompt and at each end of a turn, from the same texts but for the last. */
const formatted = new Map<string, SafeMarkup>();
const MAX_REMEMBERED_TEXTS = 500;
const MAX_REMEMBERED_LENGTH = 10_000;

/** Never fails: what is no Markdown shows as it stands. */
export function formatMessage(text: string): SafeMarkup {
  const known = formatted.get(text);
  if (known !== undefined) return known;
  const result = format(text, messages);
  if (text.length <= MAX_REMEMBERED_LENGTH) formatted.set(text, result);
  const [oldest] = formatted.keys();
  if (formatted.size > MAX_REMEMBERED_TEXTS && oldest !== undefined) formatted.delete(oldest);
  return result;
}

/** For what the agent's model thinks, which is trusted less than what it says. */
export function formatReasoning(text: string): SafeMarkup {
  return format(text, reasoning);
}

function format(text: string, markdown: Marked): SafeMarkup {
  try {
    const runs = readRuns(new CautiousLexer(markdown.defaults).lex(text), markdown);
    const parts = runs.map((run) => (run.isPlain ? formatPlainText(run.text) : sanitizeHtml(run.text)));
    return asSafeMarkup(parts.join(''));
  } catch (error) {
    console.error('Markdown parsing error:', error);
    return formatPlainText(text);
  }
}

/** Blocks that follow each other: as HTML, or as they were written. */
interface Run {
  isPlain: boolean;
  text: string;
}

function readRuns(blocks: readonly Token[], markdown: Marked): Run[] {
  const runs: Run[] = [];
  let room = MAX_MARKDOWN_LENGTH;
  let elements = 0;
  for (const block of blocks) {
    const last = runs.at(-1);
    const { length } = withoutPictureData(block.raw);
    const followsPlain = block.type === 'space' && last?.isPlain;
    const fits = room > 0 && elements <= MAX_ELEMENTS && length <= MAX_BLOCK_LENGTH && !followsPlain;
    const rendered = fits ? renderBlock(block, markdown) : null;
    elements += countElements(rendered ?? '');
    const html = elements <= MAX_ELEMENTS ? rendered : null;
    const isPlain = html === null;
    if (!isPlain) room -= length;
    if (last?.isPlain === isPlain) last.text += html ?? block.raw;
    else runs.push({ isPlain, text: html ?? block.raw });
  }
  return runs;
}

/** The colours of code have a limit of their own. */
function countElements(html: string): number {
  return html.match(/<(?!span class="(?:hljs|lua)-)[a-z]/gi)?.length ?? 0;
}

/** Null when some of it is too long. */
function renderBlock(block: Token, markdown: Marked): string | null {
  try {
    return markdown.parser([block]);
  } catch (error) {
    if (error instanceof TooLongForMarkdown) return null;
    throw error;
  }
}

/** The text as it stands, with its line breaks. */
export function formatPlainText(text: string): SafeMarkup {
  if (text.length <= PART_LENGTH) return asSafeMarkup(escapeHtml(text).replaceAll('\n', '<br>'));
  // These keep their line feeds: a log would make tens of thousands of break elements.
  const parts = splitLongText(text, PART_LENGTH).map(
    (part) => markup`<span class="long-text-part">${escapeHtml(part)}</span>`,
  );
  return asSafeMarkup(parts.join(''));
}

/** Cuts at line breaks where there are any, else at blanks, and never through a character pair. */
function splitLongText(text: string, length: number): string[] {
  const parts: string[] = [];
  let start = 0;
  while (text.length - start > length) {
    const window = text.slice(start, start + length);
    const lineBreak = window.lastIndexOf('\n');
    const blank = window.lastIndexOf(' ');
    // The end of a part breaks the line already.
    const cut = lineBreak > 0 ? lineBreak : blank > length / 2 ? blank + 1 : length;
    const part = cutText(text.slice(start, start + length + 1), cut);
    parts.push(part);
    start += part.length + (lineBreak > 0 ? 1 : 0);
  }
  parts.push(text.slice(start));
  return parts;
}
