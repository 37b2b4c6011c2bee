/** What the composer's ring says about a reading. */

import { readTrimmedText } from '../../core/outside-values.ts';
import {
  findSavedModel,
  getModelConfig,
  getProviderDisplayName,
  normalizeModelProvider,
} from '../../models/model-catalog.ts';
import { type ContextWindowSnapshot, formatContextWindowTokens } from './context-window.ts';

/** "Fable 5.1" in all its spellings: the point may be a hyphen or missing. */
const FABLE_5_1 = /^(?=.*fable).*5[.-]?1/;

/** Empty without a model. An id that no version ever knew is shown as it is. */
export function getContextUsageModelLabel(model: unknown, provider: unknown): string {
  const id = readTrimmedText(model);
  if (!id) return '';
  const known = findSavedModel(id);
  if (known) return getModelConfig(known)?.label ?? id;
  if (normalizeModelProvider(provider) !== 'claude') return id;
  const name = id.toLowerCase();
  if (name.includes('fable')) {
    const version = FABLE_5_1.test(name) ? '5.1' : '5';
    return `Claude Fable ${version}${name.includes('[1m]') ? ' [1M]' : ''}`;
  }
  const family = ['Opus', 'Sonnet', 'Haiku'].find((candidate) => name.includes(candidate.toLowerCase()));
  return family ? `Claude ${family}` : id;
}

/** 7.3%, 10%, 46%. */
export function formatContextUsagePercentage(percentage: number): string {
  const text = percentage < 10 ? percentage.toFixed(1).replace(/\.0$/, '') : String(Math.round(percentage));
  return `${text}%`;
}

export interface RingTexts {
  label: string;
  primary: string;
  secondary: string;
}

export function describeContextUsage(usage: ContextWindowSnapshot): RingTexts {
  const { usedTokens, maxTokens, totalProcessedTokens, usedPercentage, provider } = usage;
  const used = formatContextWindowTokens(usedTokens);
  const processed =
    totalProcessedTokens && totalProcessedTokens > usedTokens
      ? `Total processed: ${formatContextWindowTokens(totalProcessedTokens)} tokens`
      : '';
  const meaning = usage.compactsAutomatically
    ? 'Codex compacts context automatically when needed.'
    : 'Current conversation context window usage.';
  const secondary = [
    processed,
    getProviderDisplayName(provider),
    getContextUsageModelLabel(usage.model, provider),
    meaning,
  ]
    .filter(Boolean)
    .join(' • ');
  if (usedPercentage === null) {
    return { label: `Context window ${used} tokens used`, primary: `${used} tokens used so far`, secondary };
  }
  const percentage = formatContextUsagePercentage(usedPercentage);
  return {
    label: `Context window ${percentage} used`,
    primary: `${percentage} • ${used}/${formatContextWindowTokens(maxTokens)} context used`,
    secondary,
  };
}

/** The ring turns amber and red before the window is full. */
export function ringColour(usedPercentage: number | null): string {
  if (usedPercentage === null) return 'var(--ring-unknown)';
  if (usedPercentage >= 90) return 'var(--ring-hot)';
  return usedPercentage >= 75 ? 'var(--ring-warm)' : 'var(--ring-calm)';
}
