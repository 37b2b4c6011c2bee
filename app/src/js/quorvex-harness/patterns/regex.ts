/**
 * The one place that compiles regular expressions and globs. Commands see `Pattern`, never a `RegExp`, some of which
 * would run away.
 */
import { Expression, type PatternMatch } from './expression.ts';
import { checkPatternLength } from './work.ts';

export type { PatternMatch };

export interface Pattern {
  test(text: string): boolean;
  /** The leftmost match that begins at `from` or later. `^` still means the start of the text. */
  exec(text: string, from?: number): PatternMatch | null;
}

/** A pattern that doesn't compile; the message describes the fault. */
export class PatternError extends Error {
  override readonly name = 'PatternError';
}

export interface PatternOptions {
  ignoreCase?: boolean;
  /** Of alternatives that match at one place the longest wins, as in sed, awk and grep. */
  longest?: boolean;
}

/** Compiles a pattern of the ECMA-262 grammar: one line, no Unicode mode. Throws `PatternError`. */
export function compilePattern(source: string, options: PatternOptions = {}): Pattern {
  checkPatternLength(source);
  const flags = options.ignoreCase ? 'i' : '';
  const byUnit = compileByUnit(source, flags, options.longest);
  let byCharacter: Expression | undefined;
  let expression = byUnit;
  let checked = '';
  const needsCharacters = /\\[bBwWp]/.test(source) ? /[\x80-\uFFFF]/ : /[\uD800-\uDFFF]/;
  const expressionFor = (text: string): Expression => {
    // Many matches are searched in one long text, so it is looked through only once.
    if (text !== checked) {
      checked = text;
      if (!needsCharacters.test(text)) expression = byUnit;
      else expression = byCharacter ??= compileByCharacter(source, flags, options.longest) ?? byUnit;
    }
    return expression;
  };
  return {
    test: (text) => expressionFor(text).test(text),
    exec: (text, from = 0) => expressionFor(text).exec(text, from),
  };
}

/**
 * Compiles a pattern in Unicode mode, for texts with characters of two units: replacing half of one would damage the
 * text. Its words are those of every alphabet. `undefined` when that mode refuses the pattern.
 */
function compileByCharacter(source: string, flags: string, longest?: boolean): Expression | undefined {
  // Unicode mode wants every literal brace and bracket escaped, and nothing that needs no escape.
  const strict = source.replace(/\\[\s\S]|\[(?:\\[\s\S]|[^\]\\])*\]|\{\d+(?:,\d*)?\}|[{}\]]/g, (token) =>
    token.length === 1 ? `\\${token}` : widenWords(dropNeedlessEscapes(token)),
  );
  try {
    return new Expression(strict, `${flags}u`, longest);
  } catch {
    return undefined;
  }
}

const WORD_MEMBERS = '\\p{L}\\p{Nd}_';
const WORD = `[${WORD_MEMBERS}]`;

/** The engine's words end at the first letter beyond ASCII, so renaming `\be\b` would change "größe". */
const WORD_ESCAPES: Readonly<Record<string, string>> = {
  '\\w': WORD,
  '\\W': `[^${WORD_MEMBERS}]`,
  // The two boundaries are written without alternatives, which would send the whole pattern the slower way.
  '\\b': `(?!(?<=${WORD})${WORD})(?!(?<!${WORD})(?!${WORD}))`,
  '\\B': `(?!(?<=${WORD})(?!${WORD}))(?!(?<!${WORD})${WORD})`,
};

function widenWords(token: string): string {
  if (!token.startsWith('[')) return WORD_ESCAPES[token] ?? token;
  return token.replace(/\\[\s\S]/g, (pair) => (pair === '\\w' ? WORD_MEMBERS : pair));
}

function dropNeedlessEscapes(token: string): string {
  const inSet = token.startsWith('[');
  return token.replace(/\\([\s\S])/g, (pair, character: string) =>
    /[bBcdDfknprsStuvwWx\d^$\\.*+?()[\]{}|/]/.test(character) || (inSet && character === '-')
      ? pair
      : character,
  );
}

/** What the letters and digits of every alphabet are in a text of ASCII, for which the engine is fastest. */
const ASCII_MEMBERS: Readonly<Record<string, string>> = {
  '\\p{L}': 'A-Za-z',
  '\\p{Ll}': 'a-z',
  '\\p{Lu}': 'A-Z',
  '\\p{Nd}': '0-9',
};

function compileByUnit(source: string, flags: string, longest?: boolean): Expression {
  const plain = source.replace(/\\(?:p\{\w+\}|[\s\S])/g, (escaped) => ASCII_MEMBERS[escaped] ?? escaped);
  try {
    return new Expression(plain, flags, longest);
  } catch (error) {
    // The engine puts the pattern, as it runs it, before the fault.
    throw new PatternError(error instanceof Error ? error.message.split(`/g${flags}: `).pop() : '');
  }
}

/**
 * All matches from left to right. They don't overlap, and an empty match right after another match doesn't count:
 * replacing `a*` by `x` turns `baac` into `xbxcx`.
 */
export function* matchAll(pattern: Pattern, text: string): Generator<PatternMatch> {
  let from = 0;
  let previousEnd = -1;
  while (from <= text.length) {
    const match = pattern.exec(text, from);
    if (!match) return;
    const empty = match.end === match.index;
    if (!empty || match.index !== previousEnd) yield match;
    previousEnd = match.end;
    const isPair = (text.codePointAt(match.end) ?? 0) > 0xffff;
    from = match.end + (!empty ? 0 : isPair ? 2 : 1);
  }
}

/** The pattern that matches a text literally. */
export function escapePattern(text: string): string {
  checkPatternLength(text);
  return text.replace(/[\\^$+?.()|{}[\]*]/g, '\\$&');
}

