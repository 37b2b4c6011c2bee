import type { ProviderFailure } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import type { Failure } from '../errors/classification.ts';

/** The failures that have a recovery of their own. The other cards are about the user's setup, or say nothing certain. */
const REPORT_BY_KIND: Partial<Record<Failure['kind'], Pick<ProviderFailure, 'source' | 'reason'>>> = {
  route_failure: { source: 'route_failure_message', reason: 'standard_route_unavailable' },
  degeneration: { source: 'degeneration_guard', reason: 'agent_loop_degenerated' },
  missing_session: { source: 'claude_session', reason: 'claude_session_not_found' },
};

export function reportFailure(hub: Hub, chatId: string, { kind }: Failure, errorText: string): void {
  const report = REPORT_BY_KIND[kind];
  if (report) hub.aiProviderAnalytics.trackProviderFail({ chatId, ...report, errorText });
}
