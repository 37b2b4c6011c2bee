/** The requests of the sender, as the reports name them. */
import type { UnsentTurn } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';

function createAnalyticsTurnId(chatId: string, messageIndex: number, submittedAt: number): string {
  return `${chatId}:${messageIndex}:submit:${submittedAt}`;
}

/** Called when the turn's chat is marked as processing: the request may yet wait for its runtime, or never leave. */
export function reportTurnStart(hub: Hub, frame: UnsentTurn): void {
  const chatId = frame.session_id;
  const startedAt = hub.processingStartedAt.get(chatId) ?? Date.now();
  hub.aiProviderAnalytics.startTurn({
    chatId,
    turnId: createAnalyticsTurnId(chatId, frame.message_index, startedAt),
    provider: frame.provider,
    model: frame.model,
    routePriority: frame.quorvex_credit_route_priority,
    useQuorvexCredits: frame.use_quorvex_credits,
    projectDir: frame.project_dir,
    startedAt,
  });
}

export function measureTimeToFirstWrite(hub: Hub, frame: UnsentTurn, clientSentAtMs: number): void {
  hub.ttfwAnalytics.startTurn({
    chatId: frame.session_id,
    turnId: `${frame.session_id}:${frame.message_index}:${clientSentAtMs}`,
    provider: frame.provider,
    model: frame.model,
    projectDir: frame.project_dir,
    startedAt: clientSentAtMs,
  });
}
