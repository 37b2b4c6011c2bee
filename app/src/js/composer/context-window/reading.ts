/** A report of the helper on how full a chat's context window is, checked and put right. */
import { isRecord, readTrimmedText, toFiniteNumber } from '../../core/outside-values.ts';
import type { ContextWindowUsage } from '../../core/records.ts';

/** A true reading passes the window by one turn's output at most, just before the provider compacts. */
const OVERFLOW_FACTOR = 1.1;

export interface UsageFallbacks {
  fallbackProvider?: string;
  fallbackModel?: string;
}

const TOKEN_COUNTS = [
  'inputTokens',
  'cachedInputTokens',
  'outputTokens',
  'reasoningOutputTokens',
  'lastUsedTokens',
  'lastInputTokens',
  'lastCachedInputTokens',
  'lastOutputTokens',
  'lastReasoningOutputTokens',
  'cacheCreationInputTokens',
  'cacheReadInputTokens',
  'toolUses',
  'durationMs',
] as const;

/** What the latest request alone took, where only the session's counts are told. */
const LATEST_REQUEST_COUNTS = [
  ['lastInputTokens', 'inputTokens'],
  ['lastCachedInputTokens', 'cachedInputTokens'],
  ['lastOutputTokens', 'outputTokens'],
  ['lastReasoningOutputTokens', 'reasoningOutputTokens'],
] as const;

/** Codex tells its own limits; every other provider counts as Claude here. */
export function readUsageProvider(value: unknown): 'codex' | 'claude' {
  return readTrimmedText(value).toLowerCase() === 'codex' ? 'codex' : 'claude';
}

function readField(payload: Record<string, unknown>, name: string): unknown {
  return payload[name] ?? payload[name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)];
}

interface UsedTokens {
  usedTokens: number;
  totalProcessedTokens: number | null;
}

/**
 * Some helpers report the provider session's running total, in which every request counts the whole history again.
 * The latest request's own count is the size then; without one there is no reading.
 */
export function reconcileOverflowingUsedTokens({
  usedTokens,
  maxTokens,
  lastUsedTokens,
  totalProcessedTokens,
}: UsedTokens & { maxTokens: number | null; lastUsedTokens: number | null }): UsedTokens | null {
  const limit = (maxTokens ?? 0) * OVERFLOW_FACTOR;
  if (limit <= 0 || usedTokens <= limit) return { usedTokens, totalProcessedTokens };
  if (!lastUsedTokens || lastUsedTokens < 0 || lastUsedTokens > limit || lastUsedTokens >= usedTokens) {
    return null;
  }
  return {
    usedTokens: Math.round(lastUsedTokens),
    totalProcessedTokens: Math.round(Math.max(usedTokens, totalProcessedTokens ?? 0)),
  };
}

/** Null for a payload that tells no size. */
export function normalizeContextWindowUsage(
  payload: unknown,
  { fallbackProvider = 'claude', fallbackModel = '' }: UsageFallbacks = {},
): ContextWindowUsage | null {
  if (!isRecord(payload)) return null;
  const number = (name: string) => toFiniteNumber(readField(payload, name));
  const count = (name: string, least = 0) => {
    const value = number(name);
    return value !== null && value >= least ? Math.round(value) : undefined;
  };

  const usedTokens = number('usedTokens') ?? 0;
  if (usedTokens <= 0) return null;
  const contextWindow = count('contextWindow', 1);
  const maxTokens = count('maxTokens', 1) ?? contextWindow ?? null;
  const tokens = reconcileOverflowingUsedTokens({
    usedTokens,
    maxTokens,
    lastUsedTokens: number('lastUsedTokens'),
    totalProcessedTokens: number('totalProcessedTokens'),
  });
  if (!tokens) return null;
  const used = Math.round(tokens.usedTokens);
  const processed = Math.round(tokens.totalProcessedTokens ?? 0);

  const usage: ContextWindowUsage = {
    provider: readUsageProvider(payload.provider || fallbackProvider),
    model: readTrimmedText(payload.model) || readTrimmedText(fallbackModel),
    source: readTrimmedText(payload.source) || 'unknown',
    usedTokens: used,
    totalProcessedTokens: processed > used ? processed : null,
    maxTokens,
    contextWindow,
    maxOutputTokens: count('maxOutputTokens', 1),
    compactsAutomatically: payload.compactsAutomatically === true || payload.compacts_automatically === true,
    updatedAt: number('updatedAt') || Date.now(),
  };
  for (const name of TOKEN_COUNTS) usage[name] = count(name);
  usage.lastUsedTokens ??= used;
  for (const [latest, session] of LATEST_REQUEST_COUNTS) usage[latest] ??= usage[session];
  return usage;
}
