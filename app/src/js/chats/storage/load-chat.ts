/** Reads the file of a chat that the manifest only refers to, into the record that everyone already holds. */
import type { Chat } from '../../core/records.ts';
import { type CurrentSelection, normalizeChatForRuntime } from './chat-records.ts';
import type { StorageRead } from './storage-client.ts';

const UNREADABLE = 'Chat data could not be read. Restore a backup before editing this chat.';

export type LoadedChat =
  | 'loaded'
  | 'loaded-and-changed'
  /** The file was damaged, and the record is that of its last backup. */
  | 'restored'
  /** The file couldn't be read now; another attempt may succeed. */
  | 'unreadable'
  | 'damaged'
  | 'deleted';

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
  try {
    if (read.state !== 'found') throw new Error(read.state === 'missing' ? 'File not found' : read.error);
    const loaded = normalizeChatForRuntime(chat.id, read.content, selection);
    const { _debugId, isRenamed, title } = chat;
    for (const name of Object.keys(chat)) Reflect.deleteProperty(chat, name);
    Object.assign(chat, loaded.chat, _debugId && { _debugId }, isRenamed && { title });
    delete chat.isRenamed;
    if (read.recovered) return 'restored';
    return loaded.changed || isRenamed ? 'loaded-and-changed' : 'loaded';
  } catch (error) {
    console.error('[STORAGE] Chat file is unavailable; preserving a read-only error stub:', filePath, error);
    chat._storageState = 'error';
    chat._storageError = UNREADABLE;
    return read.state === 'unreadable' ? 'unreadable' : 'damaged';
  }
}
