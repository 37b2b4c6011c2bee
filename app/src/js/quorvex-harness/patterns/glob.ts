import { compilePattern, PatternError } from './regex.ts';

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

export function hasGlob(text: string): boolean {
  return /[*?[]/.test(text);
}

/** The test of a whole text against a glob, case-sensitive. */
export function compileGlob(glob: string, kind: GlobKind): (text: string) => boolean {
  const tokens = readTokens(glob, kind);
  return (text) => matchesGlob(tokens, /[\uD800-\uDFFF]/.test(text) ? [...text] : text);
}

/** The pattern of a `case`, or of `==` between double brackets. */
export function casePatternMatches(pattern: string, value: string): boolean {
  return compileGlob(pattern, 'value')(value);
}

function readTokens(glob: string, kind: GlobKind): Token[] {
  const crosses = (character: string) => kind === 'value' || character !== '/';
  const tokens: Token[] = [];
  for (const [part] of glob.matchAll(/\*\*?|\[[^\]]+\]|[\s\S]/gu)) {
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
    return compilePattern(`^${source}$`).test;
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
function matchesGlob(tokens: readonly Token[], text: ArrayLike<string>): boolean {
  let at = 0;
  let index = 0;
  let shallow: Retry | undefined;
  let deep: Retry | undefined;
  while (index < text.length) {
    const token = tokens[at];
    const character = text[index] ?? '';
    if (token?.run) {
      at++;
      if (token.deep) {
        deep = { token: at, index };
        shallow = undefined;
      } else shallow = { token: at, index };
    } else if (token?.matches(character)) {
      at++;
      index++;
    } else {
      if (shallow && text[shallow.index] === '/') shallow = undefined;
      const retry = shallow ?? deep;
      if (!retry) return false;
      retry.index++;
      at = retry.token;
      index = retry.index;
    }
  }
  return tokens.slice(at).every((token) => token.run);
}
