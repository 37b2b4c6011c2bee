/** Open edits as an earlier version stored them, with what it knew of their scripts in collections of their own. */
import { isRecord } from '../../core/outside-values.ts';
import type { DiffRollbackEntry, ScriptChange, ScriptRevert } from '../../core/records.ts';
import { scriptKey } from '../../models/diff-storage.ts';

type Fields = Readonly<Record<string, unknown>>;

const textIn = (texts: unknown, key: string): string | undefined => {
  const text = isRecord(texts) ? texts[key] : undefined;
  return typeof text === 'string' ? text : undefined;
};

export interface EarlierEdit {
  reverts: Record<string, ScriptRevert>;
  changes: ScriptChange[];
}

/** `time` is when the edit was last stored. What other chats had written by then is part of it. */
export function readEarlierEdit(
  stored: Fields,
  edits: readonly DiffRollbackEntry[],
  time: number,
): EarlierEdit {
  const reverts: EarlierEdit['reverts'] = {};
  const changes: ScriptChange[] = [];
  const { revertedScripts, unrestoredScripts, laterTexts, newerTexts } = stored;
  for (const key of Array.isArray(revertedScripts) ? revertedScripts.map(String) : []) {
    const own = edits.filter((entry) => scriptKey(entry) === key);
    const [first, last] = [own[0], own.at(-1)];
    if (!first || !last) continue;
    const laterText = textIn(laterTexts, key);
    const newerText = textIn(newerTexts, key);
    const isReplaced = newerText !== undefined && newerText === laterText;
    reverts[key] = {
      since: time,
      found: isReplaced ? last.editedContent : (laterText ?? last.editedContent),
      written: first.isFileSync && first.originalContent === '' ? null : first.originalContent,
      ...(isReplaced && { foundLater: laterText }),
    };
    const mayHaveFailed = Array.isArray(unrestoredScripts) && unrestoredScripts.includes(key);
    if (last.isFileSync || mayHaveFailed) continue;
    const after = (!isReplaced && newerText) || first.originalContent;
    changes.push({ scriptPath: key, before: laterText ?? last.editedContent, after, timestamp: time });
  }
  return { reverts, changes };
}
