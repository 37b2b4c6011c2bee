/** Whether a provider's CLI is there and signed in: as the host sees it, and for Claude as the helper has tried it. */
import { accountOnScreen } from '../../core/accounts.ts';
import type { SetupFlowApi, SetupResult } from '../../core/contracts/setup.ts';
import type { ElementId } from '../../core/element-ids.ts';
import type { Hub } from '../../core/hub.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import type { ProviderId } from '../../core/records.ts';
import { withTimeout } from '../../core/with-timeout.ts';
import { byId, el } from '../../ui/dom.ts';
import { lacksRoute, orUnreachable } from '../helper-setup.ts';
import type { Say } from '../setup-controls.ts';

/** How long the probe may hold up the login terminal. */
export const CLAUDE_PROBE_WAIT_MS = 12_000;
/** How long the probe may take when it is all that the user waits for. It runs a real prompt. */
const CLAUDE_PROBE_LIMIT_MS = 60_000;
const POST_INSTALL_STATUS_TIMEOUT_MS = 4000;

export const SIGNING_OUT = 'Signing out of the linked ChatGPT account...';

export interface LoginStatus {
  installed: boolean;
  authenticated: boolean;
  testOutput?: string | null;
  accountEmail?: string | null;
  accountPlan?: string | null;
  authProbe?: SetupResult;
}

export interface ProbeOptions {
  say?: Say;
  timeoutMs?: number;
  signal?: AbortSignal;
}

type StatusSource = Pick<SetupFlowApi, 'getProviderStatus'>;

export function getProviderLabel(provider: ProviderId): string {
  return provider === 'codex' ? 'ChatGPT Codex' : 'Claude';
}

/** Rejects when the host's request fails. */
export async function readProviderStatus(
  flow: StatusSource,
  provider: ProviderId,
  askAnew = false,
): Promise<LoginStatus> {
  return (await flow.getProviderStatus(provider, askAnew)) ?? { installed: false, authenticated: false };
}

/** Nothing when the host takes long: an install doesn't wait for a CLI that hangs. */
export function readStatusAroundInstall(
  flow: StatusSource,
  provider: ProviderId,
): Promise<LoginStatus | undefined> {
  return withTimeout(readProviderStatus(flow, provider), POST_INSTALL_STATUS_TIMEOUT_MS);
}

/** Claude on the user's own subscription. */
export function isClaudeActionsProvider(hub: Hub, provider: ProviderId): boolean {
  return provider === 'claude' && !hub.isUseQuorvexCreditsEnabled();
}

/** Never rejects. */
export async function probeClaudeAuthForActionsMode(
  hub: Hub,
  { say, signal, timeoutMs = CLAUDE_PROBE_LIMIT_MS }: ProbeOptions,
): Promise<SetupResult> {
  say?.('Checking Claude login...');
  const question = {
    api_key: accountOnScreen(hub).key,
    claude_api_proxy_enabled: hub.isClaudeAPIProxyEnabled(),
  };
  const request = hub.setupFlow.postHelperSetup('/setup/claude-auth/check', question, { signal });
  const probe = await withTimeout(orUnreachable(request, 'Claude login check failed.'), timeoutMs);
  return probe ?? { success: false, timed_out: true };
}

/** The host only sees that credentials lie there; the probe finds out whether they work. */
export async function getVerifiedProviderAuthStatus(
  hub: Hub,
  provider: ProviderId,
  status: LoginStatus,
  options: ProbeOptions = {},
): Promise<LoginStatus> {
  if (!status.installed || !isClaudeActionsProvider(hub, provider)) return status;
  const authProbe = await probeClaudeAuthForActionsMode(hub, options);
  // The host's own answer is all there is with an older helper.
  if (lacksRoute(authProbe)) return status;
  return {
    ...status,
    installed: authProbe.installed !== false,
    authenticated: authProbe.authenticated === true,
    authProbe,
  };
}

/** A probe that got no answer, or no answer in time, says nothing about the login. */
export function isKnownSignedOut({ authProbe }: LoginStatus): boolean {
  return authProbe?.authenticated === false && authProbe.timed_out !== true;
}

function getClaudeAuthProbeError(probe: SetupResult | undefined): string {
  const error = readTrimmedText(probe?.error);
  if (error) return error;
  return probe?.timed_out === true
    ? 'Claude login check timed out. Please sign in again from the AI Providers Screen.'
    : 'Claude login is not valid yet. Please sign in again from the AI Providers Screen.';
}

export function describeAuthFailure(provider: ProviderId, { authProbe }: LoginStatus): string {
  return provider === 'claude'
    ? getClaudeAuthProbeError(authProbe)
    : 'Not authenticated yet. Please log in first.';
}

/** Gives what to tell the user when it failed, else nothing. */
export async function signOutOfCodex(flow: Pick<SetupFlowApi, 'postHelperSetup'>): Promise<string> {
  const result = await orUnreachable(flow.postHelperSetup('/setup/codex-logout'), 'Could not sign out.');
  if (result.success) return '';
  return lacksRoute(result)
    ? 'Signing out needs an updated Quorvex runtime. Restart the app to update, then try again.'
    : `Failed to sign out: ${result.error ?? 'Unknown error'}`;
}

export function renderLinkedAccountText(id: ElementId, email: unknown, plan: unknown): void {
  const planName = readTrimmedText(plan);
  byId(id).replaceChildren(
    el('span', { class: 'auth-linked-account-email' }, readTrimmedText(email) || 'ChatGPT account linked'),
    planName && ` · ChatGPT ${planName}`,
  );
}
