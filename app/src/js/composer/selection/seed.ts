/** Reads the session's first state from local storage, and writes back what had to be put right. */
import type { ModelSelection, ProviderId, ReasoningLevel, RoutePriority } from '../../core/records.ts';
import { getBool, getRaw, KEYS, reasoningLevelKey, set } from '../../core/storage.ts';
import * as catalog from '../../models/model-catalog.ts';
import { isModelAvailableOnPlatform } from '../../models/release-availability.ts';

/**
 * Writes only on a difference and returns the value, so that callers can correct storage and pass
 * the result on in one step.
 */
function writeBack(key: string, value: string): string {
  if (getRaw(key) !== value) set(key, value);
  return value;
}

export function seedProvider(): ProviderId {
  const stored = getRaw(KEYS.modelProvider);
  const provider = catalog.normalizeModelProvider(stored ?? 'claude');
  // With nothing stored the session starts on claude, but no key is created. Only an existing
  // value is corrected.
  if (stored !== null) writeBack(KEYS.modelProvider, provider);
  return provider;
}

export function seedModel(provider: ProviderId): string {
  const stored = getRaw(KEYS.selectedModel);
  if (stored === null) {
    // An absent model is written only for a provider other than claude; the claude default is
    // returned without being stored.
    const fallback = catalog.getDefaultModelForProvider('claude');
    if (provider === 'claude') return fallback;
    return writeBack(KEYS.selectedModel, catalog.getDefaultModelForProvider(provider));
  }
  const model = catalog.normalizeSelectedModel(stored);
  const offered = catalog.getModelsForProvider(provider).map((entry) => entry.value);
  // A stored model must belong to the provider and be available on this platform, otherwise the
  // provider's default replaces it in storage too.
  const kept = offered.includes(model) && isModelAvailableOnPlatform(model);
  return writeBack(KEYS.selectedModel, kept ? model : catalog.getDefaultModelForProvider(provider));
}

export function seedManagedRoute(): boolean {
  // This key wins whenever it exists, even when it says false. Otherwise the route is the opposite
  // of the subscription key: stored as false it means managed, and with neither key the answer is
  // false.
  if (getRaw(KEYS.useQuorvexCredits) !== null) return getBool(KEYS.useQuorvexCredits);
  return getRaw(KEYS.byoSubscription) !== null && !getBool(KEYS.byoSubscription);
}

export function seedRoutePriority(): RoutePriority {
  const priority = catalog.normalizeQuorvexCreditsRoutePriority(getRaw(KEYS.creditsRoutePriority));
  writeBack(KEYS.creditsRoutePriority, priority);
  return priority;
}

function seedLevel(model: string, provider: ProviderId, credits: boolean): ReasoningLevel {
  // Today's name comes first, then the former ones. Only the own route ends with the provider's
  // name, so a level under codex counts when no model name yields one.
  const names = [model, ...catalog.formerNamesOf(model), ...(credits ? [] : [provider])];
  for (const name of names) {
    const stored = getRaw(reasoningLevelKey(name, { credits }));
    // Checked against today's model, so a level it doesn't offer is passed over and an older name
    // may still supply one.
    const level = catalog.normalizeReasoningLevelForModel(model, stored, credits);
    if (level) return level;
  }
  return catalog.getDefaultReasoningLevelForModel(model, credits, provider);
}

export interface SeededLevels {
  own: ModelSelection['reasoningLevelsByModel'];
  managed: ModelSelection['creditsReasoningLevelsByModel'];
}

/** One pass over the catalog; every model's two keys end up with a level that the model offers. */
export function seedReasoningLevels(
  migration: { sourceModel: string; reasoningLevel: ReasoningLevel | '' } | null,
): SeededLevels {
  const own: Record<string, ReasoningLevel> = {};
  const managed: Record<string, ReasoningLevel> = {};
  for (const { value: model, provider } of catalog.MODEL_CATALOG) {
    own[model] = seedLevel(model, provider, false);
    // A migrated level beats the stored one, but only for its source model and only on the managed
    // route.
    const migrated = migration && migration.sourceModel === model ? migration.reasoningLevel : '';
    managed[model] = migrated || seedLevel(model, provider, true);
    // From now on the level is found under today's name, ahead of any former one.
    writeBack(reasoningLevelKey(model), own[model]);
    writeBack(reasoningLevelKey(model, { credits: true }), managed[model]);
  }
  return { own, managed };
}

/** The stored managed-route level of a model, as text that the migration still has to normalise. */
export function storedManagedLevel(model: string): ReasoningLevel | '' {
  return catalog.normalizeReasoningLevel(getRaw(reasoningLevelKey(model, { credits: true })));
}

export interface SeededAutoPlaytest {
  chosen: boolean;
  enabled: boolean;
}

export function seedAutoPlaytest(managedRoute: boolean, provider: ProviderId): SeededAutoPlaytest {
  // A stored false counts as a choice even without the flag that marks one.
  const turnedOff = getRaw(KEYS.autoPlaytest) === 'false';
  const chosen = getBool(KEYS.autoPlaytestUserSet) || turnedOff;
  // Without a choice it is on only for the own subscription with a provider other than codex. With
  // one, anything but a stored false means on.
  return { chosen, enabled: chosen ? !turnedOff : !managedRoute && provider !== 'codex' };
}
