/** What a rewind takes out of a chat's record, and the two ways in which that ends: put back, or given up. */
import type { Chat, DiffRollbackEntry, EditBackup, ScriptChange, UserItem } from '../../core/records.ts';
import { scriptKey } from '../../models/diff-storage.ts';
import { looksLikeSteer, wholeTimeline } from '../../timeline/turns/turns.ts';

export interface EditedMessage {
  item: UserItem;
  /** The message's place among the chat's prompts and steers, from 0. */
  messageIndex: number;
  timelineIndex: number;
}

export function findMessage(chat: Chat, messageIndex: number): EditedMessage | null {
  const timeline = chat.timeline ?? [];
  const item = timeline.filter((candidate) => candidate.type === 'user')[messageIndex];
  return item ? { item, messageIndex, timelineIndex: timeline.indexOf(item) } : null;
}

function follows(entry: DiffRollbackEntry, { item, messageIndex }: EditedMessage): boolean {
  const isLater = (entry.timestamp ?? 0) > item.timestamp;
  if (typeof entry.chatMessageIndex !== 'number') return isLater;
  // Edits after a steer carry the number of the turn it was typed into, even if that turn rejected the steer.
  return entry.chatMessageIndex >= messageIndex || (looksLikeSteer(item) && isLater);
}

/** The script edits from a message on, oldest first, with those that an open edit has set aside. */
export function diffsFrom(chat: Chat, message: EditedMessage): DiffRollbackEntry[] {
  const { editBackup } = chat;
  const edited = editBackup && findMessage(chat, editBackup.messageIndex);
  const own = chat.diffs.filter((entry) => follows(entry, message));
  if (!edited) return own;
  // A helper that never confirmed its stop may have gone on after the cut.
  const late = own.filter((entry) => follows(entry, edited));
  return [...own.filter((entry) => !late.includes(entry)), ...editBackup.deletedDiffs, ...late];
}

/** Cuts the chat after the message. A backup that stands already is added to: what it remembers is the older state. */
export function cutAfter(chat: Chat, message: EditedMessage, isCodex: boolean): EditBackup {
  const timeline = wholeTimeline(chat);
  const backup: EditBackup = {
    previousModel: chat.model,
    previousContextUsage: chat.contextUsage,
    previousActivities: [...(chat.activities ?? [])],
    wasPlanning: chat.planModeState?.active,
    unrestoredScripts: [],
    ...chat.editBackup,
    messageIndex: message.messageIndex,
    deletedTimeline: timeline.slice(message.timelineIndex + 1),
    deletedDiffs: diffsFrom(chat, message),
    draft: undefined,
  };
  chat.timeline = timeline.slice(0, message.timelineIndex + 1);
  chat.diffs = chat.diffs.filter((entry) => !follows(entry, message));
  chat.editBackup = backup;
  if (isCodex) dropCodexThread(chat, backup);
  return backup;
}

function dropCodexThread(chat: Chat, backup: EditBackup): void {
  const { codexThreadId, hasHistory, codexCompactedTimelineIndex, updatedAt } = chat;
  backup.codexRewind ??= { codexThreadId, hasHistory, codexCompactedTimelineIndex, updatedAt };
  chat.claudeSessionId = null;
  chat.codexThreadId = null;
  chat.hasHistory = false;
  chat.codexCompactedTimelineIndex = 0;
}

/** The chat is as it was before its edit, with whatever has arrived since. */
export function applyBackup(chat: Chat, backup: EditBackup, message: EditedMessage): void {
  const earlier = chat.diffs.filter((entry) => !follows(entry, message));
  chat.diffs = [...earlier, ...diffsFrom(chat, message)];
  chat.timeline = wholeTimeline(chat);
  chat.editBackup = undefined;
  if (backup.wasPlanning && chat.planModeState) chat.planModeState.active = true;
  if (chat.model === backup.previousModel) {
    chat.contextUsage = backup.previousContextUsage;
    chat.activities = backup.previousActivities;
    Object.assign(chat, backup.codexRewind);
    // By this time other chats find what the chat knows of scripts.
    chat.updatedAt = Math.max(
      chat.updatedAt,
      ...(chat.scriptChanges ?? []).map(({ timestamp }) => timestamp),
    );
  } else if (backup.codexRewind) {
    // Thread and readings belong to the model that the user has left meanwhile.
    chat.codexCompactedTimelineIndex = backup.codexRewind.codexCompactedTimelineIndex;
  }
}

