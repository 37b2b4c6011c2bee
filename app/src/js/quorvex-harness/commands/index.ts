import type { CommandHandler, CommandInput, CommandResult, CommandTable, Shell } from '../command.ts';
import { runAwk } from './awk/awk.ts';
import { builtins } from './builtins.ts';
import { control } from './control.ts';
import { runDiff } from './diff.ts';
import { fileCommands } from './file-commands.ts';
import { runFind } from './find.ts';
import { answerMissingCommand, plainName } from './missing.ts';
import { runSearch } from './search.ts';
import { runSed } from './sed/sed.ts';
import { textFilters } from './text-filters.ts';
import { wrappers } from './wrappers.ts';

const table: CommandTable = {
  ...control,
  ...wrappers,
  ...builtins,
  ...fileCommands,
  ...textFilters,
  find: runFind,
  grep: runSearch,
  rg: runSearch,
  sed: runSed,
  awk: runAwk,
  gawk: runAwk,
  diff: runDiff,
};

/** Every command by its exact name. A map, since a user may well call something named `constructor`. */
const commands: ReadonlyMap<string, CommandHandler> = new Map(Object.entries(table));

export function isSupportedCommand(name: string): boolean {
  return commands.has(plainName(name));
}

export async function dispatchCommand(
  shell: Shell,
  name: string,
  args: readonly string[],
  input: CommandInput,
): Promise<CommandResult> {
  const plain = plainName(name);
  const command = commands.get(plain);
  return command ? command(shell, args, input, plain) : answerMissingCommand(shell, name, args);
}
