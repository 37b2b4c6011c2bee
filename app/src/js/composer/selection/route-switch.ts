import type { Hub } from '../../core/hub.ts';
import { forceAutoPlaytestOffForAiModeToggle } from './auto-playtest.ts';

/**
 * The user's own switch of the route. It is in force when this returns; the promise, which never rejects, waits for
 * the list of models. The edge hears of it last, and until then its older value doesn't count.
 */
export function switchRoute(hub: Hub, managed: boolean): Promise<void> {
  const isEntering = managed && !hub.isUseQuorvexCreditsEnabled();
  hub.useQuorvexCredits = managed;
  hub.recordAiModeUserChoice(managed);
  if (isEntering) hub.applyQuorvexCreditsDefaultModel({ updateActiveChat: true });
  forceAutoPlaytestOffForAiModeToggle(hub);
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
