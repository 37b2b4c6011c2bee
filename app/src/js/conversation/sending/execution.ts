/** What a turn runs on: the choice of provider and model, fitted to the route of its chat's account. */
import type { ExecutionSelection, TurnExecution } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, ProviderId } from '../../core/records.ts';
import * as catalog from '../../models/model-catalog.ts';
import type { TurnFields } from '../../protocol/frames.ts';

export function getExecutionSelection(
  hub: Hub,
  managed: boolean,
  provider: string,
  model: string,
): ExecutionSelection {
  const displayProvider = hub.normalizeModelProvider(provider);
  return managed
    ? {
        provider: 'codex',
        model: hub.coerceQuorvexCreditsModel(model),
        displayProvider,
        useQuorvexCredits: true,
      }
    : {
        provider: displayProvider,
        model: hub.coerceModelForProvider(displayProvider, model),
        displayProvider,
        useQuorvexCredits: false,
      };
}

/** On screen the composer's choice counts, elsewhere the chat's own. */
export function findChoice(hub: Hub, chat: Chat): { provider: string; model: string } {
  const own = isOnScreen(hub, chat.id) ? null : chat;
  return {
    provider: (own?.provider || hub.modelProvider) ?? '',
    model: (own?.model || hub.selectedModel) ?? '',
  };
}

/** Managed turns all run as Codex; the user sees whose model it is. */
export function getShownProvider(hub: Hub, selection: ExecutionSelection): ProviderId {
  const { provider, model, displayProvider, useQuorvexCredits } = selection;
  return useQuorvexCredits ? (hub.getProviderForModel(model) ?? displayProvider) : provider;
}

/** The paid Fast setting of the managed route and the personal one never stand in for each other. */
export function resolveServiceTier(hub: Hub, selection: ExecutionSelection): TurnFields['service_tier'] {
  const { provider, model, useQuorvexCredits } = selection;
  if (provider !== 'codex') return undefined;
  if (useQuorvexCredits) {
    const isFast = hub.quorvexCreditsFastMode && catalog.supportsQuorvexCreditsFastModeForModel(model);
    return isFast ? catalog.QUORVEX_CREDITS_FAST_MODE_SERVICE_TIER : undefined;
  }
  return hub.codexFastMode && catalog.supportsFastModeForModel(model) ? 'fast' : undefined;
}

/** The model id of a finished turn, in the form that the next turn compares before it resumes the session. */
export function normalizeHistoryModelForProvider(
  hub: Hub,
  managed: boolean,
  provider: ProviderId,
  model: string,
): string {
  return managed && provider !== 'claude'
    ? hub.normalizeSelectedModel(model)
    : hub.coerceModelForProvider(provider, model);
}

/** How a turn relates to the chat's turn before it. Read before the new turn is noted on the chat. */
export function describeExecution(hub: Hub, chat: Chat, selection: ExecutionSelection): TurnExecution {
  const historyProvider = selection.useQuorvexCredits
    ? 'codex'
    : hub.normalizeModelProvider(chat.provider || selection.provider);
  const historyModel = normalizeHistoryModelForProvider(
    hub,
    selection.useQuorvexCredits,
    historyProvider,
    chat.model || hub.getDefaultModelForProvider(historyProvider),
  );
  return {
    provider: selection.displayProvider,
    model: selection.model,
    historyProvider,
    historyModel,
    providerChanged: historyProvider !== selection.provider,
    modelChanged: historyModel !== selection.model,
  };
}
