/** Turns the Markdown of replies, prompts and summaries into markup for the page. */
import { type Lexer, Marked, type MarkedExtension, type Token, type Tokens } from 'marked';
import { splitText } from '../core/cut-text.ts';
import { asSafeMarkup, escapeHtml, markup, type SafeMarkup } from '../core/markup.ts';
import { fromMarkup } from '../ui/dom.ts';
import { sanitizeHtml } from '../ui/sanitize.ts';
import {
  CAUTIOUS_TOKENIZER,
  CautiousLexer,
  MAX_BLOCK_LENGTH,
  MAX_ELEMENTS,
  MAX_MARKDOWN_LENGTH,
  UNREAD,
  withoutPictureData,
} from './cautious-lexer.ts';
import { colourCodeLater } from './code-colours.ts';

/** A long text is laid out in parts, each only while it is near the view. */
const PART_LENGTH = 4_000;

class TooLongForMarkdown extends Error {}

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
  tokenizer: CAUTIOUS_TOKENIZER,
  renderer: {
    code({ text, lang }: Tokens.Code): string {
      const language = lang?.match(/^\S+/)?.[0].toLowerCase() ?? '';
      return markup`<pre><code class="language-${escapeHtml(language)}">${escapeHtml(text)}</code></pre>`;
    },
  },
};

/** For a tokenizer of tags: false leaves the source to the usual one, and undefined makes it text. */
function passUnlessProse(lexer: Lexer, source: string, canHide: boolean): false | undefined {
  if (!(lexer instanceof CautiousLexer)) return false;
  const isProse = lexer.beginsWithUnclosedTag(source) || (canHide && lexer.beginsWithEndlessHtml(source));
  return isProse ? undefined : false;
}

const messages = new Marked(COMMON, {
  tokenizer: {
    html(source) {
      return passUnlessProse(this.lexer, source, true);
    },
    tag(source) {
      return passUnlessProse(this.lexer, source, source.startsWith('<!--'));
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

/** A chat is drawn anew at each prompt, from the same texts but for the last. */
const formatted = new Map<string, SafeMarkup>();
/** The most characters that are remembered, of texts and markup together. */
const MAX_REMEMBERED_LENGTH = 4_000_000;
let rememberedLength = 0;

/** Never fails: what is no Markdown shows as it stands. */
export function formatMessage(text: string): SafeMarkup {
  const known = formatted.get(text);
  if (known !== undefined) return known;
  const result = format(text, messages);
  formatted.set(text, result);
  rememberedLength += text.length + result.length;
  for (const [oldest, { length }] of formatted) {
    if (rememberedLength <= MAX_REMEMBERED_LENGTH) break;
    formatted.delete(oldest);
    rememberedLength -= oldest.length + length;
  }
  return result;
}

/** The formatted text, whose code takes its colours once it is on the page. */
export function drawMessage(text: string, formatText = formatMessage): DocumentFragment {
  const drawn = fromMarkup(formatText(text));
  takeDirectionOfText(drawn);
  colourCodeLater(drawn);
  return drawn;
}

/** Each block reads in the direction of its first words. Code reads from left to right, and doesn't count as such. */
function takeDirectionOfText(drawn: DocumentFragment): void {
  for (const block of drawn.children) if (block instanceof HTMLElement) block.dir = 'auto';
  for (const code of drawn.querySelectorAll<HTMLElement>('pre, code')) code.dir = 'ltr';
}

/** Formats what the agent's model thinks, which is trusted less than what it says. */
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

function countElements(html: string): number {
  return html.match(/<[a-z]/gi)?.length ?? 0;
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
  // The parts of a long text keep their line feeds: a log would make tens of thousands of break elements.
  const parts = splitText(text, PART_LENGTH).map(
    (part) => markup`<span class="long-text-part">${escapeHtml(part)}</span>`,
  );
  return asSafeMarkup(parts.join(''));
}
