/** Whether a turn goes on in the provider's own session or starts a new one. */
import type { Chat, ProviderId } from '../../core/records.ts';
import type { TurnFields } from '../../protocol/frames.ts';

export interface ResumeRequest {
  provider: ProviderId;
  model: string;
  useQuorvexCredits: boolean;
  /** What the chat's turn before ran on. */
  historyProvider: ProviderId;
  historyModel: string;
  providerChanged: boolean;
  modelChanged: boolean;
}

export type ResumeFields = Pick<
  TurnFields,
  'claude_session_id' | 'codex_thread_id' | 'turn_checkpoints' | 'has_history'
>;

/** Whether the chat's Codex thread was made on the managed route; null when nothing tells. */
export function codexThreadCreditsMode(
  chat: Pick<Chat, 'codexThreadId' | 'codexThreadCredits' | 'timeline'>,
): boolean | null {
  if (!chat.codexThreadId) return null;
  if (typeof chat.codexThreadCredits === 'boolean') return chat.codexThreadCredits;
  const flags = chat.timeline?.map((item) =>
    item.type === 'assistant' || item.type === 'emit'
      ? (item.useQuorvexCredits ?? item.use_quorvex_credits)
      : null,
  );
  return flags?.findLast((flag) => typeof flag === 'boolean') ?? null;
}

export function resumeSession(chat: Chat, request: ResumeRequest): ResumeFields {
  const sameProvider = !request.providerChanged && request.historyProvider === request.provider;
  if (sameProvider && request.provider === 'claude') {
    const sessionId = chat.claudeSessionId || undefined;
    return {
      claude_session_id: sessionId,
      turn_checkpoints: chat.turnCheckpoints,
      has_history: sessionId !== undefined && chat.hasHistory,
    };
  }
  if (sameProvider && request.provider === 'codex' && chat.codexThreadId) {
    const threadRoute = codexThreadCreditsMode(chat);
    const sameRoute = threadRoute === null || threadRoute === request.useQuorvexCredits;
    if (!sameRoute) {
      const [made, now] = request.useQuorvexCredits
        ? ['own key', 'Quorvex Credits']
        : ['Quorvex Credits', 'own key'];
      console.log(
        `[SESSION] Codex thread ${chat.codexThreadId} was made on ${made}, this turn runs on ${now}`,
      );
    } else if (request.historyModel === request.model) {
      return {
        codex_thread_id: chat.codexThreadId,
        has_history: chat.hasHistory && !request.modelChanged,
      };
    }
  }
  return { has_history: false };
}

/**
 * Drops the sessions that a turn leaves behind: the conversation goes on without them, so resuming one later would
 * forget what was said meanwhile. After a change of provider that holds for the new provider's own old session too.
 */
export function dropOutdatedSessions(chat: Chat, provider: ProviderId, providerChanged: boolean): void {
  if (provider !== 'claude' || providerChanged) {
    chat.claudeSessionId = null;
    chat.turnCheckpoints = {};
  }
  if (provider !== 'codex' || providerChanged) {
    chat.codexThreadId = null;
    chat.codexThreadCredits = null;
  }
  if (!chat.claudeSessionId && !chat.codexThreadId) chat.hasHistory = false;
}
