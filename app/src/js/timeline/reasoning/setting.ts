import { getBool, set } from '../../core/storage.ts';

/** Older versions collapsed the blocks with it; what was "true" then means hide now. */
export const HIDE_THINKING_SETTING_KEY = 'quorvex_collapse_thinking';

/** The setting changes only what is drawn: thoughts are recorded either way. */
export function isHideThinkingEnabled(): boolean {
  return getBool(HIDE_THINKING_SETTING_KEY);
}

export function setHideThinkingEnabled(enabled: boolean): void {
  set(HIDE_THINKING_SETTING_KEY, enabled === true);
}
