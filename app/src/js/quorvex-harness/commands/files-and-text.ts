import type { CommandTable } from '../command.ts';

/** Builtins, file commands, search and text filters. */
export const filesAndText = {} satisfies CommandTable;
