import type { CommandTable } from '../command.ts';
import { runAwk } from './awk/awk.ts';
import { runDiff } from './diff.ts';
import { runSed } from './sed/sed.ts';

/** sed, awk and diff. */
export const editors = {
  sed: runSed,
  awk: runAwk,
  gawk: runAwk,
  diff: runDiff,
} satisfies CommandTable;
