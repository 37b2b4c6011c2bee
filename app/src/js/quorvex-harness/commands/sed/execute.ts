import type { CommandInput } from '../../command.ts';
import { readLine } from '../../input.ts';
import { matchAll, type PatternMatch } from '../../patterns/regex.ts';
import type { TextWork } from '../text-work.ts';
import type { Address, Replacement, SedCommand, Substitution } from './script.ts';

/** Where the lines of a run go. */
export interface SedOutput {
  print(line: string): void;
  /** Gets every line that isn't deleted, as edited: what remains of a file under `-i`. */
  keep(line: string): void;
}

interface Cycle {
  readonly number: number;
  readonly isLast: boolean;
  /** The pattern space. */
  text: string;
}

/** Runs the commands over one input, which is read to its end. */
export async function sedExecute(
  commands: readonly SedCommand[],
  input: CommandInput,
  quiet: boolean,
  output: SedOutput,
  work: TextWork,
): Promise<void> {
  const selections = commands.map((command) => new Selection(command));
  let quit = false;
  let number = 0;
  for (let line = readLine(input); line !== undefined; line = readLine(input)) {
    if (quit) {
      output.keep(line);
      continue;
    }
    const cycle: Cycle = { number: ++number, isLast: input.position === input.text.length, text: line };
    const end = await runCycle(selections, cycle, output, work);
    if (end === 'deleted') continue;
    output.keep(cycle.text);
    if (!quiet) output.print(cycle.text);
    quit = end === 'quit';
  }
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
      work.checkSize(edited.length);
      const changed = edited !== cycle.text;
      cycle.text = edited;
      if (changed && command.printOnSub) output.print(edited);
    } else if (command.cmd === 'd') return 'deleted';
    else if (command.cmd === 'q') return 'quit';
    else output.print(command.cmd === 'p' ? cycle.text : String(cycle.number));
  }
  return 'done';
}

/** Which lines a command applies to; remembers over one input whether its range is open. */
class Selection {
  private open: boolean;

  constructor(readonly command: SedCommand) {
    this.open = command.addr1?.kind === 'num' && command.addr1.line === 0;
  }

  includes(cycle: Cycle): boolean {
    const { addr1, addr2 } = this.command;
    if (!addr2) return !addr1 || matches(addr1, cycle);
    const lastLine = addr2.kind === 'num' ? addr2.line : Number.POSITIVE_INFINITY;
    // An earlier command may have deleted the line that ends the range, which must not go on to the next one.
    if (this.open && cycle.number <= lastLine) {
      this.open = !matches(addr2, cycle);
      return true;
    }
    const starts = !addr1 || matches(addr1, cycle);
    this.open = starts && cycle.number < lastLine;
    return starts;
  }
}

function matches(address: Address, cycle: Cycle): boolean {
  if (address.kind === 'num') return cycle.number === address.line;
  return address.kind === 'last' ? cycle.isLast : address.regex.test(cycle.text);
}

export function sedSubstitute(line: string, command: Substitution, work: TextWork): string | Promise<string> {
  if (command.global || command.nth > 1) return substituteCounted(line, command, work);
  const match = command.regex.exec(line);
  return match
    ? line.slice(0, match.index) + expand(command.replacement, match) + line.slice(match.end)
    : line;
}

/** One match by its number, or all of them. A long line may hold so many that the page needs its turn meanwhile. */
async function substituteCounted(line: string, command: Substitution, work: TextWork): Promise<string> {
  let edited = '';
  let copied = 0;
  let count = 0;
  for (const match of matchAll(command.regex, line)) {
    if (work.due(0)) await work.pause();
    count++;
    if (!command.global && count < command.nth) continue;
    edited += line.slice(copied, match.index) + expand(command.replacement, match);
    work.checkSize(edited.length);
    copied = match.end;
    if (!command.global) break;
  }
  return edited + line.slice(copied);
}

function expand(replacement: Replacement, match: PatternMatch): string {
  let text = '';
  for (const part of replacement) text += typeof part === 'string' ? part : (match.groups[part] ?? '');
  return text;
}
