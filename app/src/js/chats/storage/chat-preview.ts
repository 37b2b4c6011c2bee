/*
 * Reduces a chat to one short line: a stored preview wins, then the newest message's words, then a
 * count of its pictures, and a fixed text when none of these exists.
 */
import { cutText } from '../../core/cut-text.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import type { Chat } from '../../core/records.ts';
import { describeImageOnlyPrompt } from '../../core/text.ts';

const PREVIEW_LENGTH = 50;
const NO_PREVIEW = 'No messages';

/** The line that stands for a chat in lists: its newest message, whoever wrote it. */
export function buildChatPreview(chat: Pick<Chat, 'timeline' | '_sidebarPreviewText'>): string {
  const stored = chat._sidebarPreviewText?.trim();
  if (stored) return cutText(stored, PREVIEW_LENGTH);

  // Status and diff items are passed over. A blank answer still counts as newest, so no earlier
  // prompt shows through.
  const newest = chat.timeline?.findLast(
    ({ type }) => type === 'user' || type === 'assistant' || type === 'emit',
  );
  if (!newest || !('content' in newest)) return NO_PREVIEW;
  const text = readTrimmedText(newest.content);
  if (text) return cutText(text, PREVIEW_LENGTH);

  const images = newest.type === 'user' ? (newest.images?.length ?? 0) : 0;
  return images > 0 ? describeImageOnlyPrompt(images) : NO_PREVIEW;
}
