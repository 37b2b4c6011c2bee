import type { CommandHandler, Shell } from '../command.ts';
import { result } from '../results.ts';
import { joinLines } from '../text.ts';
import { lineBatches } from './batches.ts';
import { readOperands } from './operands.ts';
import { Options } from './options.ts';

const SYNTAX = {
  known: 'n r u o z',
  valued: 'o k t S T key field-separator',
  long: { 'numeric-sort': 'n', reverse: 'r', unique: 'u', output: 'o', 'zero-terminated': 'z' },
};

interface SortedLine {
  text: string;
  /** The number at the start of the line under `-n`, otherwise 0. */
  number: number;
}

export const runSort: CommandHandler = async (shell, args, input) => {
  const options = new Options('sort', args, SYNTAX);
  const target = options.value('o');
  options.leaveOutUnknown(shell, shell.trust.outputIsUsed || options.has('o', 'c', 'C'));
  const numeric = options.has('n');
  const unique = options.has('u');
  const read = await readOperands(shell, options.operands, input);
  const lines: SortedLine[] = [];
  for await (const batch of lineBatches(shell, options.has('z') ? exchangeEnds(read) : read)) {
    for (const text of batch)
      lines.push({ text, number: (numeric && Number(/^\s*-?\d*\.?\d*/.exec(text)?.[0])) || 0 });
  }
  // Lines of one number count as repeats, and the first of them stays.
  const compare = numeric && unique ? () => 0 : collationOf(shell);
  const sorted = await sortInTurns(shell, lines, (one, other) =>
    one.number === other.number ? compare(one.text, other.text) : one.number < other.number ? -1 : 1,
  );
  const isRepeat = (index: number) =>
    numeric && unique && sorted[index]?.number === sorted[index - 1]?.number;
  const texts = sorted.filter((_, index) => !isRepeat(index)).map(({ text }) => text);
  await shell.yieldToUI();
  const kept = unique ? [...new Set(texts)] : texts;
  if (options.has('r')) kept.reverse();
  let output = '';
  for (let start = 0; start < kept.length; start += RUN_LENGTH) {
    await shell.yieldToUI();
    output += joinLines(kept.slice(start, start + RUN_LENGTH));
  }
  if (options.has('z')) output = exchangeEnds(output);
  if (target === undefined) return result(output);
  await shell.writeFile(target, output);
  return result();
};

/** Under `-z` a NUL ends each item, and a line feed is a character like any other. */
function exchangeEnds(text: string): string {
  return text.replace(/[\0\n]/g, (end) => (end === '\0' ? '\n' : '\0'));
}

/** `LC_ALL=C sort` asks for the order of the character codes. */
function collationOf({ env }: Shell): (one: string, other: string) => number {
  const locale = env.get('LC_ALL') || env.get('LC_COLLATE') || env.get('LANG') || '';
  const byCharacter = (one: string, other: string) => Number(one > other) - Number(one < other);
  if (/^(?:C|POSIX)(?:\.|$)/.test(locale)) return byCharacter;
  const { compare } = new Intl.Collator();
  // It ignores some marks, and `uniq` needs equal lines side by side.
  return (one, other) => compare(one, other) || byCharacter(one, other);
}

/** Lines that are sorted, merged or joined between two turns of the page. */
const RUN_LENGTH = 1_000;

/** A stable sort of any length that lets the page have its turns. */
async function sortInTurns<T>(
  shell: Shell,
  items: readonly T[],
  compare: (one: T, other: T) => number,
): Promise<T[]> {
  let runs: T[][] = [];
  for (let start = 0; start < items.length; start += RUN_LENGTH) {
    await shell.yieldToUI();
    runs.push(items.slice(start, start + RUN_LENGTH).sort(compare));
  }
  while (runs.length > 1) {
    const merged: T[][] = [];
    for (let index = 0; index < runs.length; index += 2) {
      merged.push(await mergeInTurns(shell, runs[index] ?? [], runs[index + 1] ?? [], compare));
    }
    runs = merged;
  }
  return runs[0] ?? [];
}

async function mergeInTurns<T>(
  shell: Shell,
  left: readonly T[],
  right: readonly T[],
  compare: (one: T, other: T) => number,
): Promise<T[]> {
  const merged: T[] = [];
  let rightIndex = 0;
  for (const item of left) {
    for (
      let other = right[rightIndex];
      other !== undefined && compare(other, item) < 0;
      other = right[++rightIndex]
    ) {
      merged.push(other);
      if (merged.length % RUN_LENGTH === 0) await shell.yieldToUI();
    }
    merged.push(item);
    if (merged.length % RUN_LENGTH === 0) await shell.yieldToUI();
  }
  for (const item of right.slice(rightIndex)) merged.push(item);
  return merged;
}
