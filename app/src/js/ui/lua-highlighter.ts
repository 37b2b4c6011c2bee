/**
 * Colours Lua the way Roblox Studio's script editor does. The general highlighter escapes the code and marks keywords,
 * texts, comments and numbers; the passes here add what it doesn't know, on its markup. Each pattern reads a stretch of
 * the markup once, so a script on one long line stays quick.
 */
import { asSafeMarkup, escapeHtml, type SafeMarkup } from '../core/markup.ts';
import { highlightCode } from './code-highlighter.ts';

const LIBRARIES = [
  ...[
    'Axes',
    'BitBuffer',
    'BrickColor',
    'buffer',
    'CatalogSearchParams',
    'CFrame',
    'Color3',
    'ColorSequence',
  ],
  ...['ColorSequenceKeypoint', 'coroutine', 'DateTime', 'debug', 'DockWidgetPluginGuiInfo', 'Enum', 'Faces'],
  ...[
    'FloatCurveKey',
    'Font',
    'Instance',
    'math',
    'NumberRange',
    'NumberSequence',
    'NumberSequenceKeypoint',
    'os',
  ],
  ...[
    'OverlapParams',
    'PathWaypoint',
    'PhysicalProperties',
    'Random',
    'Ray',
    'RaycastParams',
    'Rect',
    'Region3',
  ],
  ...['Region3int16', 'RotationCurveKey', 'string', 'table', 'task', 'TweenInfo', 'UDim', 'UDim2', 'utf8'],
  ...['Vector2', 'Vector2int16', 'Vector3', 'Vector3int16'],
].join('|');

const NAME = '[A-Za-z_][A-Za-z0-9_]*';

/** A name as it stands, or alone in a span. */
const maybeWrapped = (name: string) => `(?:<span class="[^"]*">(${name})</span>|(${name}))`;

const TITLE = /<span class="hljs-title[^"]*">([^<]*)<\/span>/g;
const TITLE_LOOK_BACK = 80;
const AFTER_FUNCTION = /<span class="[^"]*hljs-keyword[^"]*">function<\/span>\s*$/;

const LIBRARY_CALL = new RegExp(
  `(?<![A-Za-z0-9_])${maybeWrapped(LIBRARIES)}(\\.\\s*)${maybeWrapped(NAME)}(?=\\s*\\()`,
  'g',
);
// A second point makes it the operator that joins texts.
const CHAINED_PROPERTY = new RegExp(`(?<!\\.)(\\.\\s*)(${NAME})(?=\\s*[.:])`, 'g');
const PROPERTY = new RegExp(`(?<!\\.)(\\.\\s*)(${NAME})(?=\\s*(?:[,)\\]}=+\\-*/%<>;]|&[lg]t;|$))`, 'gm');
const METHOD = new RegExp(`(?<!\\.)([.:]\\s*)(${NAME})(?=\\s*\\()`, 'g');

export function highlightLua(code: string): SafeMarkup {
  try {
    const highlighted = highlightCode(code, 'lua');
    if (highlighted !== null) return asSafeMarkup(colourLikeStudio(highlighted));
  } catch (error) {
    console.warn('[highlightLua] Error highlighting code:', error);
  }
  return highlightLuaPlainly(code);
}

function span(className: string, text: string): string {
  return `<span class="${className}">${text}</span>`;
}

function colourLikeStudio(highlighted: string): string {
  const coloured = highlighted
    .replace(TITLE, colourTitle)
    .replace(LIBRARY_CALL, (_call, wrapped, plain, point, wrappedMember, plainMember) => {
      const member = span('lua-builtin-member-name', wrappedMember ?? plainMember);
      return span('lua-builtin-name', wrapped ?? plain) + point + member;
    })
    .replace(CHAINED_PROPERTY, `$1${span('lua-property-name', '$2')}`)
    .replace(PROPERTY, `$1${span('lua-property-name', '$2')}`)
    .replace(METHOD, `$1${span('lua-method-name', '$2')}`);
  return outsideTextsAndComments(coloured, (text) =>
    colourGlobals(text).replace(/\bself\b/g, span('hljs-keyword', 'self')),
  );
}

/** The highlighter marks names at calls too; Studio marks only the declared name, and of a method only its last part. */
function colourTitle(title: string, name: string, position: number, highlighted: string): string {
  const before = highlighted.slice(Math.max(0, position - TITLE_LOOK_BACK), position);
  if (!AFTER_FUNCTION.test(before)) return name;
  const colon = name.indexOf(':');
  if (colon === -1) return title;
  return name.slice(0, colon + 1) + title.replace(name, () => name.slice(colon + 1));
}

function colourGlobals(text: string): string {
  return text.replace(/\b(?:game|shared)\b/g, span('lua-builtin-name', '$&'));
}

const PROTECTED = /(?:^|\s)(?:hljs-string|hljs-comment|hljs-quote|hljs-meta|lua-string|lua-comment)(?:\s|$)/;

function outsideTextsAndComments(marked: string, change: (text: string) => string): string {
  const openSpans: boolean[] = [];
  return marked.replace(/<span class="([^"]*)">|<\/span>|[^<]+/g, (piece, className?: string) => {
    if (className !== undefined) openSpans.push(PROTECTED.test(className));
    else if (piece === '</span>') openSpans.pop();
    else if (!openSpans.includes(true)) return change(piece);
    return piece;
  });
}

const KEYWORD =
  /\b(?:local|function|end|if|then|else|elseif|for|while|do|repeat|until|return|break|in|and|or|not|true|false|nil|self)\b/g;
/** Leaves out the digits of a character reference. */
const NUMBER = /(?<!&#)\b\d+(?:\.\d+)?\b/g;

/** For when the general highlighter can't help: simple colours on the escaped code. */
export function highlightLuaPlainly(code: string): SafeMarkup {
  const marked = markTexts(escapeHtml(code))
    .replace(/--.*/g, span('lua-comment', '$&'))
    .replace(KEYWORD, span('lua-keyword', '$&'))
    .replace(NUMBER, span('lua-number', '$&'));
  return asSafeMarkup(outsideTextsAndComments(marked, colourGlobals));
}

const TO_DOUBLE_QUOTE = /(?:\\.|[^\\])*?&quot;/sy;
const TO_SINGLE_QUOTE = /(?:\\.|[^\\])*?&#39;/sy;

/** Wraps each quoted text of escaped code. */
function markTexts(escaped: string): string {
  const unclosed = new Set<string>();
  let marked = '';
  let done = 0;
  for (const { 0: quote, index } of escaped.matchAll(/&quot;|&#39;/g)) {
    // Where one quote finds no end, no later one of its kind does.
    if (index < done || unclosed.has(quote)) continue;
    const rest = quote === '&quot;' ? TO_DOUBLE_QUOTE : TO_SINGLE_QUOTE;
    rest.lastIndex = index + quote.length;
    if (!rest.test(escaped)) {
      unclosed.add(quote);
      continue;
    }
    marked += escaped.slice(done, index) + span('lua-string', escaped.slice(index, rest.lastIndex));
    done = rest.lastIndex;
  }
  return marked + escaped.slice(done);
}
