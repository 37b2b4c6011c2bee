/** The text of a chat's file, its hash, and a cheap fingerprint that tells whether an unmarked chat may have changed. */
import type { Chat } from '../../core/records.ts';
import { type JsonParts, JsonWriter, type WrittenTexts } from './json-writer.ts';
import type { WorkSlices } from './work-slices.ts';

const CHUNKED_SERIALIZE_MIN_TIMELINE_ITEMS = 64;

export interface SerializedChat {
  chatJson: JsonParts;
  chatHash: string;
  /** What the chat's next save may use again. */
  written: WrittenTexts;
  /** Length of the chat's text in UTF-16 units. */
  length: number;
}

/** A copy without what only lives in memory. */
export function sanitizeChatForStorage(chat: Chat): Partial<Chat> {
  const { _debugId, _sidebarPreviewCache, _storageState, _sidebarPreviewText, _chatFilePath, ...stored } =
    chat;
  return stored;
}

/**
 * Lists go entry by entry, so that the page has its turns. Items that arrive meanwhile are left for the next save. The
 * revision isn't part of the text: whoever commits it puts the next one in, and a chat must not seem changed by that.
 */
export async function serializeChatForStorage(
  chat: Chat,
  slices: WorkSlices,
  writtenBefore?: WrittenTexts,
): Promise<SerializedChat> {
  const writer = new JsonWriter(slices, writtenBefore);
  await addRecord(writer, fieldsOf(storedRecord(chat)));
  const { hash: chatHash, length, written } = writer;
  return { chatJson: writer.finish(), chatHash, length, written };
}

async function addRecord(writer: JsonWriter, fields: [string, unknown][]): Promise<void> {
  await writer.add('{');
  writer.beginPart();
  for (const [position, [name, value]] of fields.entries()) {
    const key = `${position > 0 ? ',' : ''}${JSON.stringify(name)}:`;
    if (name === 'editBackup' && value) {
      // The backup of an edit may hold nearly the whole chat.
      await writer.add(key);
      await addRecord(writer, fieldsOf(value));
      continue;
    }
    if (!Array.isArray(value)) {
      await writer.add(key + JSON.stringify(value));
      continue;
    }
    await writer.add(`${key}[`);
    writer.beginPart();
    for (const [index, entry] of value.entries()) {
      await writer.add(`${index > 0 ? ',' : ''}${JSON.stringify(entry) ?? 'null'}`);
    }
    await writer.add(']');
  }
  await writer.add('}');
}

/** What goes into the file. A long timeline stands last, where a reader finds the rest first. */
export function storedRecord(chat: Chat): Partial<Chat> {
  const { storageRevision, ...stored } = sanitizeChatForStorage(chat);
  const { timeline, ...rest } = stored;
  const isLong = (timeline?.length ?? 0) >= CHUNKED_SERIALIZE_MIN_TIMELINE_ITEMS;
  return isLong ? { ...rest, timeline } : stored;
}

/** Lists as they are now: what joins them later is left for the next time. */
export function fieldsOf(record: object): [string, unknown][] {
  return Object.entries(record)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => [name, Array.isArray(value) ? [...value] : value]);
}

const countOf = (record: object | null | undefined): number => (record ? Object.keys(record).length : 0);

/** Costs the same for any chat. A change inside an older item passes unseen, so those are marked. */
export function computeChatFingerprint(chat: Chat): string {
  const timeline = chat.timeline ?? [];
  const last = timeline.at(-1);
  const content = last && 'content' in last ? last.content : undefined;
  return [
    chat.updatedAt || 0,
    chat.title,
    timeline.length,
    last ? `${last.type}:${last.id || last.timestamp || ''}` : '',
    typeof content === 'string' ? content.length : -1,
    last && 'finalized' in last && last.finalized ? 1 : 0,
    chat.activities?.length ?? 0,
    chat.diffs.length,
    chat.studioErrors.length,
    chat.claudeSessionId,
    chat.codexThreadId,
    chat.codexThreadCredits,
    chat.provider,
    chat.model,
    chat.hasHistory ? 1 : 0,
    chat.codexCompactedTimelineIndex || 0,
    countOf(chat.pathMappings),
    countOf(chat.scriptTypes),
    countOf(chat.sourcecontrolState),
    countOf(chat.turnCheckpoints),
    chat.contextUsage ? chat.contextUsage.updatedAt || 1 : 0,
  ].join('\u0001');
}
