import { basicSearchToPattern, compilePattern, escapePattern, PatternError } from '../patterns/regex.ts';
import type { SearchCommand, SearchOptions } from './search-options.ts';

/** Looks at one line without its line end. */
export interface SearchMatcher {
  test(line: string): boolean;
  /** The text of the first match, or the empty text. */
  match(line: string): string;
}

type MatcherOptions = Pick<SearchOptions, 'extendedRegex' | 'fixedStrings' | 'ignoreCase' | 'wordMatch'>;

/** The matcher of any of the patterns, or a text that says why one of them doesn't compile. */
export function buildSearchMatcher(
  command: SearchCommand,
  patterns: readonly string[],
  options: MatcherOptions,
): SearchMatcher | string {
  // A pattern of several lines is a list of patterns for grep.
  const listed = command === 'grep' ? patterns.flatMap((pattern) => pattern.split('\n')) : patterns;
  if (options.fixedStrings && !options.wordMatch) return fixedMatcher(listed, options.ignoreCase);
  const sources = listed.map((pattern) => {
    if (options.fixedStrings) return escapePattern(pattern);
    return command === 'grep' && !options.extendedRegex ? basicSearchToPattern(pattern) : pattern;
  });
  return patternMatcher(joinSources(sources, options.wordMatch), options.ignoreCase);
}

function joinSources(sources: readonly string[], wordMatch: boolean): string {
  if (wordMatch) return sources.map((source) => `\\b(?:${source})\\b`).join('|');
  return sources.length === 1 ? sources.join() : sources.map((source) => `(?:${source})`).join('|');
}

function patternMatcher(source: string, ignoreCase: boolean): SearchMatcher | string {
  try {
    const pattern = compilePattern(source, { ignoreCase });
    return { test: pattern.test, match: (line: string) => pattern.exec(line)?.groups[0] ?? '' };
  } catch (error) {
    if (error instanceof PatternError) return error.message || 'invalid regular expression';
    throw error;
  }
}

function fixedMatcher(patterns: readonly string[], ignoreCase: boolean): SearchMatcher {
  const fold = (text: string) => (ignoreCase ? text.toLowerCase() : text);
  const needles = patterns.map(fold);
  return {
    test(line) {
      const folded = fold(line);
      return needles.some((needle) => folded.includes(needle));
    },
    match(line) {
      const folded = fold(line);
      for (const needle of needles) {
        const index = folded.indexOf(needle);
        if (index >= 0) return line.slice(index, index + needle.length);
      }
      return '';
    },
  };
}
