import { compilePattern, matchAll, sedRegexToPattern } from '../../patterns/regex.ts';
import type { TextWork } from '../text-work.ts';

export type FieldSplitter = (line: string) => string[] | Promise<string[]>;

/** Throws `PatternError` for a separator that doesn't compile. */
export function createFieldSplitter(separator: string | undefined, work: TextWork): FieldSplitter {
  if (separator === undefined || separator === ' ') return splitAtBlanks;
  if (separator.length <= 1) return (line) => (line === '' ? [] : line.split(separator));

  const pattern = compilePattern(sedRegexToPattern(separator, true), { longest: true });
  return async (line) => {
    if (line === '') return [];
    const fields: string[] = [];
    let start = 0;
    for (const match of matchAll(pattern, line)) {
      if (work.due(0)) await work.pause();
      if (match.end === match.index) continue;
      fields.push(line.slice(start, match.index));
      start = match.end;
    }
    fields.push(line.slice(start));
    return fields;
  };
}

function splitAtBlanks(line: string): string[] {
  return line.match(/[^ \t]+/g) ?? [];
}
