import { matchAll, type PatternMatch } from '../../regex.ts';
import type { TextWork } from '../../text-work.ts';
import type { Address, Replacement, SedCommand, Substitution } from './script.ts';

export interface SedRun {
  output: string;
  /** Every line that wasn't deleted, as edited; what `-i` writes back. */
  kept: string[];
}

interface Cycle {
  readonly number: number;
  readonly isLast: boolean;
  /** The pattern space. */
  text: string;
}

export async function sedExecute(
  commands: readonly SedCommand[],
  lines: readonly string[],
  quiet: boolean,
  work: TextWork,
): Promise<SedRun> {
  const ranges = commands.map((command) => new Selection(command));
  const run: SedRun = { output: '', kept: [] };
  const print = (text: string) => {
    run.output = work.bounded(`${run.output}${text}\n`);
  };
  for (const [index, line] of lines.entries()) {
    const cycle: Cycle = { number: index + 1, isLast: index === lines.length - 1, text: line };
    const end = await runCycle(ranges, cycle, print, work);
    if (end === 'deleted') continue;
    run.kept.push(cycle.text);
    if (!quiet) print(cycle.text);
    if (end === 'quit') {
      for (let rest = index + 1; rest < lines.length; rest++) run.kept.push(lines[rest] ?? '');
      break;
    }
  }
  return run;
}

async function runCycle(
  selections: readonly Selection[],
  cycle: Cycle,
  print: (text: string) => void,
  work: TextWork,
): Promise<'done' | 'deleted' | 'quit'> {
  for (const selection of selections) {
    if (work.due(cycle.text.length)) await work.pause();
    if (!selection.includes(cycle)) continue;
    const { command } = selection;
    if (command.cmd === 's') {
      const edited = await sedSubstitute(cycle.text, command, work);
      const changed = edited !== cycle.text;
      cycle.text = edited;
      if (changed && command.printOnSub) print(edited);
    } else if (command.cmd === 'd') return 'deleted';
    else if (command.cmd === 'q') return 'quit';
    else print(command.cmd === 'p' ? cycle.text : String(cycle.number));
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

export async function sedSubstitute(line: string, command: Substitution, work: TextWork): Promise<string> {
  let edited = '';
  let copied = 0;
  let count = 0;
  for (const match of matchAll(command.regex, line)) {
    if (work.due(0)) await work.pause();
    count++;
    if (!command.global && count < command.nth) continue;
    edited = work.bounded(edited + line.slice(copied, match.index) + expand(command.replacement, match));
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
