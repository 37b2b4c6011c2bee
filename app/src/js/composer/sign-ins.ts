/** Which agent CLIs are signed in, and so whose models the own subscription offers. */
import type { ModelAuthMap } from '../core/contracts/composer.ts';
import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';
import type { ProviderId } from '../core/records.ts';
import { withTimeout } from '../core/with-timeout.ts';

/** The helper only adds the plan's name; the list doesn't wait long for that. */
const ACCOUNT_STATUS_TIMEOUT_MS = 3000;

/** The bare word "login" isn't enough: the text of a check that timed out names the command `login status`. */
const SIGNED_OUT =
  /not (logged|signed) in|(logged|signed) out|(run|please) \S*\s?(log|sign) ?in|invalid api key|authentication_error|unauthorized|token (has )?expired/i;

const FAILED = 'failed';

/** `unclear`: the check failed for another reason than a missing sign-in, such as an overloaded service. */
type SignIn = 'in' | 'out' | 'unclear';

export interface SignIns {
  claude: SignIn;
  codex: SignIn;
  /** Answers that may name the ChatGPT plan; the last one counts most. */
  planSources: unknown[];
}

/** What is known before the CLIs have answered for the first time. */
export const UNKNOWN_SIGN_INS: SignIns = { claude: 'unclear', codex: 'unclear', planSources: [] };

async function attempt<Answer>(what: string, read: () => Promise<Answer> | undefined) {
  try {
    return await read();
  } catch (error) {
    console.warn(`Failed to fetch ${what} for models:`, error);
    return FAILED;
  }
}

function judge(
  status: { authenticated: boolean; testOutput: string | null } | typeof FAILED | undefined,
): SignIn {
  if (status === FAILED) return 'unclear';
  if (status?.authenticated) return 'in';
  const output = status?.testOutput?.trim();
  return output && !SIGNED_OUT.test(output) ? 'unclear' : 'out';
}

/** Changes nothing: its answer may be out of date when it comes. */
export async function readSignIns(hub: Hub): Promise<SignIns> {
  const claude = await attempt('Claude auth status', () => shellBridge()?.getClaudeCliStatus?.());
  const codex = await attempt('Codex auth status', () => shellBridge()?.getCodexCliStatus?.());
  const account = await attempt('Codex account status', () =>
    withTimeout(hub.setupFlow.getHelperSetup('/setup/codex-account/status'), ACCOUNT_STATUS_TIMEOUT_MS),
  );
  const isLinked = account !== FAILED && account?.success === true && account.found === true;
  return { claude: judge(claude), codex: judge(codex), planSources: isLinked ? [codex, account] : [codex] };
}

export function recordCodexPlan(hub: Hub, { codex, planSources }: SignIns): void {
  const found = planSources.map((source) => hub.updateCodexAccountPlanFromStatus(source));
  if (codex !== 'in' && !found.includes(true)) hub.clearCodexAccountPlan();
}

/** An unclear check doesn't take the provider in use away. */
export function toAuthMap(signIns: SignIns, providerInUse: ProviderId | null = null): ModelAuthMap {
  const counts = (provider: keyof ModelAuthMap) =>
    signIns[provider] === 'in' || (signIns[provider] === 'unclear' && provider === providerInUse);
  return { claude: counts('claude'), codex: counts('codex') };
}
