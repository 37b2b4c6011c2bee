/** The two stored forms of a script edit: the compact item of the timeline, and the whole texts kept for a rollback. */
import { readRecord, readText } from '../core/outside-values.ts';
import type { Chat, DiffRollbackEntry, Project, TimelineItem } from '../core/records.ts';
import { EMPTY_TEXT_HASH, hashStringInto } from '../core/text-hash.ts';

const DIFF_ROLLBACK_CAP = 200;

/** Names the place that an entry is written to. */
export function scriptKey({ isFileSync, localPath, scriptPath }: DiffRollbackEntry): string {
  return (isFileSync && localPath) || scriptPath;
}

const signText = (text: string): string =>
  `${hashStringInto(EMPTY_TEXT_HASH, text).toString(36)}-${text.length}`;

/** Equal for the frames of one edit. The turn is part of it, so the same edit in a later turn is another one. */
export function computeDiffSignature(diff: Readonly<Record<string, unknown>>): string {
  const path = (readText(diff.path) || readText(diff.fileName)).replaceAll('\\', '/').trim();
  const turn = diff.chatMessageIndex ?? '';
  const before = readText(diff.originalContent);
  const after = readText(diff.editedContent);
  if (path && (before || after)) return `d2:${turn}:${signText(before)}:${signText(after)}:${path}`;
  return `d2:${turn}:diff:${signText(JSON.stringify(diff.diff ?? []))}:${path}`;
}

export function pathOfSignature(signature: string): string {
  return signature.split(':').slice(4).join(':');
}

/** What a timeline keeps of a diff: the lines to show, without the whole texts. */
export function compactDiffContent(diff: Readonly<Record<string, unknown>>): string {
  return JSON.stringify({
    messageId: diff.messageId,
    path: diff.path,
    fileName: diff.fileName,
    scriptType: diff.scriptType,
    isFileSync: Boolean(diff.isFileSync),
    diff: diff.diff,
    chatMessageIndex: diff.chatMessageIndex ?? undefined,
    localPath: diff.localPath || undefined,
  });
}

/** Brings an item of an earlier version, which holds both whole texts, into the compact form. True when it changed. */
export function compactDiffTimelineItem(item: TimelineItem): boolean {
  if (item.type !== 'diff' || (item.v === 2 && item.sig)) return false;
  const diff = readRecord(item.content);
  if (!diff) return false;
  item.sig = computeDiffSignature(diff);
  item.content = compactDiffContent(diff);
  item.v = 2;
  return true;
}

/**
 * Forgets the oldest rollback entries, by whole turns: half a turn would take files back to its middle. The newest turn
 * stays, however many edits it has. True when any went.
 */
export function enforceDiffRollbackCap(
  chat: Pick<Chat, 'diffs' | 'scriptChanges'>,
  cap = DIFF_ROLLBACK_CAP,
): boolean {
  const { diffs } = chat;
  let evicted = 0;
  while (diffs.length - evicted > cap) {
    const turn = diffs[evicted]?.chatMessageIndex;
    const next = diffs.findIndex((entry, index) => index > evicted && entry.chatMessageIndex !== turn);
    // Without a number nobody knows where the turn ends.
    if (next < 0 || Number.isNaN(turn)) break;
    evicted = next;
  }
  if (evicted === 0) return false;
  keepNewestChanges(chat, diffs.splice(0, evicted));
  console.log(`[DIFF STORAGE] Evicted ${evicted} oldest rollback diff entries (cap ${cap})`);
  return true;
}

/** Before a chat is deleted: a revert in another one must not take its work for its own. */
export function noteChangesOfDeleted(
  project: Project,
  { diffs, scriptChanges = [], editBackup }: Pick<Chat, 'diffs' | 'scriptChanges' | 'editBackup'>,
): void {
  const edits = [...diffs, ...(editBackup?.deletedDiffs ?? [])].filter(({ isFileSync }) => !isFileSync);
  const times = { ...project.changesOfDeletedChats };
  for (const { scriptPath, timestamp = 0 } of [...edits, ...scriptChanges])
    times[scriptPath] = Math.max(times[scriptPath] ?? 0, timestamp);
  if (Object.keys(times).length > 0) project.changesOfDeletedChats = times;
}

/** A revert in another chat must still know what stands in the scripts. */
function keepNewestChanges(
  chat: Pick<Chat, 'diffs' | 'scriptChanges'>,
  forgotten: readonly DiffRollbackEntry[],
): void {
  const isLater = new Set(chat.diffs.map(({ scriptPath }) => scriptPath));
  const inStudio = forgotten.filter((entry) => !entry.isFileSync && !isLater.has(entry.scriptPath));
  const newest = new Map(inStudio.map((entry) => [entry.scriptPath, entry]));
  for (const { scriptPath, originalContent, editedContent, timestamp = 0 } of newest.values()) {
    const { scriptChanges = [] } = chat;
    const known = scriptChanges.filter((change) => change.scriptPath === scriptPath);
    if (known.some((change) => change.timestamp > timestamp)) continue;
    const before = known[0]?.before ?? originalContent;
    chat.scriptChanges = [
      ...scriptChanges.filter((change) => !known.includes(change)),
      { scriptPath, before, after: editedContent, timestamp },
    ];
  }
}
