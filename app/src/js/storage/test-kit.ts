/** Chats for the tests of the store. */
import type { Chat } from '../core/records.ts';

/**
 * Builds a complete chat with predictable values: testChat('x', 2) has messages x-0 and x-1 with
 * timestamps 1 and 2. `fields` is spread last, so it replaces defaults or adds keys. Arrays and
 * objects made here are new on each call.
 */
export function testChat(
  id: string,
  messages = 1,
  fields: Partial<Chat> & Record<string, unknown> = {},
): Chat {
  return {
    id,
    title: `Chat ${id}`,
    timeline: Array.from({ length: messages }, (_, index) => ({
      id: `${id}-${index}`,
      timestamp: index + 1,
      type: 'assistant',
      content: `Reply ${index}`,
    })),
    activities: [],
    createdAt: 1,
    updatedAt: 2,
    provider: 'claude',
    model: 'claude-opus-5-5[1m]',
    claudeSessionId: null,
    codexThreadId: null,
    codexThreadCredits: null,
    hasHistory: false,
    codexCompactedTimelineIndex: 0,
    turnCheckpoints: {},
    diffs: [],
    pathMappings: {},
    scriptTypes: {},
    sourcecontrolState: {},
    studioErrors: [],
    contextUsage: null,
    ...fields,
  };
}
