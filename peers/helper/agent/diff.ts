/** The lines of an edit as the chat shows them: changed regions with three lines around each. */
import type { DiffLine } from '../../../app/src/js/protocol/frames.ts';

const CONTEXT_LINES = 3;
/** Beyond this many pairs of lines the exact comparison would hold up everything else. */
const MAX_COMPARISONS = 4_000_000;

function linesOf(text: string): string[] {
  if (text === '') return [];
  return text.replace(/\n$/, '').split('\n');
}

/** Every line once, numbered as in the text that it stands in. */
function compare(before: string[], after: string[]): DiffLine[] {
  let start = 0;
  while (start < before.length && start < after.length && before[start] === after[start]) start += 1;
  let end = 0;
  while (
    end < before.length - start &&
    end < after.length - start &&
    before[before.length - 1 - end] === after[after.length - 1 - end]
  ) {
    end += 1;
  }
  const context = (index: number): DiffLine => ({
    type: 'context',
    lineNum: index + 1,
    content: after[index] ?? '',
  });
  const changed = compareMiddle(
    before.slice(start, before.length - end),
    after.slice(start, after.length - end),
    start,
  );
  return [
    ...after.slice(0, start).map((_, index) => context(index)),
    ...changed,
    ...after.slice(after.length - end).map((_, index) => context(after.length - end + index)),
  ];
}

function compareMiddle(before: string[], after: string[], offset: number): DiffLine[] {
  const removed = (index: number): DiffLine => ({
    type: 'removed',
    lineNum: offset + index + 1,
    content: before[index] ?? '',
  });
  const added = (index: number): DiffLine => ({
    type: 'added',
    lineNum: offset + index + 1,
    content: after[index] ?? '',
  });
  if (before.length * after.length > MAX_COMPARISONS) {
    return [...before.map((_, index) => removed(index)), ...after.map((_, index) => added(index))];
  }

  // Length of the longest common run of lines from each pair of positions on.
  const width = after.length + 1;
  const common = new Uint32Array((before.length + 1) * width);
  const at = (row: number, column: number) => common[row * width + column] ?? 0;
  for (let row = before.length - 1; row >= 0; row -= 1) {
    for (let column = after.length - 1; column >= 0; column -= 1) {
      common[row * width + column] =
        before[row] === after[column]
          ? at(row + 1, column + 1) + 1
          : Math.max(at(row + 1, column), at(row, column + 1));
    }
  }
  const lines: DiffLine[] = [];
  let row = 0;
  let column = 0;
  while (row < before.length || column < after.length) {
    if (row < before.length && column < after.length && before[row] === after[column]) {
      lines.push({ ...added(column), type: 'context' });
      row += 1;
      column += 1;
    } else if (
      row < before.length &&
      (column === after.length || at(row + 1, column) >= at(row, column + 1))
    ) {
      lines.push(removed(row));
      row += 1;
    } else {
      lines.push(added(column));
      column += 1;
    }
  }
  return lines;
}

export function diffOf(before: string, after: string): DiffLine[] {
  const lines = compare(linesOf(before), linesOf(after));
  const changes = lines.flatMap((line, index) => (line.type === 'context' ? [] : [index]));
  const shown: DiffLine[] = [];
  let last = -1;
  let nextChange = 0;
  for (const [index, line] of lines.entries()) {
    while ((changes[nextChange] ?? Number.POSITIVE_INFINITY) < index - CONTEXT_LINES) nextChange += 1;
    if (Math.abs((changes[nextChange] ?? Number.POSITIVE_INFINITY) - index) > CONTEXT_LINES) continue;
    if (last >= 0 && index > last + 1) shown.push({ type: 'separator' });
    shown.push(line);
    last = index;
  }
  return shown;
}
