/*
 * Runs a subset of awk: pattern and action rules over the lines of the operands or of standard
 * input. The arguments are parsed and the whole program is compiled before any input is read, so
 * an unsupported program is refused without partial output. Each line is then split into fields
 * once and offered to every rule in program order, and what the rules print is gathered in one
 * writer bounded by the shell's output budget.
 */
import type { CommandHandler } from '../../command.ts';
import { inputOf, readLine } from '../../input.ts';
import { PatternError } from '../../patterns/regex.ts';
import { result, UnsupportedError } from '../../results.ts';
import { readOperands } from '../operands.ts';
import { LineWriter, TextWork } from '../text-work.ts';
import { createFieldSplitter } from './fields.ts';
import {
  awkCompileAction,
  awkCompilePattern,
  awkSplitRules,
  type LineAction,
  type LineTest,
  ProgramError,
} from './program.ts';

interface AwkOptions {
  separator?: string;
  program?: string;
  files: string[];
}

interface Rule {
  readonly test: LineTest;
  readonly run: LineAction;
}

export const runAwk: CommandHandler = async (shell, args, input) => {
  let options: AwkOptions;
  let rules: Rule[];
  try {
    options = parseOptions(args);
    if (options.program === undefined) throw new ProgramError('missing program');
    // A rule without an action prints its line, which differs from an empty `{}`; hence the check
    // for `undefined`.
    rules = awkSplitRules(options.program).map(({ pattern, action }) => ({
      test: awkCompilePattern(pattern),
      run: action === undefined ? ({ line }) => line : awkCompileAction(action),
    }));
  } catch (error) {
    // Only errors about the program or its patterns become a refusal; anything else passes on
    // unchanged.
    if (!(error instanceof ProgramError || error instanceof PatternError)) throw error;
    // A real awk would have run it, and `awk ... f > t; mv t f` must not go on without its output.
    throw new UnsupportedError(`awk: ${error.message || 'unsupported program'}`, 2);
  }
  // Returns before the operands are read, so `awk '' nosuch.txt` succeeds although the file is
  // missing.
  if (rules.length === 0) return result();

  const text = inputOf(await readOperands(shell, options.files, input));
  if (text.text === '') return result();
  const work = new TextWork(shell, 'awk');
  await work.pause();
  const splitFields = createFieldSplitter(options.separator, work);
  const output = new LineWriter(shell.maxOutputBytes);
  let nr = 0;
  for (let read = readLine(text); read !== undefined; read = readLine(text)) {
    // A carriage return at the line's end would otherwise stay in `$0` and could cling to the last
    // field. It is kept when the output is used further.
    const line = !shell.trust.outputIsUsed && read.endsWith('\r') ? read.slice(0, -1) : read;
    const fields = await splitFields(line);
    // `nr` runs on across all operands and doesn't restart with each file.
    const context = { line, nr: ++nr, nf: fields.length, fields };
    for (const rule of rules) {
      if (work.due(line.length)) await work.pause();
      const printed = rule.test(context) ? rule.run(context) : undefined;
      // Compared with `undefined` because an empty string is still a printed line: `{print $1}` on
      // a blank line gives an empty line.
      if (printed === undefined) continue;
      work.checkSize(printed.length);
      output.write(printed);
    }
  }
  return result(output.toString());
};

/**
 * The first argument that is no option becomes the program, later ones the files. A lone `-`
 * counts as such an argument, and options are still recognised after the program.
 */
function parseOptions(args: readonly string[]): AwkOptions {
  const options: AwkOptions = { files: [] };
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    if (argument === '--') {
      options.files = options.files.concat(args.slice(index + 1));
      break;
    }
    // Tested as prefixes, so joined forms such as `-vx=1` are refused too.
    if (/^(?:-v|--assign)/.test(argument)) throw new ProgramError('-v variables are not supported');
    if (/^(?:-f|--file)/.test(argument)) throw new ProgramError('-f program files are not supported');
    if (argument === '-F') {
      const separator = args[++index];
      if (separator !== undefined) options.separator = separator;
    } else if (argument.startsWith('-F')) options.separator = argument.slice(2);
    else if (argument.startsWith('-') && argument !== '-')
      throw new ProgramError(`unsupported option: ${argument}`);
    else if (options.program === undefined) options.program = argument;
    else options.files.push(argument);
  }
  return options;
}
