import type { CommandHandler, CommandTable, Shell } from '../command.ts';
import { readAll } from '../input.ts';
import { refuse, result } from '../results.ts';
import { asLines, byteLength, capStringBytes, countText } from '../text.ts';
import { characterBlocks, rewriteLines } from './batches.ts';
import { runCut } from './cut.ts';
import { readOperands } from './operands.ts';
import { Options } from './options.ts';
import { readAhead } from './read-ahead.ts';
import { runSort } from './sort.ts';
import { runTr } from './tr.ts';

const runNumberLines: CommandHandler = async (shell, args, input) => {
  let number = 0;
  const options = new Options('nl', args, { known: 'b', valued: 'b n s v w i' }).leaveOutUnknown(shell);
  const style = shell.trust.outputIsUsed ? (options.value('b') ?? 't') : 'a';
  if (style !== 'a' && style !== 't') shell.trust.leaveOut(`nl -b${style}`, true);
  const numbered = (line: string) =>
    line === '' && style === 't' ? '       \n' : `${String(++number).padStart(6)}\t${line}\n`;
  return result(await rewriteLines(shell, await readOperands(shell, options.operands, input), numbered));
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

/** Counts without padding and without a total. For a reader, a last line without a line end counts. */
const runWordCount: CommandHandler = async (shell, args, input) => {
  const syntax = { known: 'l w c m', long: { lines: 'l', words: 'w', bytes: 'c', chars: 'm' } };
  const options = new Options('wc', args, syntax).leaveOutUnknown(shell);
  const paths = options.operands;
  if (paths.length > 1 && !shell.trust.outputIsWhole) shell.trust.leaveOut('the total of wc');
  const asked = (['l', 'w', 'c', 'm'] as const).filter((letter) => options.has(letter));
  const chosen = asked.length > 0 ? asked : (['l', 'w', 'c'] as const);

  const countsOf = async (text: string): Promise<string> => {
    const { lines, words, bytes } = await countInTurns(shell, text);
    const openLines = shell.trust.outputIsUsed && text !== '' && !text.endsWith('\n') ? 1 : 0;
    const characters = options.has('m') ? text.replace(/[\uDC00-\uDFFF]/g, '').length : 0;
    const byLetter = { l: lines - openLines, w: words, c: bytes, m: characters };
    return chosen.map((letter) => byLetter[letter]).join(' ');
  };

  if (paths.length === 0) return result(`${await countsOf(readAll(input))}\n`);
  let output = '';
  // `rg --files | xargs wc -l` looks at the whole project.
  const read = async (path: string) => (path === '-' ? readAll(input) : shell.readFile(path));
  for (const [path, text] of readAhead(paths, read)) output += `${await countsOf(await text)} ${path}\n`;
  return result(output);
};

const PART_SYNTAX = { known: 'n c q', valued: 'n c', long: { lines: 'n', bytes: 'c', quiet: 'q' } };

/** `head` and `tail`. */
const runHeadTail: CommandHandler = async (shell, args, input, name) => {
  // `-5` is the older spelling of `-n 5`, unless it is the value of an option.
  const spelled = args.map((argument, index) =>
    /^-\d+$/.test(argument) && !/^(?:-q?[nc]|--lines|--bytes)$/.test(args[index - 1] ?? '')
      ? `-n${argument.slice(1)}`
      : argument,
  );
  const options = new Options(name, spelled, PART_SYNTAX).leaveOutUnknown(shell);
  const { name: unit = 'n', value = '10' } =
    options.given.findLast((option) => /^[nc]$/.test(option.name)) ?? {};
  const [, sign, digits = refuse(`${name} -${unit} '${value}'`)] = /^\s*([-+]?)(\d+)$/.exec(value) ?? [];
  const isTail = name === 'tail';
  const fromStart = isTail ? sign === '+' : sign !== '-';
  const count = isTail && fromStart ? Math.max(0, Number(digits) - 1) : Number(digits);
  const paths = options.operands.length > 0 ? options.operands : ['-'];
  let output = '';
  for (const [position, path] of paths.entries()) {
    const text = path === '-' ? readAll(input) : await shell.readFile(path);
    const cut =
      unit === 'c'
        ? indexOfByte(shell, text, fromStart ? count : byteLength(text) - count)
        : (fromStart ? endOfLine : startOfLastLines)(text, count);
    // The next command reads on, as in `{ head -n 1; sort; } < table`.
    if (path === '-' && !isTail && fromStart) input.position -= text.length - cut;
    if (paths.length > 1 && !options.has('q')) output += `${position > 0 ? '\n' : ''}==> ${path} <==\n`;
    const part = isTail ? text.slice(cut) : text.slice(0, cut);
    output += unit === 'c' || shell.trust.outputIsUsed ? part : asLines(part);
  }
  return result(output);
};

/** Index of the character that holds the byte behind so many others. */
function indexOfByte(shell: Shell, text: string, bytes: number): number {
  const start = capStringBytes(text, Math.max(0, bytes));
  if (text.startsWith(start)) return start.length;
  if (shell.trust.outputIsUsed) shell.trust.leaveOut('a cut through a character', true);
  return start.length - 1;
}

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

const runUniq: CommandHandler = async (shell, args, input) => {
  const syntax = { known: 'c d u', valued: 'f s w', long: { count: 'c', repeated: 'd', unique: 'u' } };
  const options = new Options('uniq', args, syntax).leaveOutUnknown(shell);
  if (options.operands.length > 1) refuse('uniq with an output file');
  const counts = options.has('c');
  const onlyRepeated = options.has('d');
  const onlySingle = options.has('u');
  let current: string | undefined;
  let size = 0;
  const closeGroup = (): string => {
    if (current === undefined || (onlyRepeated && size < 2) || (onlySingle && size > 1)) return '';
    return `${counts ? `${String(size).padStart(7)} ` : ''}${current}\n`;
  };
  const text = await readOperands(shell, options.operands, input);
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
