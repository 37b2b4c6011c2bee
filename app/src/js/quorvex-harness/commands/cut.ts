import type { CommandHandler } from '../command.ts';
import { result } from '../results.ts';
import { rewriteLines } from './batches.ts';
import { readOperands } from './operands.ts';

export interface PositionRange {
  first: number;
  last: number;
}

/** `3,1-2` as ranges in the order of the list; parts that aren't a position or a closed range don't count. */
export function parseRanges(list: string): PositionRange[] {
  return list.split(',').flatMap((part) => {
    const [, first, last = first] = /^(\d+)(?:-(\d+))?$/.exec(part.trim()) ?? [];
    const range = { first: Number(first), last: Number(last) };
    return range.first <= range.last ? [range] : [];
  });
}

interface CutOptions {
  delimiter: string;
  fields: string | undefined;
  characters: string | undefined;
  paths: string[];
}

function parseCutArgs(args: readonly string[]): CutOptions {
  const options: CutOptions = { delimiter: '\t', fields: undefined, characters: undefined, paths: [] };
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    const [, option, attached] = /^-([dfc])([\s\S]*)$/.exec(argument) ?? [];
    if (option) {
      const value = attached || args[++index];
      if (option === 'd') options.delimiter = value ?? options.delimiter;
      else if (option === 'f') options.fields = value;
      else options.characters = value;
    } else if (argument === '-' || !argument.startsWith('-')) options.paths.push(argument);
  }
  return options;
}

/**
 * `-f1-1000000000` asks for a billion empty fields. Past the largest output that a caller can get nobody sees
 * them, so no more are written.
 */
const MAX_MISSING_UNITS = 16_777_216;

export const runCut: CommandHandler = async (shell, args, input) => {
  const { delimiter, fields, characters, paths } = parseCutArgs(args);
  const text = await readOperands(shell, paths, input);
  const list = fields ?? characters;
  if (list === undefined) return result(text);
  const ranges = parseRanges(list);
  // A long line isn't taken apart for the sake of its first fields.
  const lastPosition = ranges.reduce((highest, { last }) => Math.max(highest, last), 0);
  let unitsLeft = MAX_MISSING_UNITS;

  /** The separators of a range whose end the line doesn't reach. */
  const missing = (count: number): string => {
    const written = delimiter === '' ? 0 : Math.min(count, Math.floor(unitsLeft / delimiter.length));
    unitsLeft -= written * delimiter.length;
    return delimiter.repeat(written);
  };
  const fieldsOf = (line: string): string => {
    const all = ['', ...line.split(delimiter, Math.min(lastPosition, 0xffff_ffff))];
    const parts = ranges.map(({ first, last }) => {
      const present = all.slice(first, last + 1);
      const absent = last - first + 1 - present.length;
      return present.join(delimiter) + missing(present.length > 0 ? absent : absent - 1);
    });
    return parts.join(delimiter);
  };
  const charactersOf = (line: string): string =>
    ranges.map(({ first, last }) => line.slice(Math.max(0, first - 1), last)).join('');

  const select = fields === undefined ? charactersOf : fieldsOf;
  return result(await rewriteLines(shell, text, (line) => `${select(line)}\n`));
};
