/** The way of a provider event to the site: once for each id, in the background. */
import { accountOfChat } from '../../core/accounts.ts';
import type { EmitOptions, ProviderEvent } from '../../core/contracts/conversation.ts';
import { delay } from '../../core/delay.ts';
import type { Hub } from '../../core/hub.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import { getClientProfile } from './client-profile.ts';
import { postReport, type ReportRoute } from './post-report.ts';

const LOG_PREFIX = '[AI_PROVIDER_ANALYTICS]';
const ANALYTICS_RETRY_DELAY_MS = 100;

// The window may close right after the event that it reports.
const ROUTE: ReportRoute = {
  path: '/api/analytics/ai-provider-event',
  name: 'AI provider analytics',
  keepalive: true,
};

/** A text without line breaks and double blanks, or the fallback when nothing is left of it. */
export function normalizeLabel(value: unknown, fallback = 'unknown'): string {
  return readTrimmedText(value).replace(/\s+/g, ' ') || fallback;
}

/** The id leaves the reason out: a turn reports once for each type and source. */
function eventIdOf(event: ProviderEvent): string {
  if (event.event_id) return event.event_id;
  const turn = normalizeLabel(
    event.turn_id,
    `${normalizeLabel(event.chat_id, 'unknown-chat')}:${Date.now()}`,
  );
  return [turn, normalizeLabel(event.event_type), normalizeLabel(event.source)].join(':');
}

export class ProviderEvents {
  /** Events that were sent in this page load, or are on their way. */
  private readonly emittedIds = new Set<string>();

  constructor(private readonly hub: Hub) {}

  emit(event: ProviderEvent, { maxAttempts = 1, onSuccess, onFailure }: EmitOptions = {}): boolean {
    const eventId = eventIdOf(event);
    if (this.emittedIds.has(eventId)) return false;
    this.emittedIds.add(eventId);
    const report = { ...event, event_id: eventId, client: getClientProfile() };
    // The chat may be gone, or another project active, by the time of a second attempt.
    const { key } = accountOfChat(this.hub, event.chat_id ?? '');
    this.deliver(key, report, Math.max(1, Math.round(maxAttempts))).then(onSuccess, (error: unknown) => {
      this.emittedIds.delete(eventId);
      onFailure?.(error);
      console.warn(`${LOG_PREFIX} Could not report ${event.event_type}:`, error);
    });
    return true;
  }

  private async deliver(key: string, report: object, attempts: number): Promise<void> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await postReport(this.hub, ROUTE, key, report);
      } catch (error) {
        if (attempt >= attempts) throw error;
        await delay(ANALYTICS_RETRY_DELAY_MS);
      }
    }
  }
}
