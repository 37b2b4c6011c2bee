import type { CommandHandler } from '../command.ts';
import { resolveEscapes } from '../escapes.ts';
import { readAll } from '../input.ts';
import { refuse, result } from '../results.ts';
import { characterBlocks } from './batches.ts';
import { Options } from './options.ts';

/** Stands for a dash that was escaped, and so makes no range. */
const PLAIN_DASH = '\uFFFF';

export function shellUnescape(text: string): string {
  return text.replace(/\\(?:[0-7]{1,3}|[\s\S])/g, (sequence) => {
    if (/^\\[0-7abfnrtv]/.test(sequence)) return resolveEscapes(sequence, 'format');
    return sequence === '\\-' ? PLAIN_DASH : sequence.slice(1);
  });
}

const LOWER = 'abcdefghijklmnopqrstuvwxyz';
const UPPER = LOWER.toUpperCase();
const DIGITS = '0123456789';

const CLASSES = [
  ['[:alnum:]', DIGITS + UPPER + LOWER],
  ['[:alpha:]', UPPER + LOWER],
  ['[:digit:]', DIGITS],
  ['[:lower:]', LOWER],
  ['[:upper:]', UPPER],
  ['[:space:]', '\t-\r '],
  ['[:punct:]', '!-/:-@[-`{-~'],
  ['[:print:]', ' -~'],
  ['[:graph:]', '!-~'],
  ['[:cntrl:]', '\0-\x1f\x7f'],
  ['[:xdigit:]', '0-9A-Fa-f'],
  ['[:blank:]', '\t '],
] as const;

/** Characters in order, kept as ranges since one range may hold a million. */
type CharacterSet = readonly CharacterRange[];

interface CharacterRange {
  first: number;
  last: number;
  /** Position of the first character in the whole set. */
  start: number;
}

export function expandTrSet(text: string): CharacterSet {
  let listed = shellUnescape(text);
  for (const [name, members] of CLASSES) listed = listed.replaceAll(name, members);
  if (/\[(?::\w+:|=.=|.\*\d*)\]/.test(listed)) refuse(`tr with the set '${text}'`);
  const codes = Array.from(listed, (character) => character.codePointAt(0) ?? 0);
  const dash = '-'.charCodeAt(0);
  const ranges: CharacterRange[] = [];
  let start = 0;
  for (let index = 0; index < codes.length; index++) {
    const first = codes[index] === PLAIN_DASH.charCodeAt(0) ? dash : (codes[index] ?? 0);
    const end = codes[index + 1] === dash ? codes[index + 2] : undefined;
    const last = end ?? first;
    if (last < first) refuse(`tr with the set '${text}'`);
    if (end !== undefined) index += 2;
    ranges.push({ first, last, start });
    start += last - first + 1;
  }
  return ranges;
}

/** The last place of a character in a set, or -1. */
function positionIn(set: CharacterSet, code: number): number {
  const range = set.findLast(({ first, last }) => first <= code && code <= last);
  return range ? range.start + code - range.first : -1;
}

/** Stands for a character that is dropped. */
const DROPPED = -1;

/** The character at a place, or the last one when the set is shorter. */
function characterAt(set: CharacterSet, position: number): number {
  const range = set.findLast(({ start }) => start <= position);
  return range ? Math.min(range.first + position - range.start, range.last) : DROPPED;
}

/** Rewrites a block character by character. */
function mapCharacters(block: string, map: (code: number) => number): string {
  const codes: number[] = [];
  for (let index = 0; index < block.length; index++) {
    const code = block.codePointAt(index) ?? 0;
    if (code > 0xffff) index++;
    const mapped = map(code);
    if (mapped !== DROPPED) codes.push(mapped);
  }
  return String.fromCodePoint(...codes);
}

/** Leaves one character of each run; a run may go on from one block to the next. */
export function squeezeChars(set: CharacterSet): (block: string) => string {
  const isSqueezed = remembered((code) => positionIn(set, code) >= 0);
  let previous = DROPPED;
  return (block) =>
    mapCharacters(block, (code) => {
      const isRepeated = code === previous && isSqueezed(code);
      previous = code;
      return isRepeated ? DROPPED : code;
    });
}

/** Remembers the answers: a text has few different characters, and a set may have thousands of ranges. */
function remembered<T>(answer: (code: number) => T): (code: number) => T {
  const known = new Map<number, T>();
  return (code) => {
    let found = known.get(code);
    if (found === undefined) {
      found = answer(code);
      known.set(code, found);
    }
    return found;
  };
}

/** All characters that a set lacks, rising. */
function complementOf(set: CharacterSet): CharacterSet {
  const ranges: CharacterRange[] = [];
  let next = 0;
  let start = 0;
  const end = { first: 0x110000, last: 0x110000 };
  for (const { first, last } of [...set.toSorted((one, other) => one.first - other.first), end]) {
    if (first > next) ranges.push({ first: next, last: first - 1, start });
    start += Math.max(0, first - next);
    next = Math.max(next, last + 1);
  }
  return ranges;
}

const SYNTAX = {
  known: 'c C d s',
  long: { complement: 'c', delete: 'd', 'squeeze-repeats': 's' },
  ordered: true,
};

export const runTr: CommandHandler = async (shell, args, input) => {
  const options = new Options('tr', args, SYNTAX).refuseUnknown();
  const deletes = options.has('d');
  const [listed, to, surplus] = options.operands.map(expandTrSet);
  const isComplete = deletes ? options.has('s') === (to !== undefined) : to?.length || options.has('s');
  if (!listed || surplus || !isComplete) return refuse(`tr ${args.join(' ')}`);
  const from = options.has('c', 'C') ? complementOf(listed) : listed;
  const translates = deletes || to !== undefined;
  const translate = remembered((code) => {
    const position = positionIn(from, code);
    if (position < 0) return code;
    return deletes ? DROPPED : characterAt(to ?? [], position);
  });
  const squeezes = options.has('s');
  const squeeze = squeezeChars(to ?? from);

  let output = '';
  for await (const block of characterBlocks(shell, readAll(input))) {
    const translated = translates ? mapCharacters(block, translate) : block;
    output += squeezes ? squeeze(translated) : translated;
  }
  return result(output);
};
