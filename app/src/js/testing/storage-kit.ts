/** Chats for the tests of the store. */
import type { Chat } from '../core/records.ts';
import { createTestChat } from './test-hub.ts';

/**
 * The caller's fields are spread last and may replace even the timeline. Item ids derive from the
 * chat's: testChat('a', 2) holds a-0 and a-1.
 */
export function testChat(
  id: string,
  replies = 1,
  fields: Partial<Chat> & Record<string, unknown> = {},
): Chat {
  const timeline = Array.from({ length: replies }, (_, index) => ({
    id: `${id}-${index}`,
    timestamp: index + 1,
    type: 'assistant' as const,
    content: `Reply ${index}`,
  }));
  return createTestChat({ id, title: `Chat ${id}`, timeline, updatedAt: 2, ...fields });
}
