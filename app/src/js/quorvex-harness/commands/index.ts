import type { CommandHandler, CommandTable } from '../command.ts';
import { editors } from './editors.ts';
import { filesAndText } from './files-and-text.ts';

/** Every command by its exact name. A map, since a user may well call something named `constructor`. */
export const commands: ReadonlyMap<string, CommandHandler> = new Map(
  [filesAndText, editors].flatMap((table: CommandTable) => Object.entries(table)),
);
