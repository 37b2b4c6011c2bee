/** What the model list offers. */
import type { ModelAuthMap, ModelCatalogEntry } from '../core/contracts/composer.ts';
import type { Hub } from '../core/hub.ts';
import {
  CODEX_FREE_ALLOWED_MODELS,
  MODEL_CATALOG,
  QUORVEX_ACTIONS_HIDDEN_MODEL_VALUES,
} from '../models/model-catalog.ts';
import { isModelAvailableOnPlatform } from '../models/release-availability.ts';

/** The entry that leads to the sign-in of further providers; never a selection. */
export const ADD_MORE_MODELS = 'add_more_models';

/** The selected model, or its provider's default while the two don't fit. */
export const currentModel = (hub: Hub): string =>
  hub.coerceModelForProvider(hub.modelProvider ?? '', hub.selectedModel ?? '');

function isSignedIn(signedIn: ModelAuthMap, { provider }: ModelCatalogEntry): boolean {
  return provider !== 'quorvex' && signedIn[provider];
}

/** The models that the user's own subscriptions run. */
export function ownSubscriptionModels(
  signedIn: ModelAuthMap,
  isCodexFreeAccount: boolean,
): ModelCatalogEntry[] {
  return MODEL_CATALOG.filter((entry) => {
    if (!isModelAvailableOnPlatform(entry.value) || !isSignedIn(signedIn, entry)) return false;
    if (QUORVEX_ACTIONS_HIDDEN_MODEL_VALUES.has(entry.value)) return false;
    const limited = entry.provider === 'codex' && isCodexFreeAccount;
    return !limited || CODEX_FREE_ALLOWED_MODELS.has(entry.value);
  });
}

/** A chat on a retired model keeps it, though nobody can pick it any more. */
export function keptRetiredModel(signedIn: ModelAuthMap, selected: string): ModelCatalogEntry | null {
  if (!QUORVEX_ACTIONS_HIDDEN_MODEL_VALUES.has(selected)) return null;
  const entry = MODEL_CATALOG.find(({ value }) => value === selected);
  return entry && isSignedIn(signedIn, entry) ? entry : null;
}
