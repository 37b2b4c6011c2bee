import { migrateLegacyContextWindowActivities } from '../../composer/context-window/context-window.ts';
import type { Chat, ProviderId } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';

/** What a new chat has by itself, beside the fields of a seed. */
export interface NewChatDefaults {
  id: string;
  now: number;
  provider: ProviderId;
  model: string;
}

export const NEW_CHAT_TITLE = 'New Chat';

/** A chat that still has this title shows no provider yet. */
export function isNewChatTitle(title: string): boolean {
  return title.trim().toLowerCase() === NEW_CHAT_TITLE.toLowerCase();
}

/** A seed comes from a branch or a prompt of the dashboard: a field that it hasn't filled takes the default. */
export function buildChat(seed: Partial<Chat>, { id, now, provider, model }: NewChatDefaults): Chat {
  const chat: Chat = {
    id: seed.id || id,
    title: seed.title || NEW_CHAT_TITLE,
    timeline: Array.isArray(seed.timeline) ? seed.timeline : [],
    activities: Array.isArray(seed.activities) ? seed.activities : [],
    createdAt: seed.createdAt || now,
    updatedAt: seed.updatedAt || now,
    sourcecontrolState: seed.sourcecontrolState || {},
    claudeSessionId: seed.claudeSessionId || null,
    codexThreadId: seed.codexThreadId || null,
    codexThreadCredits: typeof seed.codexThreadCredits === 'boolean' ? seed.codexThreadCredits : null,
    hasHistory: seed.hasHistory === true,
    codexCompactedTimelineIndex: Number(seed.codexCompactedTimelineIndex) || 0,
    turnCheckpoints: seed.turnCheckpoints || {},
    diffs: seed.diffs || [],
    pathMappings: seed.pathMappings || {},
    scriptTypes: seed.scriptTypes || {},
    studioErrors: Array.isArray(seed.studioErrors) ? seed.studioErrors : [],
    contextUsage: seed.contextUsage || null,
    provider,
    model,
    ...(seed.branchedFrom && { branchedFrom: seed.branchedFrom }),
  };
  migrateLegacyContextWindowActivities(chat, { fallbackProvider: provider, fallbackModel: model });
  return chat;
}

/** A chat that was opened and left as it was: opening another one removes it. */
export function isUntouchedChat(chat: Chat, composer: { text: string; imageCount: number }): boolean {
  // What an unread file holds is unknown.
  if (!chat.timeline || isUnwritableChat(chat)) return false;
  // A rewind to its first message has left all of it in the backup.
  if (chat.editBackup) return false;
  const isUsed = chat.timeline.some(({ type }) => type === 'user' || type === 'emit' || type === 'assistant');
  return !isUsed && !composer.text.trim() && composer.imageCount === 0 && chat.title === NEW_CHAT_TITLE;
}
