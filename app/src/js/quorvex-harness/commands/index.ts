import type { CommandHandler, CommandInput, CommandResult, CommandTable, Shell } from '../command.ts';
import { result } from '../results.ts';
import { control } from './control.ts';
import { editors } from './editors.ts';
import { filesAndText } from './files-and-text.ts';
import { wrappers } from './wrappers.ts';

/** Every command by its exact name. A map, since a user may well call something named `constructor`. */
const commands: ReadonlyMap<string, CommandHandler> = new Map(
  [control, wrappers, filesAndText, editors].flatMap((table: CommandTable) => Object.entries(table)),
);

export function isSupportedCommand(name: string): boolean {
  return commands.has(name);
}

export async function dispatchCommand(
  shell: Shell,
  name: string,
  args: readonly string[],
  input: CommandInput,
): Promise<CommandResult> {
  const command = commands.get(name);
  return command ? command(shell, args, input, name) : result('', `${name}: command not supported\n`, 127);
}
