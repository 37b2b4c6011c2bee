import type { CommandHandler, Shell } from '../command.ts';
import { readAll } from '../input.ts';
import { result } from '../results.ts';
import { splitLines } from '../text.ts';
import { LineWriter, TextWork } from './text-work.ts';

const MAX_TABLE_CELLS = 4_000_000;
const CONTEXT_LINES = 3;

/**
 * One line of the edit script: unchanged, deleted or inserted. The numbers are positions in both texts, so an
 * insertion also tells where the first text stands.
 */
interface EditOperation {
  readonly kind: ' ' | '-' | '+';
  readonly first: number;
  readonly second: number;
}

export const runDiff: CommandHandler = async (shell, args, input) => {
  const operands = findOperands(args);
  const [firstName, secondName] = operands;
  if (firstName === undefined || secondName === undefined || operands.length > 2)
    return result('', 'diff: expected two file operands\n', 2);

  // Both operands may name the standard input, which can be read only once.
  const piped = operands.includes('-') ? readAll(input) : '';
  const first = firstName === '-' ? piped : await shell.readFile(firstName);
  const second = secondName === '-' ? piped : await shell.readFile(secondName);
  if (first === second) return result();
  leaveOutOptions(shell, args);

  const firstLines = splitLines(first);
  const secondLines = splitLines(second);
  if ((firstLines.length + 1) * (secondLines.length + 1) > MAX_TABLE_CELLS) {
    const message = `diff: files ${firstName} and ${secondName} differ (too large for a line diff)\n`;
    return result('', message, 1);
  }
  const work = new TextWork(shell, 'diff');
  const output = await buildUnifiedDiff(firstLines, secondLines, [firstName, secondName], work);
  // `diff a b && rm b` counts on the files being equal.
  return result(
    output,
    output === '' ? `diff: ${firstName} and ${secondName} differ in their line ends\n` : '',
    1,
  );
};

/** A script that reads the text must have asked for the unified one, and `diff -w a b || …` for no leniency. */
function leaveOutOptions(shell: Shell, args: readonly string[]): void {
  const options = args.filter((argument) => /^-(?!-color|-?$)/.test(argument));
  const isUnified =
    options.length > 0 && options.every((option) => /^-(?:u|U3?|-unified(?:=3)?)$/.test(option));
  if (shell.trust.outputIsUsed && !isUnified) shell.trust.leaveOut('diff other than -u');
  const lenient = options.find((option) => /^-(?:[a-zA-Z]*[wbBiEZI]|-ignore|-strip)/.test(option));
  if (lenient) shell.trust.leaveOut(`diff ${lenient}`, shell.trust.statusIsUsed);
}

/** Options change nothing: the answer is always the unified text with three lines of context. */
function findOperands(args: readonly string[]): string[] {
  const operands: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    if (argument === '--') return operands.concat(args.slice(index + 1));
    if (argument === '-U') index++;
    else if (argument === '-' || !argument.startsWith('-')) operands.push(argument);
  }
  return operands;
}

/** Empty when no line changed. */
export async function buildUnifiedDiff(
  first: readonly string[],
  second: readonly string[],
  names: readonly [first: string, second: string],
  work: TextWork,
  context = CONTEXT_LINES,
): Promise<string> {
  const operations = await diffLcsKeep(first, second, work);
  const hunks = findHunks(operations, context);
  if (hunks.length === 0) return '';
  const output = new LineWriter();
  output.write(`--- ${names[0]}`);
  output.write(`+++ ${names[1]}`);
  for (const { start, end } of hunks) {
    const from = operations[start] ?? { first: 0, second: 0 };
    const to = operations[end] ?? { first: first.length, second: second.length };
    output.write(`@@ -${formatRange(from.first, to.first)} +${formatRange(from.second, to.second)} @@`);
    for (const { kind, first: firstIndex, second: secondIndex } of operations.slice(start, end)) {
      const line = kind === '+' ? second[secondIndex] : first[firstIndex];
      if (work.due(0)) await work.pause();
      output.write(`${kind}${line}`);
    }
  }
  return output.toString();
}

/** First line and count; an empty range is named by the line before it. */
function formatRange(start: number, end: number): string {
  return `${start === end ? start : start + 1},${end - start}`;
}

/** Runs of operations, `end` excluded: changes with at most twice the context between them share one. */
function findHunks(operations: readonly EditOperation[], context: number): { start: number; end: number }[] {
  const hunks: { start: number; end: number }[] = [];
  let hunk: { start: number; end: number } | undefined;
  for (const [index, { kind }] of operations.entries()) {
    if (kind === ' ') continue;
    const end = Math.min(index + 1 + context, operations.length);
    if (hunk && index - context <= hunk.end) hunk.end = end;
    else {
      hunk = { start: Math.max(index - context, 0), end };
      hunks.push(hunk);
    }
  }
  return hunks;
}

/**
 * The edit script that keeps a longest common subsequence of the lines. Among equally long ones deletions come
 * before insertions.
 */
export async function diffLcsKeep(
  first: readonly string[],
  second: readonly string[],
  work: TextWork,
): Promise<EditOperation[]> {
  const numbers = new Map<string, number>();
  const numberOf = (line: string) => {
    const number = numbers.get(line) ?? numbers.size;
    numbers.set(line, number);
    return number;
  };
  // Lines as numbers, so that comparing long ones costs nothing.
  const before = Int32Array.from(first, numberOf);
  const after = Int32Array.from(second, numberOf);

  // The entry of (i, j) is the length of the longest common subsequence from line i and line j on.
  const width = after.length + 1;
  const table = new Uint16Array((before.length + 1) * width);
  for (let i = before.length - 1; i >= 0; i--) {
    if (work.due(width)) await work.pause();
    fillRow(table, i * width, before[i] ?? -1, after);
  }

  const operations: EditOperation[] = [];
  let i = 0;
  let j = 0;
  while (i < before.length || j < after.length) {
    if (work.due(0)) await work.pause();
    const cell = i * width + j;
    const deletes = i < before.length && (table[cell + width] ?? 0) >= (table[cell + 1] ?? 0);
    if (i < before.length && before[i] === after[j]) operations.push({ kind: ' ', first: i++, second: j++ });
    else if (deletes || j === after.length) operations.push({ kind: '-', first: i++, second: j });
    else operations.push({ kind: '+', first: i, second: j++ });
  }
  return operations;
}

/** Fills the row that begins at index `row` from the one below it. */
function fillRow(table: Uint16Array, row: number, line: number, after: Int32Array): void {
  const below = row + after.length + 1;
  let right = 0;
  let belowRight = 0;
  for (let j = after.length - 1; j >= 0; j--) {
    const entryBelow = table[below + j] ?? 0;
    if (line === after[j]) right = belowRight + 1;
    else if (entryBelow > right) right = entryBelow;
    table[row + j] = right;
    belowRight = entryBelow;
  }
}
