import type { CommandHandler, CommandTable, Shell } from '../command.ts';
import { readAll } from '../input.ts';
import { nonFlagArgs } from '../paths.ts';
import { result } from '../results.ts';
import { countText, leadingInteger } from '../text.ts';
import { characterBlocks, rewriteLines } from './batches.ts';
import { runCut } from './cut.ts';
import { readOperands } from './operands.ts';
import { runSort } from './sort.ts';
import { runTr } from './tr.ts';

const runNumberLines: CommandHandler = async (shell, args, input) => {
  let number = 0;
  const text = await readOperands(shell, nonFlagArgs(args), input);
  return result(await rewriteLines(shell, text, (line) => `${String(++number).padStart(6)}\t${line}\n`));
};

/** The counts of `countText`, block by block. */
async function countInTurns(shell: Shell, text: string): Promise<ReturnType<typeof countText>> {
  const total = { lines: 0, words: 0, bytes: 0 };
  let previous = '\n';
  for await (const block of characterBlocks(shell, text)) {
    const { lines, words, bytes } = countText(block);
    // A line or word that began in the block before has been counted there.
    total.lines += previous === '\n' ? lines : lines - 1;
    total.words += /\s/.test(previous) || /^\s/.test(block) ? words : words - 1;
    total.bytes += bytes;
    previous = block.slice(-1);
  }
  return total;
}

/** Counts without padding and without a total; a last line without a line end counts. */
const runWordCount: CommandHandler = async (shell, args, input) => {
  const isFile = (argument: string) => argument === '-' || !argument.startsWith('-');
  const paths = args.filter(isFile);
  const letters = args.filter((argument) => !isFile(argument)).join('');
  const asked = (['l', 'w', 'c', 'm'] as const).filter((letter) => letters.includes(letter));
  const chosen = asked.length > 0 ? asked : (['l', 'w', 'c'] as const);

  const countsOf = async (text: string): Promise<string> => {
    const { lines, words, bytes } = await countInTurns(shell, text);
    const byLetter = { l: lines, w: words, c: bytes, m: bytes };
    return chosen.map((letter) => byLetter[letter]).join(' ');
  };

  if (paths.length === 0) return result(`${await countsOf(readAll(input))}\n`);
  let output = '';
  for (const path of paths) {
    const text = path === '-' ? readAll(input) : await shell.readFile(path);
    output += `${await countsOf(text)} ${path}\n`;
  }
  return result(output);
};

interface PartOptions {
  lines: number;
  /** `tail -n +K`: from line K on. */
  fromLine: number | undefined;
  characters: number;
  paths: string[];
}

function parsePartArgs(args: readonly string[], isTail: boolean): PartOptions {
  const options: PartOptions = { lines: 10, fromLine: undefined, characters: 0, paths: [] };
  const countOf = (text: string) => Math.max(0, leadingInteger(text) ?? 0);
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    const [, option, attached] = /^-([nc])([\s\S]*)$/.exec(argument) ?? [];
    if (option) {
      const value = attached || args[++index];
      if (value === undefined) break;
      if (option === 'c') options.characters = countOf(value);
      else {
        options.lines = countOf(value);
        options.fromLine = isTail && value.startsWith('+') ? Math.max(1, countOf(value.slice(1))) : undefined;
      }
    } else if (/^-\d+$/.test(argument)) {
      options.lines = countOf(argument.slice(1));
      options.fromLine = undefined;
    } else if (argument === '-' || !argument.startsWith('-')) options.paths.push(argument);
  }
  return options;
}

/** `head` and `tail`. */
const runHeadTail: CommandHandler = async (shell, args, input, name) => {
  const isTail = name === 'tail';
  const { lines, fromLine, characters, paths } = parsePartArgs(args, isTail);
  const text = await readOperands(shell, paths, input);
  if (characters > 0) return result(isTail ? text.slice(-characters) : text.slice(0, characters));
  if (!isTail) return result(asLines(text.slice(0, endOfLine(text, lines))));
  if (fromLine !== undefined) return result(asLines(text.slice(endOfLine(text, fromLine - 1))));
  return result(asLines(text.slice(startOfLastLines(text, lines))));
};

/** Index after the line of that number. */
function endOfLine(text: string, number: number): number {
  let end = 0;
  for (let line = 0; line < number && end < text.length; line++) {
    const lineFeed = text.indexOf('\n', end);
    end = lineFeed < 0 ? text.length : lineFeed + 1;
  }
  return end;
}

function startOfLastLines(text: string, count: number): number {
  let start = text.length;
  for (let line = 0; line < count && start > 0; line++) {
    // A line end before `start` closes the line that is looked for.
    start = start < 2 ? 0 : text.lastIndexOf('\n', start - 2) + 1;
  }
  return start;
}

/** The text with LF after every line. */
function asLines(text: string): string {
  const lines = text.replaceAll('\r\n', '\n');
  return lines === '' || lines.endsWith('\n') ? lines : `${lines}\n`;
}

const runUniq: CommandHandler = async (shell, args, input) => {
  const has = (short: string, long: string) => args.includes(short) || args.includes(long);
  const counts = has('-c', '--count');
  const onlyRepeated = has('-d', '--repeated');
  const onlySingle = has('-u', '--unique');
  let current: string | undefined;
  let size = 0;
  const closeGroup = (): string => {
    if (current === undefined || (onlyRepeated && size < 2) || (onlySingle && size > 1)) return '';
    return `${counts ? `${String(size).padStart(7)} ` : ''}${current}\n`;
  };
  const text = await readOperands(shell, nonFlagArgs(args), input);
  const closed = await rewriteLines(shell, text, (line) => {
    if (line === current) {
      size++;
      return '';
    }
    const group = closeGroup();
    current = line;
    size = 1;
    return group;
  });
  return result(closed + closeGroup());
};

export const textFilters = {
  nl: runNumberLines,
  wc: runWordCount,
  head: runHeadTail,
  tail: runHeadTail,
  sort: runSort,
  uniq: runUniq,
  cut: runCut,
  tr: runTr,
} satisfies CommandTable;
