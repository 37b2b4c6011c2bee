import type { Hub } from '../../core/hub.ts';
import { isRecord, toFiniteNumber } from '../../core/outside-values.ts';
import type { FrameContext } from '../receiving/frame-context.ts';
import { readFields } from '../receiving/payload.ts';

function findReason(openItems: number, isAwaitingRetry: boolean): string {
  if (openItems > 0) return 'dead_air_open_item';
  return isAwaitingRetry ? 'dead_air_after_retry' : 'dead_air';
}

/** The helper has given up on a silent provider. Only a report: the frame that ends the turn follows. */
export function onDeadAir(hub: Hub, { msg, targetChatId }: FrameContext): void {
  if (!targetChatId) return;
  const fields = readFields(msg.content);
  const budgetMs = toFiniteNumber(fields.budget_ms) ?? 0;
  const silenceMs = toFiniteNumber(fields.silence_ms);
  const openItems = toFiniteNumber(fields.open_items) ?? 0;
  hub.aiProviderAnalytics.trackProviderFail({
    chatId: targetChatId,
    source: 'dead_air_watchdog',
    reason: findReason(openItems, Boolean(fields.awaiting_stream_retry)),
    durationMs: silenceMs || undefined,
    thresholdMs: budgetMs,
    diagnostics: {
      ...(isRecord(fields.diagnostics) && fields.diagnostics),
      budget_ms: budgetMs,
      silence_ms: silenceMs,
      open_items: openItems,
      awaiting_stream_retry: fields.awaiting_stream_retry === true,
      reasoning_level: fields.reasoning_level,
    },
  });
}