/**
 * grep's basic patterns. A bare operator is one, as a backslashed one is; but who searches for `Get("x")` or `a += 1`
 * means the text, so what the pattern says with its bare operators as text is found as well. `print(` is text alone.
 */
export function basicSearchToPattern(pattern: string): string {
  const asOperators = sedRegexToPattern(pattern.replace(/\\([|()+?{}])/g, '$1'), true);
  const asText = sedRegexToPattern(pattern, false);
  if (asText === asOperators || !compiles(asText)) return asOperators;
  return compiles(asOperators) ? `${asOperators}|${asText}` : asText;
}

function compiles(source: string): boolean {
  try {
    return Boolean(new RegExp(source));
  } catch {
    return false;
  }
}

const SED_POSIX_CLASSES = [
  ['[:alnum:]', '\\p{L}\\p{Nd}'],
  ['[:alpha:]', '\\p{L}'],
  ['[:digit:]', '0-9'],
  ['[:lower:]', '\\p{Ll}'],
  ['[:upper:]', '\\p{Lu}'],
  ['[:space:]', '\\s'],
  ['[:blank:]', ' \\t'],
  ['[:word:]', '\\w'],
  ['[:xdigit:]', '0-9A-Fa-f'],
  ['[:punct:]', '!-\\/:-@\\[-`{-~'],
] as const;

/**
 * Patterns of sed (basic or extended) and awk (extended) in the grammar that `compilePattern` takes. Throws
 * `PatternError` for a character class that isn't known, since it would pass for a set of its letters.
 */
export function sedRegexToPattern(pattern: string, extended: boolean): string {
  checkPatternLength(pattern);
  let source = pattern;
  for (const [name, members] of SED_POSIX_CLASSES) source = source.replaceAll(name, () => members);
  const unknown = /\[:[a-z]+:\]/.exec(source)?.[0];
  if (unknown !== undefined) throw new PatternError(`unsupported character class: ${unknown}`);
  return swapOperators(source, extended);
}

/**
 * To the real tools `.*?` is as greedy as `.*`, so `s/".*?"/x/` would change more than anybody meant. Throws
 * `PatternError` for a converted pattern that has such a repetition.
 */
export function refuseLazy(source: string): void {
  const tokens = source.match(/\\[\s\S]|\[(?:\\[\s\S]|[^\]\\])*\]|(?:[*+?]|\{\d+(?:,\d*)?\})\?/g) ?? [];
  const lazy = tokens.find((token) => /^[*+?{]/.test(token));
  if (lazy) throw new PatternError(`the lazy repetition ${lazy}: not supported`);
}

const WORD_EDGES: Readonly<Record<string, string>> = { '<': '\\b(?=\\w)', '>': '\\b(?!\\w)' };

/** A basic pattern with its operators bare and what it means literally escaped; an extended one has them so. */
function swapOperators(source: string, extended = false): string {
  let converted = '';
  let index = 0;
  let opensAlternative = true;
  while (index < source.length) {
    const start = index;
    const character = source.charAt(index);
    if (character === '[') {
      index = bracketEnd(source, index);
      converted += bracketToPattern(source.slice(start, index));
    } else if (character === '\\' && index + 1 < source.length) {
      index += 2;
      const escaped = source.charAt(start + 1);
      if ('AzZKQhpP'.includes(escaped)) throw new PatternError(`unsupported escape: \\${escaped}`);
      converted +=
        WORD_EDGES[escaped] ?? (!extended && '(){}|+?'.includes(escaped) ? escaped : character + escaped);
    } else if (character === '.') {
      // The target grammar's dot would stop at the CR of a line end.
      index++;
      converted += '[^]';
    } else if (
      character === ',' &&
      /(?<!\\)\{$/.test(converted.slice(-2)) &&
      /^,\d+\\?\}/.test(source.slice(index))
    ) {
      index++;
      converted += '0,';
    } else {
      index++;
      // Basic patterns have bare operators literal, and anchors too unless they stand at an end of an alternative,
      // where a star has nothing to repeat and is literal itself.
      const closesAlternative = /^(?:$|\\[)|])/.test(source.slice(index, index + 2));
      const isAnchor = (character === '^' && opensAlternative) || (character === '$' && closesAlternative);
      const isLiteral =
        (!isAnchor && '(){}|+?^$'.includes(character)) || (character === '*' && opensAlternative);
      converted += !extended && isLiteral ? `\\${character}` : character;
    }
    opensAlternative = (opensAlternative && character === '^') || /^\\[(|]$/.test(source.slice(start, index));
  }
  return converted;
}

/**
 * Index after the bracket expression that begins at `start`, or the end of the text when it isn't closed. A backslash
 * protects a bracket unless the set would stay open: `[/\]`.
 */
function bracketEnd(source: string, start: number, protects = true): number {
  let index = start + 1;
  if (source[index] === '^') index++;
  if (source[index] === ']') index++;
  while (index < source.length && source[index] !== ']') index += protects && source[index] === '\\' ? 2 : 1;
  if (index < source.length) return index + 1;
  return protects ? bracketEnd(source, start, false) : source.length;
}

/** A `]` that stands first is a member of the set, which the target grammar wants escaped. */
function bracketToPattern(expression: string): string {
  return closeSet(expression.replace(/^\[(\^?)\]/, '[$1\\]'));
}

/** A backslash that stands last is a member of the set too. */
export function closeSet(expression: string): string {
  const [backslashes = ''] = /\\*(?=\]$)/.exec(expression) ?? [];
  return backslashes.length % 2 === 0 ? expression : `${expression.slice(0, -1)}\\]`;
}
