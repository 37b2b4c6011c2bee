import { refuse } from '../results.ts';
import { compilePattern, escapePattern, PatternError, sedRegexToPattern } from './regex.ts';
import { checkPatternLength, checkSearchTime, notePatternWork, STEPS_PER_CHECK } from './work.ts';

/**
 * What a wildcard may match: `segment` stops at slashes, `value` (a `case` pattern) stops at nothing, and `path`
 * stops at slashes except for `**`.
 */
export type GlobKind = 'segment' | 'value' | 'path';

type Token =
  /** Any run of characters; `deep` takes in slashes too. */
  { run: true; deep: boolean } | { run: false; matches(character: string): boolean };

/** A run that may still take more of the text: where the glob and the text go on when it does. */
interface Retry {
  token: number;
  index: number;
}

/** Stars, a set, or one character. The first member of a set may be `]`. */
const GLOB_PARTS = /\*\*?|\[[!^]?(?:\[:\w+:\]|[\s\S])(?:\[:\w+:\]|[^\]])*\]|[\s\S]/gu;

/** The glob that matches a text literally. */
export function escapeGlob(text: string): string {
  return text.replace(/[*?[]/g, '[$&]');
}

/** A glob of the kind `value` as a regular expression, for who needs to know where it matches. */
export function globToPattern(glob: string, shortest = false): string {
  checkPatternLength(glob);
  return glob.replace(GLOB_PARTS, (part) => {
    if (part.startsWith('*')) return shortest ? '[^]*?' : '[^]*';
    if (part === '?') return '[^]';
    return part.length > 2 ? setToPattern(part) : escapePattern(part);
  });
}

function setToPattern(set: string): string {
  try {
    return sedRegexToPattern(set.replace(/^\[!/, '[^').replaceAll('\\', '\\\\'), true);
  } catch (error) {
    if (error instanceof PatternError) refuse(set);
    throw error;
  }
}

export function hasGlob(text: string): boolean {
  return /[*?[]/.test(text);
}

/** The test of a whole text against a glob, case-sensitive. */
export function compileGlob(glob: string, kind: GlobKind): (text: string) => boolean {
  // Two whole files may be compared in this way. `escapeGlob` has made sets of what was quoted.
  if (!hasGlob(glob.replace(/\[[*?[]\]/g, ''))) {
    const literal = glob.replace(/\[(.)\]/g, '$1');
    return (text) => text === literal;
  }
  checkPatternLength(glob);
  const tokens = readTokens(glob, kind);
  return (text) => matchesGlob(tokens, text);
}

/** The pattern of a `case`, or of `==` between double brackets. */
export function casePatternMatches(pattern: string, value: string): boolean {
  return compileGlob(pattern, 'value')(value);
}

function readTokens(glob: string, kind: GlobKind): Token[] {
  const crosses = (character: string) => kind === 'value' || character !== '/';
  const tokens: Token[] = [];
  for (const [part] of glob.matchAll(GLOB_PARTS)) {
    if (part.startsWith('*')) {
      tokens.push({ run: true, deep: kind === 'value' || (kind === 'path' && part === '**') });
    } else if (part === '?') tokens.push({ run: false, matches: crosses });
    else if (part.length > 2 && part.startsWith('[')) {
      const matches = readSet(part);
      tokens.push({ run: false, matches: (character) => crosses(character) && matches(character) });
    } else tokens.push({ run: false, matches: (character) => character === part });
  }
  return tokens;
}

function readSet(source: string): (character: string) => boolean {
  try {
    return compilePattern(`^${setToPattern(source)}$`).test;
  } catch (error) {
    // A set that can't be, such as [z-a], has no members.
    if (error instanceof PatternError) return () => false;
    throw error;
  }
}

/**
 * Goes through text and glob side by side. After a mismatch only the latest run takes one character more: what an
 * earlier one could reach, the later one reaches as well, unless a slash stops it.
 */
function matchesGlob(tokens: readonly Token[], text: string): boolean {
  let at = 0;
  let index = 0;
  let shallow: Retry | undefined;
  let deep: Retry | undefined;
  let steps = 0;
  let endsAt = 0;
  while (index < text.length) {
    if (++steps === STEPS_PER_CHECK) {
      notePatternWork(steps);
      steps = 0;
      endsAt = checkSearchTime(endsAt, 'pattern');
    }
    const token = tokens[at];
    const character = characterAt(text, index);
    if (token?.run) {
      at++;
      if (token.deep) {
        deep = { token: at, index };
        shallow = undefined;
      } else shallow = { token: at, index };
    } else if (token?.matches(character)) {
      at++;
      index += character.length;
    } else {
      if (shallow && text[shallow.index] === '/') shallow = undefined;
      const retry = shallow ?? deep;
      if (!retry) break;
      retry.index += characterAt(text, retry.index).length;
      at = retry.token;
      index = retry.index;
    }
  }
  notePatternWork(steps);
  return index === text.length && tokens.slice(at).every((token) => token.run);
}

function characterAt(text: string, index: number): string {
  const isPair = (text.codePointAt(index) ?? 0) > 0xffff;
  return isPair ? text.slice(index, index + 2) : text.charAt(index);
}
