/** Which steps of the first run are behind the user. A step that a reload interrupts has no flag and shows again. */
import { getRaw, KEYS, set } from '../core/storage.ts';

export type AdvancedInputOutcome = 'auto_enabled' | 'completed' | 'skipped';

const ANNOUNCEMENTS = [
  KEYS.astraAnnouncementShown,
  KEYS.gpt55AnnouncementShown,
  KEYS.opus48AnnouncementShown,
  KEYS.fable5AnnouncementShown,
  KEYS.opus5AnnouncementShown,
  KEYS.fable51AnnouncementShown,
];

declare global {
  /** Set by the host's preload in a development launch that brings an account key. */
  var quorvexSkipsFirstRun: unknown;
}

export function isOnboardingComplete(): boolean {
  return getRaw(KEYS.onboardingComplete) === '1';
}

/** Models that were current when a user joined are no news to them. */
export function completeOnboarding(): void {
  if (!isOnboardingComplete()) for (const key of ANNOUNCEMENTS) set(key, true);
  set(KEYS.opus47AnnouncementShown, true);
  set(KEYS.onboardingComplete, '1');
}

export function hasCompletedPluginSetup(): boolean {
  return Boolean(getRaw(KEYS.pluginSetupSeen));
}

export function shouldShowPluginSetup(): boolean {
  return !isOnboardingComplete() && !hasCompletedPluginSetup();
}

export function getAdvancedInputPreference(): string {
  return getRaw(KEYS.advancedInputSetupSeen) ?? '';
}

export function hasAdvancedInputPreference(): boolean {
  return getAdvancedInputPreference() !== '';
}

export function isAdvancedInputCompleted(): boolean {
  return ['completed', 'auto_enabled'].includes(getAdvancedInputPreference());
}

export function recordAdvancedInput(outcome: AdvancedInputOutcome): void {
  set(KEYS.advancedInputSetupSeen, outcome);
}

export function skipFirstRunInDevelopment(): void {
  if (globalThis.quorvexSkipsFirstRun !== true || isOnboardingComplete()) return;
  recordAdvancedInput('auto_enabled');
  completeOnboarding();
}
