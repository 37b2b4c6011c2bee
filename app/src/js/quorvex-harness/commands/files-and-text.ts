import type { CommandTable } from '../command.ts';
import { builtins } from './builtins.ts';
import { fileCommands } from './file-commands.ts';
import { runFind } from './find.ts';
import { runSearch } from './search.ts';
import { textFilters } from './text-filters.ts';

/** Builtins, file commands, search and text filters. */
export const filesAndText = {
  ...builtins,
  ...fileCommands,
  ...textFilters,
  find: runFind,
  grep: runSearch,
  rg: runSearch,
} satisfies CommandTable;
