/** Auto Playtest follows route and provider until the user has chosen. Only a choice is stored. */
import { accountOnScreen } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';

export function applyDefaultAutoPlaytestForMode(hub: Hub, managed?: boolean, provider?: string): boolean {
  if (hub.hasExplicitAutoPlaytestPreference()) return false;
  const byDefault = hub.getDefaultAutoPlaytestForMode(managed, provider);
  if (hub.autoPlaytest === byDefault) return true;
  hub.autoPlaytest = byDefault;
  hub.syncComposerFooterControls();
  return true;
}

export function setAutoPlaytest(hub: Hub, autoPlaytest: boolean): void {
  hub.accounts.change(accountOnScreen(hub).key, { autoPlaytest, hasChosenAutoPlaytest: true });
  hub.syncComposerFooterControls();
  hub.syncAutoPlaytestToEdge();
}
