/*
 * Turns one shell word into the words that its unquoted braces produce, in the order Bash gives
 * them. Unquoted text is cut at braces and commas, while quoted parts and expansions travel along
 * whole. The first group is replaced by each of its choices in turn and the result is visited
 * again, so nested and later groups need no code of their own. One step count covers a whole word
 * and refuses it before the work explodes.
 */
import { refuse } from '../results.ts';
import type { ShellWord, WordPart } from './tree.ts';

/** A piece of unquoted text, or a part that braces don't look into. */
type Piece = string | WordPart;

/** Pieces that are looked at: a few milliseconds of work. */
const MAX_STEPS = 20_000;

/** The words that `a{b,c}` and `{1..3}` stand for. */
export function expandBraces(word: ShellWord): ShellWord[] {
  if (!word.parts.some((part) => part.type === 'bare' && part.value.includes('{'))) return [word];
  // A backslash and the character after it stay in one piece, so an escaped brace or comma is
  // never a piece of its own and can't open or split a group.
  const pieces = word.parts.flatMap((part): Piece[] =>
    part.type === 'bare' ? (part.value.match(/[{},]|(?:\\[\s\S]?|[^{},\\])+/g) ?? []) : [part],
  );
  const words: ShellWord[] = [];
  let steps = 0;
  const look = (count: number) => {
    steps += count;
    if (steps > MAX_STEPS) refuse('so many words from braces');
  };
  const visit = (current: Piece[]): void => {
    look(current.length);
    const group = firstGroup(current, () => look(1));
    // `a{b,c}{1,2}` becomes `ab{1,2}` and `ac{1,2}`, then `ab1 ab2 ac1 ac2`. A result without
    // pieces is dropped unless the word had quotes.
    if (group) {
      const { open, close, choices } = group;
      for (const choice of choices)
        visit([...current.slice(0, open), ...choice, ...current.slice(close + 1)]);
    } else if (current.length > 0 || word.quoted) words.push({ ...word, parts: current.map(toPart) });
  };
  visit(pieces);
  return words;
}

function toPart(piece: Piece): WordPart {
  return typeof piece === 'string' ? { type: 'bare', value: piece } : piece;
}

function firstGroup(pieces: readonly Piece[], step: () => void) {
  // A brace without a valid group stays text and the search moves to the next one: `{a{b,c}` gives
  // `{ab {ac`.
  for (let open = pieces.indexOf('{'); open >= 0; open = pieces.indexOf('{', open + 1)) {
    const listed: Piece[][] = [[]];
    let depth = 0;
    for (let close = open + 1; close < pieces.length; close++) {
      step();
      const piece = pieces[close] ?? '';
      if (piece === '}' && depth === 0) {
        const choices = listed.length > 1 ? listed : sequenceOf(listed.flat());
        if (choices) return { open, close, choices };
        break;
      }
      if (piece === '{') depth++;
      if (piece === '}') depth--;
      if (piece === ',' && depth === 0) listed.push([]);
      else listed.at(-1)?.push(piece);
    }
  }
  return undefined;
}

function sequenceOf([text, ...others]: readonly Piece[]): Piece[][] | undefined {
  if (typeof text !== 'string' || others.length > 0) return undefined;
  const [, from = '', to = '', by = '1'] =
    /^(-?\d+)\.\.(-?\d+)(?:\.\.-?(\d+))?$/.exec(text) ??
    /^([a-z])\.\.([a-z])(?:\.\.-?(\d+))?$/i.exec(text) ??
    [];
  if (from === '') return undefined;
  const letters = Number.isNaN(Number(from));
  const [first, last] = letters ? [from.charCodeAt(0), to.charCodeAt(0)] : [Number(from), Number(to)];
  const step = Number(by) || 1;
  // Both ends count when the step hits them: `{1..10..4}` has floor(9 / 4) + 1 = 3 members, namely
  // 1, 5 and 9.
  const length = Math.floor(Math.abs(last - first) / step) + 1;
  // A leading zero on either end pads all members to the longer end, so `{08..10}` gives `08 09
  // 10`.
  const width = /^-?0\d/.test(from) || /^-?0\d/.test(to) ? Math.max(from.length, to.length) : 0;
  if (length > MAX_STEPS || (width > 0 && Math.min(first, last) < 0)) refuse(`{${text}}`);
  return Array.from({ length }, (_, index) => {
    const value = first + Math.sign(last - first) * step * index;
    return [letters ? String.fromCharCode(value) : String(value).padStart(width, '0')];
  });
}
