import type { Chat } from './records.ts';

/** The chat's file hasn't been read, or can't be. It holds what the record doesn't, so nothing may replace it. */
export function isUnwritableChat(chat: Chat): boolean {
  return chat._storageState !== undefined;
}
