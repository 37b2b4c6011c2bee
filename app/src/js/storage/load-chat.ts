/** Reads the file of a chat that the manifest only refers to, into the record that everyone already holds. */
import type { Chat } from '../core/records.ts';
import { type CurrentSelection, normalizeChatForRuntime } from './chat-records.ts';
import type { StorageRead } from './storage-client.ts';

const UNREADABLE = 'Chat data could not be read. Restore a backup before editing this chat.';

export type LoadedChat = 'loaded' | 'loaded-and-changed' | 'unreadable' | 'deleted';

export function fillChat(
  chat: Chat,
  read: StorageRead,
  filePath: string,
  selection: CurrentSelection,
): LoadedChat {
  if (read.state === 'missing' && read.deleted) {
    console.warn('[STORAGE] Dropping manifest reference to a deleted chat:', filePath);
    return 'deleted';
  }
  if (read.state !== 'found') {
    const reason = read.state === 'missing' ? 'File not found' : read.error;
    console.error('[STORAGE] Chat file is unavailable; preserving a read-only error stub:', filePath, reason);
    chat._storageState = 'error';
    chat._storageError = UNREADABLE;
    return 'unreadable';
  }
  const loaded = normalizeChatForRuntime(chat.id, read.content, selection);
  // What a running turn has added while the file was read.
  const added = chat.timeline ?? [];
  loaded.chat.timeline?.push(...added);
  const { _debugId } = chat;
  for (const name of Object.keys(chat)) Reflect.deleteProperty(chat, name);
  Object.assign(chat, loaded.chat, { _chatFilePath: filePath }, _debugId && { _debugId });
  return loaded.changed || added.length > 0 ? 'loaded-and-changed' : 'loaded';
}
