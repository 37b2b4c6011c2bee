/** Reports to the site how the turns of each AI provider go. Nobody waits for a report, and none disturbs a turn. */

import type { AiProviderAnalyticsApi, ProviderEvent } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { siteUrlFromConfig } from '../../core/urls.ts';
import { getClientProfile } from './client-profile.ts';

const RETRY_DELAY_MS = 100;

/** A text without line breaks and double blanks, or the fallback when nothing is left of it. */
function label(value: unknown, fallback = 'unknown'): string {
  return (typeof value === 'string' && value.trim().replace(/\s+/g, ' ')) || fallback;
}

function eventIdOf(event: ProviderEvent): string {
  if (event.event_id) return event.event_id;
  const turn = label(event.turn_id, `${label(event.chat_id, 'unknown-chat')}:${Date.now()}`);
  return [turn, label(event.event_type), label(event.source)].join(':');
}

export class AiProviderAnalytics implements AiProviderAnalyticsApi {
  /** Sent or on their way, in this page load. */
  private readonly emittedIds = new Set<string>();

  constructor(private readonly hub: Hub) {}

  emit(event: ProviderEvent, { maxAttempts = 1 }: { maxAttempts?: number } = {}): boolean {
    const eventId = eventIdOf(event);
    if (this.emittedIds.has(eventId)) return false;
    this.emittedIds.add(eventId);
    const report = { ...event, event_id: eventId, client: getClientProfile() };
    this.deliver(report, Math.max(1, Math.round(maxAttempts))).catch((error: unknown) => {
      this.emittedIds.delete(eventId);
      console.warn(`[AI_PROVIDER_ANALYTICS] Could not report ${event.event_type}:`, error);
    });
    return true;
  }

  private async deliver(report: object, attempts: number): Promise<void> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.post(report);
      } catch (error) {
        if (attempt >= attempts) throw error;
        await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
      }
    }
  }

  private async post(report: object): Promise<void> {
    const apiKey = this.hub.getEffectiveApiKey();
    if (!apiKey) throw new Error('Missing API key');
    const response = await fetch(`${siteUrlFromConfig(this.hub.config)}/api/analytics/ai-provider-event`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(report),
      // The window may close right after the event that it reports.
      keepalive: true,
    });
    if (response.ok) return;
    const answer = (await response.text()) || 'empty response';
    throw new Error(`AI provider analytics ingest failed (${response.status}): ${answer}`);
  }
}
