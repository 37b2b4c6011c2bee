/**
 * Code gets its colours when it stands on the page: before the next picture where that shows it, and later in slices
 * elsewhere. They are most of the elements of a long reply, and change no height.
 */
import type { SafeMarkup } from '../core/markup.ts';
import { afterPaint, beforePaint } from '../ui/after-paint.ts';
import { highlightCode } from '../ui/code-highlighter.ts';
import { fromMarkup } from '../ui/dom.ts';
import { highlightLua } from '../ui/lua-highlighter.ts';

/** Longer code keeps one colour. */
const MAX_COLOURED_CODE_LENGTH = 12_000;
/**
 * Once this much code of a text has colours, or they have made this much markup, the rest of its code keeps one colour.
 */
const MAX_COLOURED = { code: 60_000, markup: 300_000 } as const;
/** The highlighter's time grows with the square of the length of a line, a word or a gap. */
const TOO_LONG_FOR_COLOURS = /^.{1000}|(?<!\w)\w{300}|(?<!\s)\s{300}/m;
/** The most code that is coloured at once out of view. */
const SLICE_LENGTH = 3_000;

interface PlainCode {
  element: Element;
  /** What the text has in colour so far. */
  coloured: { code: number; markup: number };
}

/** Drawn for the next picture. */
let drawn: PlainCode[] = [];
/** Out of view when its picture came. */
const waiting: PlainCode[] = [];

/** For a text that is on the page before the next picture. */
export function colourCodeLater(text: ParentNode): void {
  const coloured = { code: 0, markup: 0 };
  for (const element of text.querySelectorAll('pre > code[class]')) {
    if (drawn.length === 0) beforePaint(colourCodeInView);
    drawn.push({ element, coloured });
  }
}

function colourCodeInView(): void {
  // All are measured before the first one changes: each change asks for another layout.
  const inView = drawn.filter(({ element }) => isInView(element));
  const others = drawn.filter((code) => !inView.includes(code));
  drawn = [];
  for (const code of inView) colour(code);
  if (waiting.length === 0 && others.length > 0) setTimeout(colourSlice);
  waiting.push(...others);
}

function isInView(element: Element): boolean {
  if (!element.checkVisibility({ contentVisibilityAuto: true })) return false;
  const { top, bottom } = element.getBoundingClientRect();
  return bottom > 0 && top < window.innerHeight;
}

/** The last code first: most chats are read from their end. */
function colourSlice(): void {
  let length = 0;
  while (length < SLICE_LENGTH) {
    const code = waiting.pop();
    if (!code) return;
    if (!code.element.isConnected) continue;
    colour(code);
    length += code.element.textContent.length;
  }
  afterPaint(colourSlice);
}

function colour({ element, coloured }: PlainCode): void {
  const { textContent: code } = element;
  if (element.childElementCount > 0 || code.length > MAX_COLOURED_CODE_LENGTH) return;
  if (coloured.code > MAX_COLOURED.code || coloured.markup > MAX_COLOURED.markup) return;
  const language = element.className.slice('language-'.length);
  const markup = TOO_LONG_FOR_COLOURS.test(code) ? null : highlight(code, language);
  if (!markup) return;
  coloured.code += code.length;
  coloured.markup += markup.length;
  element.replaceChildren(fromMarkup(markup));
}

function highlight(code: string, language: string): SafeMarkup | null {
  if (language === 'lua' || language === 'luau') return highlightLua(code);
  try {
    return highlightCode(code, language);
  } catch (error) {
    console.warn('Code without colours:', error);
    return null;
  }
}