/** All that the chat knows of a script in Studio, oldest first. */
export function changesOf(
  { diffs, editBackup, scriptChanges = [] }: Chat,
  scriptPath: string,
): ScriptChange[] {
  const edits = [...(editBackup?.deletedDiffs ?? []), ...diffs].flatMap((entry) =>
    entry.isFileSync || entry.scriptPath !== scriptPath ? [] : changeOf(entry),
  );
  const kept = scriptChanges.filter((change) => change.scriptPath === scriptPath);
  return [...edits, ...kept].toSorted((one, other) => one.timestamp - other.timestamp);
}

function changeOf({
  scriptPath,
  originalContent,
  editedContent,
  timestamp = 0,
}: DiffRollbackEntry): ScriptChange {
  return { scriptPath, before: originalContent, after: editedContent, timestamp };
}

/**
 * Replaces what the chat has kept of the script since a time. The text that stood there before all that still counts.
 */
export function keepChange(chat: Chat, change: ScriptChange, since = 0): void {
  const { scriptPath } = change;
  const [first = change] = changesOf(chat, scriptPath).filter(({ timestamp }) => timestamp >= since);
  forgetChanges(chat, scriptPath, since);
  chat.scriptChanges = [...(chat.scriptChanges ?? []), { ...change, before: first.before }];
}

export function forgetChanges(chat: Chat, scriptPath: string, since: number): void {
  const kept = chat.scriptChanges?.filter(
    (change) => change.scriptPath !== scriptPath || change.timestamp < since,
  );
  chat.scriptChanges = kept?.length ? kept : undefined;
}

/** The rewind is final. The provider's session goes too: it still holds the deleted messages. */
export function discardBackup(chat: Chat, backup: EditBackup): void {
  const message = findMessage(chat, backup.messageIndex);
  if (message) {
    const unrestored = backup.deletedDiffs.filter((entry) =>
      backup.unrestoredScripts.includes(scriptKey(entry)),
    );
    // What the game keeps of these edits, or has instead, other chats are to know.
    for (const { isFileSync, scriptPath } of backup.deletedDiffs) {
      const last = isFileSync ? undefined : changesOf(chat, scriptPath).at(-1);
      if (last) keepChange(chat, last);
    }
    const late = chat.diffs.filter((entry) => follows(entry, message));
    // The turns of these changes are gone. Under the edited message's number, the next rewind to it takes the changes
    // back.
    const kept = [...unrestored, ...late].map((entry) => ({
      ...entry,
      chatMessageIndex: backup.messageIndex,
    }));
    chat.diffs = [...chat.diffs.filter((entry) => !late.includes(entry)), ...kept];
    if (chat.codexCompactedTimelineIndex > message.timelineIndex) chat.codexCompactedTimelineIndex = 0;
  }
  chat.claudeSessionId = null;
  chat.turnCheckpoints = {};
  chat.codexThreadId = null;
  chat.codexThreadCredits = null;
  chat.hasHistory = false;
  chat.editBackup = undefined;
}

const CHANGED_BY_SENDING = [
  'diffs',
  'activities',
  'contextUsage',
  'editBackup',
  'editDraft',
  'scriptChanges',
  'claudeSessionId',
  'turnCheckpoints',
  'codexThreadId',
  'codexThreadCredits',
  'hasHistory',
  'codexCompactedTimelineIndex',
] as const satisfies (keyof Chat)[];

/** Gives the way back from `discardBackup` and the start of a turn. The timeline is left to the caller. */
export function rememberChat(chat: Chat): () => void {
  const before = Object.fromEntries(CHANGED_BY_SENDING.map((name) => [name, chat[name]]));
  return () => void Object.assign(chat, before);
}

/** Scripts with more edits in the cut part than there are texts to go back to: the store keeps only the newest. */
export function findForgottenScripts({ deletedTimeline, deletedDiffs }: EditBackup): string[] {
  const shown = deletedTimeline.flatMap((item) => (item.type === 'diff' && item.path ? [item.path] : []));
  const stored = deletedDiffs.map(({ scriptPath }) => scriptPath);
  const count = (paths: string[], path: string) => paths.filter((other) => other === path).length;
  return [...new Set(shown)].filter((path) => count(shown, path) > count(stored, path));
}
