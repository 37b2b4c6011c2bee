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
function positionIn(set: CharacterSet, character: string): number {
  const code = character.codePointAt(0) ?? 0;
  const range = set.findLast(({ first, last }) => first <= code && code <= last);
  return range ? range.start + code - range.first : -1;
}

function characterAt(set: CharacterSet, position: number): string {
  const range = set.findLast(({ start }) => start <= position);
  return range ? String.fromCodePoint(Math.min(range.first + position - range.start, range.last)) : '';
}

/** Leaves one character of each run, `previous` being the last one before the text. */
export function squeezeChars(text: string, contains: (character: string) => boolean, previous = ''): string {
  let squeezed = '';
  let last = previous;
  for (const character of text) {
    if (character !== last || !contains(character)) squeezed += character;
    last = character;
  }
  return squeezed;
}

/** Remembers the answers: a text has few different characters, and a set may have thousands of ranges. */
function remembered<T>(answer: (character: string) => T): (character: string) => T {
  const known = new Map<string, T>();
  return (character) => {
    let found = known.get(character);
    if (found === undefined) {
      found = answer(character);
      known.set(character, found);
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

  const translate = remembered((character) => {
    const position = positionIn(from, character);
    if (position < 0) return character;
    return deletes ? '' : characterAt(to ?? [], position);
  });
  const translates = deletes || to !== undefined;
  const squeezedSet = letters.includes('s') ? (to ?? (deletes ? [] : from)) : [];
  const isSqueezed = remembered((character) => positionIn(squeezedSet, character) >= 0);

  let output = '';
  let previous = '';
  for await (const block of characterBlocks(shell, readAll(input))) {
    const translated = translates ? Array.from(block, translate).join('') : block;
    output += squeezedSet.length > 0 ? squeezeChars(translated, isSqueezed, previous) : translated;
    previous = Array.from(translated.slice(-2)).at(-1) ?? previous;
  }
  return result(output);
};
