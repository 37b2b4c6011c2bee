/**
 * The one place that compiles regular expressions and globs. Commands see `Pattern`, never a `RegExp`: a pattern
 * that would run away has to be stopped here.
 */

export interface PatternMatch {
  readonly index: number;
  /** Index after the last matched unit. */
  readonly end: number;
  /** The whole match at 0, then the groups; a group that took no part is `undefined`. */
  readonly groups: readonly (string | undefined)[];
}

export interface Pattern {
  test(text: string): boolean;
  /** The leftmost match that begins at `from` or later. `^` still means the start of the text. */
  exec(text: string, from?: number): PatternMatch | null;
}

/** A pattern that doesn't compile; the message describes the fault. */
export class PatternError extends Error {
  override readonly name = 'PatternError';
}

/** Compiles a pattern of the ECMA-262 grammar: one line, no Unicode mode. Throws `PatternError`. */
export function compilePattern(source: string, options: { ignoreCase?: boolean } = {}): Pattern {
  const regex = compileNative(source, options.ignoreCase ? 'gi' : 'g');
  const exec = (text: string, from = 0): PatternMatch | null => {
    regex.lastIndex = from;
    const match = regex.exec(text);
    return match && { index: match.index, end: match.index + match[0].length, groups: [...match] };
  };
  return { exec, test: (text) => exec(text) !== null };
}

function compileNative(source: string, flags: string): RegExp {
  try {
    return new RegExp(source, flags);
  } catch (error) {
    throw new PatternError(error instanceof Error ? error.message : '');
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
    from = empty ? match.end + 1 : match.end;
  }
}

/** The pattern that matches a text literally. */
export function escapePattern(text: string): string {
  return text.replace(/[\\^$+?.()|{}[\]*]/g, '\\$&');
}

/** grep's basic patterns: a backslashed operator and a bare one mean the same; nothing else changes. */
export function basicSearchToPattern(pattern: string): string {
  return pattern.replace(/\\([|()+?{}])/g, '$1');
}

const SED_POSIX_CLASSES = [
  ['[:alnum:]', 'A-Za-z0-9'],
  ['[:alpha:]', 'A-Za-z'],
  ['[:digit:]', '0-9'],
  ['[:lower:]', 'a-z'],
  ['[:upper:]', 'A-Z'],
  ['[:space:]', '\\s'],
  ['[:blank:]', ' \\t'],
  ['[:word:]', '\\w'],
] as const;

/** Patterns of sed (basic or extended) and awk (extended) in the grammar that `compilePattern` takes. */
export function sedRegexToPattern(pattern: string, extended: boolean): string {
  let source = pattern;
  for (const [name, members] of SED_POSIX_CLASSES) source = source.replaceAll(name, () => members);
  let converted = '';
  let index = 0;
  while (index < source.length) {
    const character = source.charAt(index);
    if (character === '[') {
      const end = bracketEnd(source, index);
      converted += bracketToPattern(source.slice(index, end));
      index = end;
    } else if (character === '\\' && index + 1 < source.length) {
      const escaped = source.charAt(index + 1);
      converted += !extended && '(){}|+?'.includes(escaped) ? escaped : character + escaped;
      index += 2;
    } else {
      converted += !extended && '(){}|+?'.includes(character) ? `\\${character}` : character;
      index++;
    }
  }
  return converted;
}

/** Index after the bracket expression that begins at `start`, or the end of the text when it isn't closed. */
function bracketEnd(source: string, start: number): number {
  let index = start + 1;
  if (source[index] === '^') index++;
  if (source[index] === ']') index++;
  while (index < source.length && source[index] !== ']') index += source[index] === '\\' ? 2 : 1;
  return Math.min(index + 1, source.length);
}

/** A `]` that stands first is a member of the set, which the target grammar wants escaped. */
function bracketToPattern(expression: string): string {
  return expression.replace(/^\[(\^?)\]/, '[$1\\]');
}

/**
 * What a wildcard may match: `segment` stops at slashes, `value` (a `case` pattern) stops at nothing, and `path`
 * stops at slashes except for `**`.
 */
export type GlobKind = 'segment' | 'value' | 'path';

export function hasGlob(text: string): boolean {
  return /[*?[]/.test(text);
}

/** The test of a whole text against a glob, case-sensitive. */
export function compileGlob(glob: string, kind: GlobKind): (text: string) => boolean {
  const one = kind === 'value' ? '[\\s\\S]' : '[^/]';
  let source = '';
  for (let index = 0; index < glob.length; index++) {
    const character = glob.charAt(index);
    const close = character === '[' ? glob.indexOf(']', index + 1) : -1;
    if (character === '*' && kind === 'path' && glob[index + 1] === '*') {
      source += '[\\s\\S]*';
      index++;
    } else if (character === '*') source += `${one}*`;
    else if (character === '?') source += one;
    else if (close > index + 1) {
      source += glob.slice(index, close + 1);
      index = close;
    } else source += escapePattern(character);
  }
  try {
    const pattern = compilePattern(`^(?:${source})$`);
    return (text) => pattern.test(text);
  } catch (error) {
    // A set that can't be, such as [z-a], has no members.
    if (error instanceof PatternError) return () => false;
    throw error;
  }
}
