/** A script may have changed since a chat last edited it. A revert replaces that text too, so Cancel must know it. */
import { shellBridge } from '../../core/platform.ts';
import type { Chat, DiffRollbackEntry } from '../../core/records.ts';
import { scriptKey } from './edit-backup.ts';

/** The text of a synced file, if it differs from every text in `entries`. Null otherwise, and without a file. */
export async function readChangedFile(
  key: string,
  entries: readonly DiffRollbackEntry[],
): Promise<string | null> {
  const read = await shellBridge()?.readFile?.(key);
  if (!read?.success) return null;
  const isKnown = entries.some(
    (entry) =>
      scriptKey(entry) === key && [entry.originalContent, entry.editedContent].includes(read.content),
  );
  return isKnown ? null : read.content;
}

/** Studio's scripts can't be read. Only edits that start from the text that `last` left are surely of the same script. */
export function findTextOfOtherChats(last: DiffRollbackEntry, others: readonly Chat[]): string | null {
  const timeOf = ({ timestamp }: DiffRollbackEntry) => timestamp ?? 0;
  const later = others
    .flatMap(({ diffs }) => diffs)
    .filter((entry) => scriptKey(entry) === scriptKey(last) && timeOf(entry) > timeOf(last))
    .toSorted((one, other) => timeOf(one) - timeOf(other));
  let text = last.editedContent;
  for (const entry of later) if (entry.originalContent === text) text = entry.editedContent;
  return text === last.editedContent ? null : text;
}
