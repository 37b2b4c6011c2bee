import {
  basicSearchToPattern,
  compilePattern,
  escapePattern,
  matchAll,
  PatternError,
  type PatternMatch,
  refuseLazy,
  sedRegexToPattern,
} from '../patterns/regex.ts';
import type { SearchCommand, SearchOptions } from './search-options.ts';

/** Looks at one line without its line end. */
export interface SearchMatcher {
  test(line: string): boolean;
  /** All matches, each found when it is asked for. */
  match(line: string): Iterable<PatternMatch>;
}

type MatcherOptions = Pick<
  SearchOptions,
  | 'extendedRegex'
  | 'lazyRepetitions'
  | 'onlyMatching'
  | 'fixedStrings'
  | 'ignoreCase'
  | 'wordMatch'
  | 'lineMatch'
>;

/** The matcher of any of the patterns, or a text that says why one of them doesn't compile. Unless `isExact`, a bare
 * operator of a basic pattern may be an operator too.
 */
export function buildSearchMatcher(
  command: SearchCommand,
  patterns: readonly string[],
  options: MatcherOptions,
  isExact: boolean,
): SearchMatcher | string {
  // A pattern of several lines is a list of patterns for grep.
  const listed = command === 'grep' ? patterns.flatMap((pattern) => pattern.split('\n')) : patterns;
  const sourceOf = (pattern: string) => {
    if (options.fixedStrings) return escapePattern(pattern);
    const extended = command === 'rg' || options.extendedRegex;
    if (!extended && !isExact) return basicSearchToPattern(pattern);
    const source = sedRegexToPattern(pattern, extended);
    if (isExact && options.onlyMatching && !options.lazyRepetitions) refuseLazy(source);
    return source;
  };
  try {
    const source = joinSources(listed.map(sourceOf), options);
    const pattern = compilePattern(source, { ignoreCase: options.ignoreCase, longest: command === 'grep' });
    return {
      test: pattern.test,
      match: (line: string) => matchAll(pattern, line),
    };
  } catch (error) {
    if (error instanceof PatternError) return error.message || 'invalid regular expression';
    throw error;
  }
}

function joinSources(sources: readonly string[], { wordMatch, lineMatch }: MatcherOptions): string {
  const any = sources.length === 1 ? sources.join() : sources.map((source) => `(?:${source})`).join('|');
  if (lineMatch) return `^(?:${any})$`;
  return wordMatch ? `(?<!\\w)(?:${any})(?!\\w)` : any;
}
