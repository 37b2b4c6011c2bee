/**
 * The user's switch between the managed route and the own subscription reaches the edge in the background, and the edge
 * may give the old value for a while. So a recent choice outranks what the edge says, also after a reload. A
 * choice that never reached the edge outranks it until one does: the old value may be the route that costs money.
 */
import type { AiModeChoiceOperations } from '../../core/contracts/composer.ts';
import type { Hub } from '../../core/hub.ts';
import { isRecord } from '../../core/outside-values.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';
import { EMPTY_TEXT_HASH, hashStringInto } from '../../core/text-hash.ts';

const CHOICE_HOLDS_MS = 120_000;

interface AiModeUserChoice {
  /** True: the managed route. */
  value: boolean;
  untilMs: number;
  /** A digest of the key under which it was made. Another account has its own route. */
  account?: string;
  /** The account's settings don't hold the choice yet. */
  isUnsaved?: boolean;
}

/** Holds for this run even when the storage refuses it. */
let choice: AiModeUserChoice | null = null;

function hydrateAiModeUserChoice(): AiModeUserChoice | null {
  const stored = getJSON(KEYS.aiModeUserChoice, null);
  if (!isRecord(stored)) return null;
  const { value, untilMs, account, isUnsaved } = stored;
  if (typeof value !== 'boolean' || typeof untilMs !== 'number') return null;
  return {
    value,
    untilMs,
    account: typeof account === 'string' ? account : undefined,
    isUnsaved: isUnsaved === true,
  };
}

function currentChoice(): AiModeUserChoice | null {
  choice ??= hydrateAiModeUserChoice();
  return choice;
}

function remember(next: AiModeUserChoice): void {
  choice = next;
  set(KEYS.aiModeUserChoice, JSON.stringify(next));
}

const accountOf = (hub: Hub): string => String(hashStringInto(EMPTY_TEXT_HASH, hub.getEffectiveApiKey()));

/** From before the write, so that one which hangs, or ends with the page, counts as failed too. */
export function holdAiModeUserChoiceUntilSaved(managed: boolean): void {
  const chosen = currentChoice();
  if (chosen?.value === managed) remember({ ...chosen, isUnsaved: true });
}

/** The edge is known to hold this route. */
export function confirmAiModeUserChoice(managed: boolean): void {
  const chosen = currentChoice();
  if (chosen?.isUnsaved && chosen.value === managed) remember({ ...chosen, isUnsaved: false });
}

export const aiModeChoice: AiModeChoiceOperations & ThisType<Hub> = {
  recordAiModeUserChoice(useCredits) {
    remember({ value: useCredits, untilMs: Date.now() + CHOICE_HOLDS_MS, account: accountOf(this) });
  },
  shouldPreserveLocalAiModeChoice(source, incoming) {
    const chosen = currentChoice();
    if (!chosen || !source.trim().toLowerCase().startsWith('edge')) return false;
    if (chosen.account && chosen.account !== accountOf(this)) {
      // The route in force becomes the other account's, so nothing is left to preserve on the way back.
      remember({ value: chosen.value, untilMs: 0 });
      return false;
    }
    return incoming !== chosen.value && (chosen.isUnsaved || Date.now() < chosen.untilMs);
  },
};
