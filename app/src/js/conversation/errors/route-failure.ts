/** A failure of the managed route's Standard priority: its card, and what it leaves behind in a timeline. */
import type { ErrorCardOptions } from '../../core/contracts/timeline.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import type { TimelineItem } from '../../core/records.ts';
import type { SignInProvider } from '../../models/sign-in-provider.ts';
import { NOTE_TITLE, VENDOR_STATUS_NOTE_LINKS } from '../../models/status-pages.ts';
import type { Card } from './classification.ts';
import { normalizeDetectionText } from './detection-text.ts';

const QUORVEX_ECONOMY_ROUTE_RETRY_NOTE =
  'Standard is having trouble with this request. You can retry Standard, or switch this chat to Priority and retry with the more reliable route. Priority can cost substantially more Quorvex Credits, so retry Standard if you are on a budget. If this does not work, there may be an active outage. Please try again in a few minutes/later.';

function formatQuorvexEconomyRouteFailureMessage(text: string): string {
  return /temporarily_unavailable|economy is temporarily unavailable/.test(normalizeDetectionText(text))
    ? 'Standard is temporarily unavailable. Try again later.'
    : 'Standard routing is having trouble with this request.';
}

function buildQuorvexEconomyRouteFailureNoteOptions(provider: SignInProvider | null): ErrorCardOptions {
  const status = provider && VENDOR_STATUS_NOTE_LINKS[provider];
  const outage = status ? ` If this keeps happening, ${status.vendor} may be having an outage: check` : '';
  return {
    noteTitle: NOTE_TITLE,
    noteMessage: QUORVEX_ECONOMY_ROUTE_RETRY_NOTE + outage,
    noteLink: status ?? undefined,
  };
}

export function routeFailureCard(text: string, provider: SignInProvider | null): Card {
  return {
    text: formatQuorvexEconomyRouteFailureMessage(text),
    ...buildQuorvexEconomyRouteFailureNoteOptions(provider),
    cta: 'retry_quorvex_credits_route',
  };
}

function isRouteFailure(item: TimelineItem): boolean {
  return item.type === 'error' && item.cta === 'retry_quorvex_credits_route';
}

function isProgress(item: TimelineItem): boolean {
  if (item.type === 'assistant' || item.type === 'emit') return readTrimmedText(item.content) !== '';
  return item.type === 'diff' || item.type === 'raw_html' || item.type === 'playtest';
}

/** The last turn's failure lines, each with the rows that led up to it. None unless the turn has got on since. */
export function findFailureDebris(timeline: readonly TimelineItem[]): Set<TimelineItem> {
  const opening = timeline.findLastIndex((item) => item.type === 'user' && item.bubbleVariant !== 'steer');
  const turn = timeline.slice(opening + 1);
  const debris = new Set<TimelineItem>();
  if (!turn.slice(turn.findLastIndex(isRouteFailure) + 1).some(isProgress)) return debris;
  let leadsToFailure = false;
  for (const item of turn.toReversed()) {
    const isRow: boolean = item.type === 'status' || item.type === 'thinking';
    leadsToFailure = isRouteFailure(item) || (leadsToFailure && isRow);
    if (leadsToFailure) debris.add(item);
  }
  return debris;
}
