import type { CommandHandler, CommandResult, CommandTable, Shell } from '../command.ts';
import { resolveEscapes } from '../escapes.ts';
import { noInput, readAll } from '../input.ts';
import { OutputCollector } from '../output.ts';
import { refuse, result } from '../results.ts';
import { splitLines } from '../text.ts';
import { restoringVariables } from '../variables.ts';
import { formatEnv } from './builtins.ts';
import { answerMissingCommand } from './missing.ts';
import { Options } from './options.ts';

const runCommandBuiltin: CommandHandler = (shell, args, input) => {
  if (args[0] === '-v' || args[0] === '-V') return listSupported(shell, args.slice(1));
  const [name, ...rest] = args[0] === '--' ? args.slice(1) : args;
  if (name === undefined) return result();
  if (name === 'command' || !shell.isSupportedCommand(name)) return answerMissingCommand(shell, name, rest);
  return shell.dispatchCommand(name, rest, input);
};

function listSupported(shell: Shell, names: readonly string[]): CommandResult {
  const supported = names.filter((name) => shell.isSupportedCommand(name));
  const failed = names.length > 0 && supported.length === 0;
  return result(supported.map((name) => `${name}\n`).join(''), '', failed ? 1 : 0);
}

const runEnv: CommandHandler = async (shell, args, input) => {
  const values = new Map<string, string>();
  let index = 0;
  for (; index < args.length; index++) {
    const argument = args[index] ?? '';
    const [, name, value] = /^([A-Za-z_][A-Za-z0-9_]*)=([\s\S]*)$/.exec(argument) ?? [];
    if (name !== undefined && value !== undefined) values.set(name, value);
    // The environment isn't cleared: nothing here reads it but the script itself.
    else if (!['-i', '--ignore-environment', 'env'].includes(argument)) break;
  }
  const [command, ...rest] = args.slice(index);
  if (command === undefined) return result(formatEnv(new Map([...shell.env, ...values])));
  if (!shell.isSupportedCommand(command)) return answerMissingCommand(shell, command, rest);
  return restoringVariables(shell.env, values.keys(), () => {
    for (const [name, value] of values) shell.env.set(name, value);
    return shell.dispatchCommand(command, rest, input);
  });
};

const XARGS_SYNTAX = {
  known: '0 d I L n P r t',
  valued: 'd I L n P a E s',
  long: {
    null: '0',
    delimiter: 'd',
    'max-args': 'n',
    'max-procs': 'P',
    'no-run-if-empty': 'r',
    verbose: 't',
  },
  ordered: true,
};

/** The items that each run of the command gets. */
function batchesOf(text: string, options: Options): string[][] {
  const delimiter = options.has('0') ? '\0' : options.value('d');
  const rows =
    delimiter === undefined
      ? splitLines(text, true).map((line) => itemsOfLine(line, options.has('I')))
      : itemsBetween(text, resolveEscapes(delimiter, 'format')).map((item) => [item]);
  const lines = rows.filter((items) => items.length > 0);
  const units = options.has('L') ? lines : lines.flat().map((item) => [item]);
  const size = Number(
    options.has('I') ? 1 : (options.value('L') ?? options.value('n') ?? (units.length || 1)),
  );
  if (!Number.isInteger(size) || size < 1) return refuse('xargs with such a count');
  return Array.from({ length: Math.ceil(units.length / size) }, (_, index) =>
    units.slice(index * size, (index + 1) * size).flat(),
  );
}

/** An empty line is an item too, but no file has an empty name. */
function itemsBetween(text: string, delimiter: string): string[] {
  const items = text.split(delimiter);
  if (items.at(-1) === '') items.pop();
  return delimiter === '\0' ? items.filter((item) => item !== '') : items;
}

/** Quotes hold an item together. A backslash protects only blanks and quotes, since it also separates folders. */
function itemsOfLine(line: string, whole: boolean): string[] {
  const items = whole
    ? [line.replace(/^[ \t]+/, '')]
    : (line.match(/(?:"[^"]*"|'[^']*'|\\[ '"]|[^ \t])+/g) ?? []);
  const unquote = (part: string) => {
    if (part.length === 1) return refuse('xargs with an unmatched quote');
    return part.startsWith('\\') ? part.slice(1) : part.slice(1, -1);
  };
  return items
    .filter((item) => item !== '')
    .map((item) => item.replace(/"[^"]*"|'[^']*'|\\[ '"]|['"]/g, unquote));
}

const runXargs: CommandHandler = async (shell, args, input) => {
  const options = new Options('xargs', args, XARGS_SYNTAX).refuseUnknown();
  const placeholder = options.value('I');
  const [name = 'echo', ...initial] = options.operands;
  const output = new OutputCollector(shell.maxOutputBytes);
  const batches = batchesOf(readAll(input), options);
  // Nothing runs without items, but a search of no files must not pass for a match, nor an edit of none for done.
  if (batches.length === 0 && /^(?:grep|rg|sed)$/.test(name) && !options.has('r', 'I'))
    return result('', `xargs: no input, so ${name} did not run\n`, 1);
  let exitCode = 0;
  for (const items of batches) {
    if (name === 'xargs' || !shell.isSupportedCommand(name))
      return answerMissingCommand(shell, name, initial);
    await shell.yieldToUI();
    const filled = placeholder
      ? initial.map((argument) => argument.replaceAll(placeholder, () => items.join(' ')))
      : [...initial, ...items];
    const run = await shell.dispatchCommand(name, filled, noInput());
    output.add(run);
    exitCode = run.exitCode || exitCode;
  }
  return output.finish(result('', '', exitCode));
};

/** Commands that run another command of the table. */
export const wrappers = {
  command: runCommandBuiltin,
  env: runEnv,
  xargs: runXargs,
} satisfies CommandTable;
