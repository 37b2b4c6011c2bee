import type { CommandTable } from '../command.ts';

/** sed, awk and diff. */
export const editors = {} satisfies CommandTable;
