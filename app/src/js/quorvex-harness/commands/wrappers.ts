import type { CommandHandler, CommandResult, CommandTable, Shell } from '../command.ts';
import { noInput, readAll } from '../input.ts';
import { OutputCollector } from '../output.ts';
import { result } from '../results.ts';
import { splitLines } from '../text.ts';
import { restoringVariables } from '../variables.ts';
import { formatEnv } from './builtins.ts';

function notSupported(name: string): CommandResult {
  return result('', `${name}: command not supported\n`, 127);
}

const runCommandBuiltin: CommandHandler = (shell, args, input) => {
  if (args[0] === '-v' || args[0] === '-V') return listSupported(shell, args.slice(1));
  const [name, ...rest] = args[0] === '--' ? args.slice(1) : args;
  if (name === undefined) return result();
  if (name === 'command' || !shell.isSupportedCommand(name)) return notSupported(name);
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
  if (!shell.isSupportedCommand(command)) return notSupported(command);
  return restoringVariables(shell.env, values.keys(), () => {
    for (const [name, value] of values) shell.env.set(name, value);
    return shell.dispatchCommand(command, rest, input);
  });
};

interface XargsOptions {
  placeholder?: string;
  separatedByNul: boolean;
  command: readonly string[];
}

function parseXargsArgs(args: readonly string[]): XargsOptions {
  const options: XargsOptions = { separatedByNul: false, command: [] };
  let index = 0;
  for (; index < args.length; index++) {
    const argument = args[index] ?? '';
    if (!argument.startsWith('-')) break;
    const hasValue = index + 1 < args.length;
    if (argument === '-I' && hasValue) options.placeholder = args[++index];
    else if (argument.startsWith('-I') && argument !== '-I') options.placeholder = argument.slice(2);
    else if (argument === '-0' || argument === '--null') options.separatedByNul = true;
    // All items go into one run, so the value changes nothing.
    else if (argument === '-n' && hasValue) index++;
  }
  return { ...options, command: args.slice(index) };
}

function splitItems(text: string, { placeholder, separatedByNul }: XargsOptions): string[] {
  const items = separatedByNul
    ? text.split('\0')
    : placeholder === undefined
      ? text.split(/\s+/)
      : splitLines(text).map((line) => line.trim());
  return items.filter((item) => item !== '');
}

const runXargs: CommandHandler = async (shell, args, input) => {
  const options = parseXargsArgs(args);
  const { placeholder } = options;
  const items = splitItems(readAll(input), options);
  if (items.length === 0) return result();
  const [name, ...initial] = options.command;
  if (name === undefined) return result(`${items.join(' ')}\n`);
  if (name === 'xargs' || !shell.isSupportedCommand(name)) return notSupported(name);
  if (placeholder === undefined) return shell.dispatchCommand(name, [...initial, ...items], noInput());
  const output = new OutputCollector(shell.maxOutputBytes);
  let exitCode = 0;
  for (const item of items) {
    await shell.yieldToUI();
    const filled = initial.map((argument) => argument.replaceAll(placeholder, () => item));
    const run = await shell.dispatchCommand(name, filled, noInput());
    output.add(result(run.stdout, run.stderr));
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
