/** Auto Playtest follows route and provider until the user has chosen. Only a choice is stored. */
import type { Hub } from '../../core/hub.ts';
import { KEYS, set } from '../../core/storage.ts';

export function applyDefaultAutoPlaytestForMode(hub: Hub, managed?: boolean, provider?: string): boolean {
  if (hub.hasExplicitAutoPlaytestPreference()) return false;
  hub.autoPlaytest = hub.getDefaultAutoPlaytestForMode(managed, provider);
  hub.syncComposerFooterControls();
  return true;
}

function choose(hub: Hub, value: boolean): void {
  hub.autoPlaytest = value;
  hub.hasAutoPlaytestPreference = true;
  set(KEYS.autoPlaytest, value);
  set(KEYS.autoPlaytestUserSet, true);
  hub.syncComposerFooterControls();
}

export function setAutoPlaytest(hub: Hub, value: boolean): void {
  choose(hub, value);
  hub.syncAutoPlaytestToEdge();
}

/** The edge hears of it together with the route. */
export function forceAutoPlaytestOffForAiModeToggle(hub: Hub): void {
  choose(hub, false);
}
