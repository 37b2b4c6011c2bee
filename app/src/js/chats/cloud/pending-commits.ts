/** The commits that the site hasn't got yet, one for each chat, as they outlive the page in local storage. */
import type { ChatCommitMetadata } from '../../core/contracts/chats.ts';
import { asRecord, isRecord, readText, toFiniteNumber } from '../../core/outside-values.ts';
import type { Chat } from '../../core/records.ts';
import { getRaw, remove, setJSON } from '../../core/storage.ts';
import { textOrNull } from '../storage/chat-records.ts';

export const LOG_TAG = '[CHAT_SYNC_COMMIT]';
export const PENDING_COMMITS_KEY = 'quorvex_chat_sync_commit_pending_v1';
const MAX_STARTUP_PENDING_COMMIT_BLOB_CHARS = 512 * 1024;

export interface PendingChatCommit extends Omit<ChatCommitMetadata, 'projectId' | 'provider'> {
  projectId: string | null;
  provider: string | null;
  reason: string;
  needsRetry: boolean;
  lastError: string | null;
  lastHttpStatus: number | null;
  attemptCount: number;
  lastAttemptAt?: number;
  /** Names the account that the chat belonged to. Empty when its key wasn't there, and in a record of an earlier version. */
  accountId: string;
}

/** The copy is only ever written out again, so its fields stay as they were stored. */
const isChatCopy = (value: unknown): value is Chat => isRecord(value);

function readPendingCommit(key: string, stored: Readonly<Record<string, unknown>>): PendingChatCommit {
  return {
    chatId: readText(stored.chatId) || key,
    projectId: textOrNull(stored.projectId),
    projectDir: textOrNull(stored.projectDir),
    provider: textOrNull(stored.provider),
    claudeSessionId: textOrNull(stored.claudeSessionId),
    codexThreadId: textOrNull(stored.codexThreadId),
    deletedChat: isChatCopy(stored.deletedChat) ? stored.deletedChat : null,
    reason: readText(stored.reason) || 'unknown',
    needsRetry: stored.needsRetry !== false,
    lastError: textOrNull(stored.lastError),
    lastHttpStatus: toFiniteNumber(stored.lastHttpStatus),
    attemptCount: toFiniteNumber(stored.attemptCount) ?? 0,
    lastAttemptAt: toFiniteNumber(stored.lastAttemptAt) ?? undefined,
    accountId: readText(stored.accountId),
  };
}

export function readPendingCommits(storageKey: string): Map<string, PendingChatCommit> {
  const pending = new Map<string, PendingChatCommit>();
  const text = getRaw(storageKey);
  if (!text) return pending;
  if (text.length > MAX_STARTUP_PENDING_COMMIT_BLOB_CHARS) {
    console.warn(`${LOG_TAG} Clearing oversized legacy pending commit blob (${text.length} chars)`);
    remove(storageKey);
    return pending;
  }
  try {
    for (const [key, fields] of Object.entries(asRecord(JSON.parse(text)))) {
      const record = isRecord(fields) && readPendingCommit(key, fields);
      if (record) pending.set(record.chatId, record);
    }
  } catch (error) {
    console.warn(`${LOG_TAG} Failed to load pending commits:`, error);
  }
  return pending;
}

/**
 * Gives never more than the length of the value's JSON text. Counting ends past the limit, so a huge chat costs no
 * more.
 */
function roughLength(value: unknown, limit: number): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 0;
  let length = 1;
  for (const part of Object.values(value)) {
    length += roughLength(part, limit - length);
    if (length > limit) break;
  }
  return length;
}

/** A copy is measured once: with many of them, that takes longer than all else here. */
const storedLengths = new WeakMap<Chat, number>();

/** Infinite for a copy that no stored set has room for. */
function storedLength(copy: Chat): number {
  let length = storedLengths.get(copy);
  if (length === undefined) {
    const limit = MAX_STARTUP_PENDING_COMMIT_BLOB_CHARS;
    length = roughLength(copy, limit) > limit ? Number.POSITIVE_INFINITY : JSON.stringify(copy).length;
    storedLengths.set(copy, length);
  }
  return length;
}

interface MeasuredCopy {
  chatId: string;
  length: number;
}

const sumOf = (copies: readonly MeasuredCopy[]): number =>
  copies.reduce((sum, { length }) => sum + length, 0);

/** Picks as many copies as there is room for, the smallest first. */
function copiesThatFit(copies: readonly MeasuredCopy[], room: number): MeasuredCopy[] {
  const kept = copies.toSorted((a, b) => a.length - b.length);
  while (kept.length > 0 && sumOf(kept) > room) kept.pop();
  return kept;
}

/**
 * Never throws. Where the set doesn't fit, the copies of deleted chats are left out, the biggest first: they then last
 * for this run only, and cost no other chat its commit.
 */
export function storePendingCommits(
  storageKey: string,
  pending: ReadonlyMap<string, PendingChatCommit>,
): void {
  const withCopies = (kept: readonly MeasuredCopy[]) => {
    const ids = new Set(kept.map(({ chatId }) => chatId));
    const records = [...pending].map(([id, record]) => [
      id,
      ids.has(id) ? record : { ...record, deletedChat: null },
    ]);
    return Object.fromEntries(records);
  };
  const copies = [...pending].flatMap(([chatId, { deletedChat }]) =>
    deletedChat ? { chatId, length: storedLength(deletedChat) } : [],
  );
  const room = MAX_STARTUP_PENDING_COMMIT_BLOB_CHARS - JSON.stringify(withCopies([])).length;
  let kept = copiesThatFit(copies, room);
  while (!tryToStore(storageKey, withCopies(kept))) {
    if (kept.length === 0) {
      console.warn(`${LOG_TAG} Local storage has no room for the pending commits`);
      return;
    }
    // Nobody tells how much room is left, and each attempt writes out the whole set.
    kept = copiesThatFit(kept, sumOf(kept) / 2);
  }
}

function tryToStore(storageKey: string, records: object): boolean {
  if (JSON.stringify(records).length > MAX_STARTUP_PENDING_COMMIT_BLOB_CHARS) return false;
  try {
    setJSON(storageKey, records);
    return true;
  } catch {
    // Out of room: the caller has less to offer, or says so.
    return false;
  }
}
