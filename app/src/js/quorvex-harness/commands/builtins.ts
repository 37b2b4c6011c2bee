import type { CommandHandler, CommandTable, Shell } from '../command.ts';
import { readLine } from '../input.ts';
import { nonFlagArgs } from '../paths.ts';
import { result } from '../results.ts';

/** One line per variable, sorted by character code. */
export function formatEnv(env: ReadonlyMap<string, string>): string {
  const lines = [...env.keys()].sort().map((name) => `${name}=${env.get(name)}`);
  return `${lines.join('\n')}\n`;
}

const runCd: CommandHandler = async (shell, [folder]) => {
  if (folder) {
    const found = await shell.stat(folder);
    if (!found.exists || !found.isDirectory) return result('', `cd: ${folder}: No such directory\n`, 1);
    shell.workdir = found.path || folder;
  }
  shell.env.set('PWD', shell.workdir);
  return result();
};

const runWhich: CommandHandler = (shell, args) =>
  listKnown(nonFlagArgs(args), (name) => (shell.isSupportedCommand(name) ? name : undefined));

const runPrintenv: CommandHandler = (shell, args) => {
  const names = nonFlagArgs(args);
  return names.length === 0 ? result(formatEnv(shell.env)) : listKnown(names, (name) => shell.env.get(name));
};

/** Writes what is known of each name and fails only when nothing at all was. */
function listKnown(names: readonly string[], lookUp: (name: string) => string | undefined) {
  const found = names.map(lookUp).filter((text) => text !== undefined);
  const failed = names.length > 0 && found.length === 0;
  return result(found.map((text) => `${text}\n`).join(''), '', failed ? 1 : 0);
}

/** Reached through `command export` only: a plain `export` is a declaration of the interpreter. */
const runExport: CommandHandler = (shell, args) => {
  for (const argument of nonFlagArgs(args)) {
    const equals = argument.indexOf('=');
    if (equals >= 0) shell.env.set(argument.slice(0, equals), argument.slice(equals + 1));
    else if (!shell.env.has(argument)) shell.env.set(argument, '');
  }
  return result();
};

/** Shell options are accepted and take no effect. */
const runSet: CommandHandler = (shell, args) => {
  if (args.length === 0) return result(formatEnv(shell.env));
  for (const argument of args) {
    const [, name, value] = /^([A-Za-z_][A-Za-z0-9_]*)=([\s\S]*)$/.exec(argument) ?? [];
    if (name !== undefined && value !== undefined) shell.env.set(name, value);
  }
  return result();
};

const runRead: CommandHandler = (shell, args, input) => {
  const names = nonFlagArgs(args);
  if (names.length === 0) return result('', '', 1);
  const line = readLine(input);
  const fields = fieldsOf(line ?? '', shell);
  names.forEach((name, index) => {
    const isLast = index === names.length - 1;
    shell.env.set(name, isLast ? fields.slice(index).join(' ') : (fields[index] ?? ''));
  });
  return result('', '', line === undefined ? 1 : 0);
};

function fieldsOf(line: string, shell: Shell): string[] {
  // `IFS= read -r line` copies files line by line: collapsing blanks there would damage what is written back.
  return shell.env.get('IFS') === '' ? [line] : line.split(/\s+/);
}

const runUnset: CommandHandler = (shell, args) => {
  for (const name of nonFlagArgs(args)) {
    shell.env.delete(name);
    shell.functions.delete(name);
  }
  return result();
};

const ECHO_ESCAPES = new Map([
  ['\\\\', '\\'],
  ['\\n', '\n'],
  ['\\t', '\t'],
  ['\\r', '\r'],
  ['\\0', '\0'],
]);

const runEcho: CommandHandler = (_shell, args) => {
  let lineEnd = '\n';
  let escapes = false;
  let first = 0;
  for (; /^-[neE]+$/.test(args[first] ?? ''); first++) {
    const option = args[first] ?? '';
    if (option.includes('n')) lineEnd = '';
    if (option.includes('E')) escapes = false;
    else if (option.includes('e')) escapes = true;
  }
  const text = args.slice(first).join(' ');
  const unescaped = text.replace(/\\[\\ntr0]/g, (sequence) => ECHO_ESCAPES.get(sequence) ?? sequence);
  return result((escapes ? unescaped : text) + lineEnd);
};

const PRINTF_TOKENS = new Map([
  ['%%', '%'],
  ['\\n', '\n'],
  ['\\t', '\t'],
  ['\\r', '\r'],
]);

/** The format is used once and formats no numbers: every directive takes the next argument as it stands. */
const runPrintf: CommandHandler = (_shell, [format = '', ...values]) => {
  let next = 0;
  const output = format.replace(
    /%[sdif%]|\\[ntr]/g,
    (token) => PRINTF_TOKENS.get(token) ?? values[next++] ?? '',
  );
  return result(output);
};

const runSleep: CommandHandler = async (shell, [duration = '']) => {
  const seconds = Number(duration);
  if (Number.isNaN(seconds) || seconds < 0) return result('', '', 1);
  const inTime = await shell.wait(Math.round(seconds * 1_000));
  // The time is used up, yet what was written before this command still has to reach the caller.
  return inTime ? result() : result('', '', 124, '', true);
};

export const builtins = {
  cd: runCd,
  which: runWhich,
  printenv: runPrintenv,
  export: runExport,
  set: runSet,
  read: runRead,
  unset: runUnset,
  echo: runEcho,
  printf: runPrintf,
  sleep: runSleep,
} satisfies CommandTable;
