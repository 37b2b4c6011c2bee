/**
 * The user's switch between the managed route and the own subscription reaches the edge in the background, and the edge
 * may give the old value for a while. So a recent choice outranks what the edge says, also after a reload.
 */
import type { AiModeChoiceOperations } from '../../core/contracts/composer.ts';
import type { Hub } from '../../core/hub.ts';
import { isRecord } from '../../core/outside-values.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';

const CHOICE_HOLDS_MS = 120_000;

interface AiModeUserChoice {
  /** True: the managed route. */
  value: boolean;
  untilMs: number;
}

/** Holds for this run even when the storage refuses it. */
let choice: AiModeUserChoice | null = null;

function hydrateAiModeUserChoice(): AiModeUserChoice | null {
  const stored = getJSON(KEYS.aiModeUserChoice, null);
  if (!isRecord(stored)) return null;
  const { value, untilMs } = stored;
  return typeof value === 'boolean' && typeof untilMs === 'number' ? { value, untilMs } : null;
}

export const aiModeChoice: AiModeChoiceOperations & ThisType<Hub> = {
  recordAiModeUserChoice(useCredits) {
    choice = { value: useCredits, untilMs: Date.now() + CHOICE_HOLDS_MS };
    set(KEYS.aiModeUserChoice, JSON.stringify(choice));
  },
  shouldPreserveLocalAiModeChoice(source, incoming) {
    choice ??= hydrateAiModeUserChoice();
    if (!choice || !source.trim().toLowerCase().startsWith('edge')) return false;
    return incoming !== choice.value && Date.now() < choice.untilMs;
  },
};
