/** How full a chat's context window is: the readings stand in the chat's activities, the newest last. */

import { isRecord, readTrimmedText, toFiniteNumber } from '../../core/outside-values.ts';
import type { Chat, ChatActivity, ContextWindowUsage } from '../../core/records.ts';
import {
  normalizeContextWindowUsage,
  readUsageProvider,
  reconcileOverflowingUsedTokens,
  type UsageFallbacks,
} from './reading.ts';

const KIND = 'context-window.updated';

/** The newest usable reading with its shares. */
export interface ContextWindowSnapshot extends ContextWindowUsage {
  /** 0 to 100; null while the window's size isn't known. */
  usedPercentage: number | null;
}

type Readings = Pick<Chat, 'activities' | 'contextUsage'>;

/** A reading that differs in nothing of this tells nothing new. */
const TOLD_BY = [
  'provider',
  'model',
  'source',
  'usedTokens',
  'totalProcessedTokens',
  'maxTokens',
  'inputTokens',
  'cachedInputTokens',
  'outputTokens',
  'reasoningOutputTokens',
  'toolUses',
  'durationMs',
  'compactsAutomatically',
] as const satisfies (keyof ContextWindowUsage)[];

export function contextWindowUsageEquals(
  a: ContextWindowUsage | null | undefined,
  b: ContextWindowUsage | null | undefined,
): boolean {
  return Boolean(a && b && TOLD_BY.every((name) => (a[name] ?? null) === (b[name] ?? null)));
}

function toSnapshot(activity: ChatActivity): ContextWindowSnapshot | null {
  if (activity?.kind !== KIND || !isRecord(activity.payload)) return null;
  const stored = activity.payload;
  const maxTokens = toFiniteNumber(stored.maxTokens);
  const totalProcessedTokens = toFiniteNumber(stored.totalProcessedTokens);
  const usedTokens = toFiniteNumber(stored.usedTokens) ?? 0;
  if (usedTokens <= 0) return null;
  // Earlier versions stored readings as they came.
  const tokens = reconcileOverflowingUsedTokens({
    usedTokens,
    maxTokens,
    lastUsedTokens: toFiniteNumber(stored.lastUsedTokens),
    totalProcessedTokens,
  });
  if (!tokens) return null;
  const used = Math.round(tokens.usedTokens);
  return {
    ...stored,
    provider: readUsageProvider(stored.provider),
    model: readTrimmedText(stored.model),
    source: readTrimmedText(stored.source) || 'unknown',
    usedTokens: used,
    totalProcessedTokens: tokens.totalProcessedTokens,
    maxTokens,
    compactsAutomatically: stored.compactsAutomatically === true,
    usedPercentage: maxTokens && maxTokens > 0 ? Math.min(100, (used / maxTokens) * 100) : null,
  };
}

export function deriveLatestContextWindowSnapshot(
  activities: readonly ChatActivity[] | null,
): ContextWindowSnapshot | null {
  if (!Array.isArray(activities)) return null;
  for (let index = activities.length - 1; index >= 0; index--) {
    const snapshot = toSnapshot(activities[index]);
    if (snapshot) return snapshot;
  }
  return null;
}

function append(chat: Readings, usage: ContextWindowUsage): void {
  const time = new Date(usage.updatedAt ?? Date.now());
  // A time beyond the calendar has no text.
  const createdAt = Number.isNaN(time.getTime()) ? new Date() : time;
  chat.activities ??= [];
  chat.activities.push({ kind: KIND, createdAt: createdAt.toISOString(), payload: usage });
  chat.contextUsage = null;
}

/** The caller saves the chat when it changed. */
export function appendContextWindowActivity(
  chat: Readings,
  payload: unknown,
  fallbacks?: UsageFallbacks,
): { usage: ContextWindowUsage | null; changed: boolean } {
  const usage = normalizeContextWindowUsage(payload, fallbacks);
  if (!usage) return { usage: null, changed: false };
  const current = deriveLatestContextWindowSnapshot(chat.activities);
  if (contextWindowUsageEquals(current, usage)) {
    chat.contextUsage = null;
    return { usage: current, changed: false };
  }
  append(chat, usage);
  return { usage, changed: true };
}

/** Whether there was anything to clear. */
export function clearContextWindowActivities(chat: Readings): boolean {
  const hadOlderForm = Boolean(chat.contextUsage);
  chat.contextUsage = null;
  const kept = chat.activities?.filter(({ kind }) => kind !== KIND);
  if (!kept || kept.length === chat.activities?.length) return hadOlderForm;
  chat.activities = kept;
  return true;
}

/** Chats of earlier versions hold one reading beside their activities. */
export function migrateLegacyContextWindowActivities(chat: Readings, fallbacks?: UsageFallbacks): boolean {
  chat.activities ??= [];
  if (chat.activities.some(({ kind }) => kind === KIND)) return false;
  const usage = normalizeContextWindowUsage(chat.contextUsage, fallbacks);
  if (usage) append(chat, usage);
  return usage !== null;
}

/** In tenths of the unit, without ".0". */
function inUnits(tokens: number, unit: number): number {
  return Math.round(tokens / (unit / 10)) / 10;
}

/** 950, 1.5k, 380k, 3m. */
export function formatContextWindowTokens(tokens: number | null | undefined): string {
  if (typeof tokens !== 'number' || !Number.isFinite(tokens)) return '0';
  if (tokens < 1000) return String(Math.round(tokens));
  if (tokens < 10_000) return `${inUnits(tokens, 1000)}k`;
  if (tokens < 1_000_000) return `${Math.round(tokens / 1000)}k`;
  return `${inUnits(tokens, 1_000_000)}m`;
}
