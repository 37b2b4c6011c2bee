import type { CommandHandler } from '../command.ts';
import { readAll } from '../input.ts';
import { result } from '../results.ts';
import { characterBlocks } from './batches.ts';

const ESCAPES = [
  ['\\n', '\n'],
  ['\\t', '\t'],
  ['\\r', '\r'],
  ['\\\\', '\\'],
] as const;

/** Resolves the escapes one kind after another, each over the whole text. */
export function shellUnescape(text: string): string {
  return ESCAPES.reduce(
    (resolved, [sequence, character]) => resolved.replaceAll(sequence, () => character),
    text,
  );
}

const LOWER = 'abcdefghijklmnopqrstuvwxyz';
const UPPER = LOWER.toUpperCase();
const DIGITS = '0123456789';

const CLASSES = [
  ['[:alnum:]', LOWER + UPPER + DIGITS],
  ['[:alpha:]', LOWER + UPPER],
  ['[:digit:]', DIGITS],
  ['[:lower:]', LOWER],
  ['[:upper:]', UPPER],
  ['[:space:]', ' \t\n\r'],
  ['[:blank:]', ' \t'],
] as const;

/** Characters in order, kept as ranges since one range may hold a million. */
export type CharacterSet = readonly CharacterRange[];

interface CharacterRange {
  first: number;
  last: number;
  /** Position of the first character in the whole set. */
  start: number;
}

export function expandTrSet(text: string): CharacterSet {
  let listed = shellUnescape(text);
  for (const [name, members] of CLASSES) listed = listed.replaceAll(name, members);
  const codes = Array.from(listed, (character) => character.codePointAt(0) ?? 0);
  const dash = '-'.charCodeAt(0);
  const ranges: CharacterRange[] = [];
  let start = 0;
  for (let index = 0; index < codes.length; index++) {
    const first = codes[index] ?? 0;
    const end = codes[index + 1] === dash ? codes[index + 2] : undefined;
    const last = end !== undefined && end >= first ? end : first;
    if (end === last) index += 2;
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

/** In place of a character that is dropped. */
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

/** Letters other than d and s make an argument a set, whatever it begins with. */
const OPTIONS = /^-[ds]+$/;

export const runTr: CommandHandler = async (shell, args, input) => {
  const letters = args.filter((argument) => OPTIONS.test(argument)).join('');
  const deletes = letters.includes('d');
  const sets = args
    .filter((argument) => !OPTIONS.test(argument))
    .map((set) => expandTrSet(shellUnescape(set)));
  const [from = [], to] = sets;
  const translates = deletes || to !== undefined;
  const translate = remembered((code) => {
    const position = positionIn(from, code);
    if (position < 0) return code;
    return deletes ? DROPPED : characterAt(to ?? [], position);
  });
  const squeezes = letters.includes('s') && (!deletes || to !== undefined);
  const squeeze = squeezeChars(to ?? from);

  let output = '';
  for await (const block of characterBlocks(shell, readAll(input))) {
    const translated = translates ? mapCharacters(block, translate) : block;
    output += squeezes ? squeeze(translated) : translated;
  }
  return result(output);
};
