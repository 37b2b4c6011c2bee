/** Turns the Markdown of replies, prompts and summaries into markup for the page. */
import { Lexer, Marked, type MarkedExtension, type Token, type Tokens } from 'marked';
import { cutText } from '../core/cut-text.ts';
import { asSafeMarkup, escapeHtml, markup, type SafeMarkup } from '../core/markup.ts';
import { highlightCode } from '../ui/code-highlighter.ts';
import { highlightLua } from '../ui/lua-highlighter.ts';
import { sanitizeHtml } from '../ui/sanitize.ts';

/** Longer texts are logs and data, not prose. */
const MAX_MARKDOWN_LENGTH = 60_000;
/** Time for links and emphasis grows with the square of a paragraph's length. */
const MAX_PARAGRAPH_LENGTH = 20_000;
/** So does the layout of text without blanks, where every line is cut anew. */
const MAX_WORD_LENGTH = 4_000;
/** Above it code keeps one colour. */
const MAX_COLOURED_CODE_LENGTH = 12_000;
/** A long text is laid out in parts, each only while it is near the view. */
const PART_LENGTH = 4_000;

class TooLongForMarkdown extends Error {}

class CautiousLexer extends Lexer {
  override inlineTokens(source: string, tokens?: Token[]): Token[] {
    if (source.length > MAX_PARAGRAPH_LENGTH || holdsLongWord(source)) throw new TooLongForMarkdown();
    return super.inlineTokens(source, tokens);
  }
}

function holdsLongWord(text: string): boolean {
  return text.length > MAX_WORD_LENGTH && text.split(/\s/).some((word) => word.length > MAX_WORD_LENGTH);
}

const COMMON: MarkedExtension = {
  gfm: true,
  breaks: true,
  renderer: {
    code({ text, lang }: Tokens.Code): string {
      const language = lang?.match(/^\S+/)?.[0].toLowerCase() ?? '';
      const code = colourCode(text, language) ?? escapeHtml(text);
      return markup`<pre><code class="language-${escapeHtml(language)}">${code}</code></pre>`;
    },
  },
};

const messages = new Marked(COMMON);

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
  if (text.length > MAX_MARKDOWN_LENGTH) return formatPlainText(text);
  try {
    const tokens = new CautiousLexer(markdown.defaults).lex(text);
    return sanitizeHtml(markdown.parser(tokens));
  } catch (error) {
    if (!(error instanceof TooLongForMarkdown)) console.error('Markdown parsing error:', error);
    return formatPlainText(text);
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
export function splitLongText(text: string, length: number): string[] {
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
