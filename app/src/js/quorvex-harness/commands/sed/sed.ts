import type { CommandHandler } from '../../command.ts';
import { inputOf, readAll } from '../../input.ts';
import { PatternError } from '../../patterns/regex.ts';
import { result } from '../../results.ts';
import { readForRewrite } from '../operands.ts';
import { LineWriter, TextWork } from '../text-work.ts';
import { type SedOutput, sedExecute } from './execute.ts';
import { ScriptError, type SedCommand, sedParseScript } from './script.ts';

interface SedOptions {
  quiet: boolean;
  extended: boolean;
  inPlace: boolean;
  scripts: string[];
  files: string[];
}

export const runSed: CommandHandler = async (shell, args, input) => {
  let options: SedOptions;
  let commands: SedCommand[];
  try {
    options = parseOptions(args);
    if (options.scripts.length === 0) throw new ScriptError('missing script');
    commands = sedParseScript(options.scripts.join('\n'), options.extended);
    if (options.inPlace && options.files.length === 0) throw new ScriptError('-i requires a file operand');
  } catch (error) {
    if (!(error instanceof ScriptError || error instanceof PatternError)) throw error;
    return result('', `sed: ${error.message || 'invalid script'}\n`, 1);
  }

  const work = new TextWork(shell, 'sed');
  const run = (text: string, output: SedOutput) =>
    sedExecute(commands, inputOf(text), options.quiet, output, work);

  if (options.inPlace) {
    for (const file of options.files) {
      await shell.yieldToUI();
      // Nothing of the standard input could be written back or would be printed.
      if (file === '-') continue;
      const kept = new LineWriter();
      await run(await readForRewrite(shell, 'sed', file), {
        print: () => {},
        keep: (line) => {
          kept.write(line);
          work.checkSize(kept.length);
        },
      });
      await shell.writeFile(file, kept.toString());
    }
    return result();
  }

  const printed = new LineWriter(shell.maxOutputBytes);
  for (const file of options.files.length > 0 ? options.files : ['-']) {
    await shell.yieldToUI();
    const text = file === '-' ? readAll(input) : await shell.readFile(file);
    await run(text, { print: (line) => printed.write(line), keep: () => {} });
  }
  return result(printed.toString());
};

const LONG_OPTIONS: ReadonlyMap<string, string> = new Map([
  ['--quiet', 'n'],
  ['--silent', 'n'],
  ['--regexp-extended', 'E'],
  ['--in-place', 'i'],
  ['--separate', ''],
  ['--posix', ''],
  ['-s', ''],
]);

function parseOptions(args: readonly string[]): SedOptions {
  const options: SedOptions = { quiet: false, extended: false, inPlace: false, scripts: [], files: [] };
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    if (argument === '--') {
      options.files = options.files.concat(args.slice(index + 1));
      break;
    }
    if (argument === '-e' || argument === '--expression') {
      const script = args[++index];
      if (script !== undefined) options.scripts.push(script);
    } else if (argument.startsWith('--expression=')) {
      options.scripts.push(argument.slice('--expression='.length));
    } else if (argument.startsWith('-') && argument !== '-') applyFlags(options, argument);
    else if (options.scripts.length === 0) options.scripts.push(argument);
    else options.files.push(argument);
  }
  return options;
}

function applyFlags(options: SedOptions, argument: string): void {
  // The suffix of `-i.bak` is accepted, but no backup is made.
  const letters = LONG_OPTIONS.get(argument) ?? /^-([nEri]+|i(?=\.[A-Za-z0-9]+$))/.exec(argument)?.[1];
  if (letters === undefined) throw new ScriptError(`unsupported option: ${argument}`);
  if (letters.includes('n')) options.quiet = true;
  if (/[Er]/.test(letters)) options.extended = true;
  if (letters.includes('i')) options.inPlace = true;
}
