import type { CommandInput } from '../../command.ts';
import { readLine } from '../../input.ts';
import { matchAll, type PatternMatch } from '../../patterns/regex.ts';
import type { TextWork } from '../text-work.ts';
import type { Address, Replacement, SedCommand, Substitution } from './script.ts';

/** Where the lines of a run go. `isOpen` marks the last line of an input that lacks its line end. */
export type SedOutput = (line: string, isOpen: boolean) => void;

interface Cycle {
  readonly number: number;
  readonly isLast: boolean;
  readonly isOpen: boolean;
  /** The pattern space. */
  text: string;
}

/** Runs the commands over one input. True when a `q` has ended it. */
export async function sedExecute(
  commands: readonly SedCommand[],
  input: CommandInput,
  quiet: boolean,
  output: SedOutput,
  work: TextWork,
): Promise<boolean> {
  const selections = commands.map((command) => new Selection(command));
  let number = 0;
  for (let text = readLine(input); text !== undefined; text = readLine(input)) {
    const isLast = input.position === input.text.length;
    const cycle: Cycle = { number: ++number, isLast, isOpen: isLast && !input.text.endsWith('\n'), text };
    const end = await runCycle(selections, cycle, output, work);
    // `$q` adds the line end that the last line lacks.
    if (end !== 'deleted' && !quiet) output(cycle.text, cycle.isOpen && end !== 'quit');
    if (end === 'quit') return true;
  }
  return false;
}

async function runCycle(
  selections: readonly Selection[],
  cycle: Cycle,
  output: SedOutput,
  work: TextWork,
): Promise<'done' | 'deleted' | 'quit'> {
  for (const selection of selections) {
    if (work.due(cycle.text.length)) await work.pause();
    if (!selection.includes(cycle)) continue;
    const { command } = selection;
    if (command.cmd === 's') {
      const edited = await sedSubstitute(cycle.text, command, work);
      if (edited === undefined) continue;
      work.checkSize(edited.length);
      cycle.text = edited;
      if (command.printOnSub) output(edited, cycle.isOpen);
    } else if (command.cmd === 'd') return 'deleted';
    else if (command.cmd === 'q') return 'quit';
    else if (command.cmd === 'p') output(cycle.text, cycle.isOpen);
    else output(String(cycle.number), false);
  }
  return 'done';
}

/** Which lines a command applies to; remembers over one input whether its range is open. */
class Selection {
  private open: boolean;
  /** A range that starts at a line number starts once. */
  private hasStarted: boolean;

  constructor(readonly command: SedCommand) {
    this.open = command.addr1?.kind === 'num' && command.addr1.line === 0;
    this.hasStarted = this.open;
  }

  includes(cycle: Cycle): boolean {
    const { addr1, addr2 } = this.command;
    if (!addr2) return !addr1 || matches(addr1, cycle);
    const lastLine = addr2.kind === 'num' ? addr2.line : Number.POSITIVE_INFINITY;
    if (this.open) {
      // An earlier command may have deleted the line that ends the range, which must not go on to the next one.
      const isPast = cycle.number > lastLine;
      this.open = !isPast && !matches(addr2, cycle);
      return !isPast;
    }
    const starts =
      addr1?.kind === 'num'
        ? this.startsByNumber(cycle.number, addr1.line, lastLine)
        : !addr1 || matches(addr1, cycle);
    this.open = starts && cycle.number < lastLine;
    return starts;
  }

  /** An earlier command may have deleted the line that starts the range, which then starts at the next one. */
  private startsByNumber(number: number, firstLine: number, lastLine: number): boolean {
    if (this.hasStarted || number < firstLine) return false;
    this.hasStarted = true;
    return number === firstLine || number <= lastLine;
  }
}

function matches(address: Address, cycle: Cycle): boolean {
  if (address.kind === 'num') return cycle.number === address.line;
  return address.kind === 'last' ? cycle.isLast : address.regex.test(cycle.text);
}

/** The edited line, or `undefined` when nothing was replaced. */
export function sedSubstitute(
  line: string,
  command: Substitution,
  work: TextWork,
): string | undefined | Promise<string | undefined> {
  if (command.global || command.nth > 1) return substituteCounted(line, command, work);
  const match = command.regex.exec(line);
  return match
    ? line.slice(0, match.index) + expand(command.replacement, match) + line.slice(match.end)
    : undefined;
}

/** One match by its number, or all from there on. A long line may hold so many that the page needs its turn meanwhile. */
async function substituteCounted(
  line: string,
  command: Substitution,
  work: TextWork,
): Promise<string | undefined> {
  let edited = '';
  let copied = 0;
  let count = 0;
  for (const match of matchAll(command.regex, line)) {
    if (work.due(0)) await work.pause();
    count++;
    if (count < command.nth) continue;
    edited += line.slice(copied, match.index) + expand(command.replacement, match);
    work.checkSize(edited.length);
    copied = match.end;
    if (!command.global) break;
  }
  return count < Math.max(1, command.nth) ? undefined : edited + line.slice(copied);
}

function expand(replacement: Replacement, match: PatternMatch): string {
  let text = '';
  // `\U` and `\L` last until `\E`; `\u` and `\l` concern the next character.
  let lasting = '';
  let once = '';
  for (const part of replacement) {
    if (typeof part === 'object') {
      if (/[ul]/.test(part.casing)) once = part.casing;
      else lasting = part.casing;
      continue;
    }
    const piece = inCase(typeof part === 'string' ? part : (match.groups[part] ?? ''), lasting);
    text += once === '' ? piece : inCase(piece.charAt(0), once.toUpperCase()) + piece.slice(1);
    if (piece !== '') once = '';
  }
  return text;
}

function inCase(text: string, casing: string): string {
  if (casing === 'U') return text.toUpperCase();
  return casing === 'L' ? text.toLowerCase() : text;
}
