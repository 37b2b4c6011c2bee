import { accountOnScreen } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';

/**
 * The user's own switch of the route, for the account on screen. It is in force when this returns; the promise, which
 * never rejects, waits for the list of models. The edge hears of it last, and until then its older value doesn't count.
 */
export function switchRoute(hub: Hub, managed: boolean): Promise<void> {
  const { key, choices } = accountOnScreen(hub);
  hub.accounts.change(key, {
    useQuorvexCredits: managed,
    // The edge hears of this together with the route.
    autoPlaytest: false,
    hasChosenAutoPlaytest: true,
  });
  hub.accounts.recordAiModeUserChoice(key, managed);
  if (managed && !choices?.useQuorvexCredits) hub.applyQuorvexCreditsDefaultModel({ updateActiveChat: true });
  hub.refreshReasoningOptions();
  const listsRebuilt = hub.refreshModelOptions().catch((error: unknown) => {
    console.warn('Failed to refresh models after use_quorvex_credits toggle:', error);
  });
  hub.renderComposerContextUsage();

  const { settings, latestAccountBalancePayload } = hub;
  if (latestAccountBalancePayload) settings.applyAccountBalancePayload(latestAccountBalancePayload);
  else settings.updateActionsDisplay();
  settings.syncUseQuorvexCreditsToEdge(managed);
  return listsRebuilt;
}
