/** An account on Quorvex Credits needs no login of its own at a provider. */
import type { Hub } from '../core/hub.ts';
import type { ProviderId } from '../core/records.ts';
import { getBool, KEYS } from '../core/storage.ts';
import { getAccountPayloadManagedMode } from '../settings/balance.ts';
import { isOnboardingComplete } from './onboarding-flags.ts';

const ACCOUNT_REFRESH_TIMEOUT_MS = 3000;
/** Shorter where what this machine remembers can answer in the account's place. */
const ACCOUNT_REFRESH_WITH_PROOF_TIMEOUT_MS = 1200;

function hasLocalManagedCreditsContinuationProof(hub: Hub): boolean {
  const isSelected = hub.useQuorvexCredits || getBool(KEYS.useQuorvexCredits);
  const type = hub.accountCreditsBalance?.type;
  return isSelected && isOnboardingComplete() && (!type || type === 'managed_ai_credits');
}

/** Whether the account is on Quorvex Credits; null while it has not said so. */
export async function refreshAuthoritativeManagedCreditsState(
  hub: Hub,
  timeoutMs = ACCOUNT_REFRESH_TIMEOUT_MS,
): Promise<boolean | null> {
  try {
    await hub.settings.loadFromEdge({ timeoutMs, refreshManagedCredits: false });
  } catch (error) {
    console.warn('Failed to refresh account state for managed credits setup routing:', error);
  }
  return getAccountPayloadManagedMode(hub.latestAccountBalancePayload);
}

export async function shouldBypassProviderAuthForManagedCredits(
  hub: Hub,
  provider: ProviderId,
): Promise<boolean> {
  if (provider !== 'codex') return false;
  const hasProof = hasLocalManagedCreditsContinuationProof(hub);
  const timeoutMs = hasProof ? ACCOUNT_REFRESH_WITH_PROOF_TIMEOUT_MS : ACCOUNT_REFRESH_TIMEOUT_MS;
  return (await refreshAuthoritativeManagedCreditsState(hub, timeoutMs)) ?? hasProof;
}
