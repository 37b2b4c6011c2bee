import type { CommandHandler } from '../command.ts';
import { refuse, result } from '../results.ts';
import { byteLength } from '../text.ts';
import { rewriteLines } from './batches.ts';
import { readOperands } from './operands.ts';
import { Options } from './options.ts';

interface PositionRange {
  first: number;
  last: number;
}

/** `5-,1-2` as rising ranges that don't overlap: a line keeps its order, whatever the list's is. */
export function parseRanges(list: string): PositionRange[] {
  const listed = list.split(/[, ]/).map((part) => {
    const [, from, dash, to] = /^(\d*)(-?)(\d*)$/.exec(part) ?? [];
    const first = Number(from || 1);
    const last = dash ? Number(to || Number.POSITIVE_INFINITY) : first;
    return (from || to) && first > 0 && first <= last
      ? { first, last }
      : refuse(`cut with the list '${list}'`);
  });
  const ranges: PositionRange[] = [];
  for (const range of listed.sort((one, other) => one.first - other.first)) {
    const previous = ranges.at(-1);
    if (previous && range.first <= previous.last) previous.last = Math.max(previous.last, range.last);
    else ranges.push(range);
  }
  return ranges;
}

function complementOf(ranges: readonly PositionRange[]): PositionRange[] {
  return [{ last: 0 }, ...ranges].map(({ last }, index) => ({
    first: last + 1,
    last: (ranges[index]?.first ?? Number.POSITIVE_INFINITY) - 1,
  }));
}

const SYNTAX = {
  known: 'b c d f s n complement output-delimiter',
  valued: 'b c d f output-delimiter',
  long: { bytes: 'b', characters: 'c', delimiter: 'd', fields: 'f', 'only-delimited': 's' },
};

export const runCut: CommandHandler = async (shell, args, input) => {
  const options = new Options('cut', args, SYNTAX).leaveOutUnknown(shell);
  const list = options.value('f') ?? options.value('c') ?? options.value('b') ?? refuse('cut without a list');
  const ranges = options.has('complement') ? complementOf(parseRanges(list)) : parseRanges(list);
  const delimiter = (options.value('d') ?? '\t') || '\0';
  const joiner = options.value('output-delimiter') ?? (options.has('f') ? delimiter : '');
  const text = await readOperands(shell, options.operands, input);
  if (options.has('b') && byteLength(text) !== text.length) refuse('cut -b beyond ASCII');
  // A long line isn't taken apart for the sake of its first fields.
  const lastPosition = Math.min(ranges.at(-1)?.last ?? 0, 0xffff_ffff);

  const fieldsOf = (line: string): string => {
    if (!line.includes(delimiter)) return options.has('s') ? '' : `${line}\n`;
    const all = line.split(delimiter, lastPosition);
    return `${ranges.flatMap(({ first, last }) => all.slice(first - 1, last)).join(joiner)}\n`;
  };
  const charactersOf = (line: string): string => {
    const all = /[\uD800-\uDFFF]/.test(line) ? [...line] : undefined;
    const parts = ranges.map(
      ({ first, last }) => all?.slice(first - 1, last).join('') ?? line.slice(first - 1, last),
    );
    return `${parts.filter((part) => part !== '').join(joiner)}\n`;
  };
  return result(await rewriteLines(shell, text, options.has('f') ? fieldsOf : charactersOf));
};
