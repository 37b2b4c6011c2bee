/**
 * The ChatGPT account that the Codex CLI is signed in with, for display: the claims of its tokens are read, their
 * signatures are not checked, and the tokens go nowhere.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CodexCliStatus } from '../../src/js/core/bridge.ts';
import { errorMessage, isMissingPath } from '../../src/js/core/errors.ts';
import { asRecord, isRecord, parseJson } from '../../src/js/core/outside-values.ts';
import { parsePrivateJson } from '../system/private-json.ts';
import { getCodexHomes } from './codex-homes.ts';

export type CodexAccount = Pick<
  CodexCliStatus,
  'accountPlanRaw' | 'accountPlan' | 'accountEmail' | 'accountId' | 'authPath' | 'lastRefresh'
>;

export const NO_ACCOUNT: Readonly<CodexAccount> = Object.freeze({
  accountPlanRaw: null,
  accountPlan: null,
  accountEmail: null,
  accountId: null,
  authPath: null,
  lastRefresh: null,
});

const PLAN_NAMES: ReadonlyMap<string, string> = new Map([
  ['free', 'Free'],
  ['go', 'Go'],
  ['plus', 'Plus'],
  ['pro', 'Pro'],
  ['prolite', 'Pro Lite'],
  ['team', 'Team'],
  ['self_serve_business_usage_based', 'Self Serve Business Usage Based'],
  ['business', 'Business'],
  ['enterprise_cbp_usage_based', 'Enterprise CBP Usage Based'],
  ['enterprise', 'Enterprise'],
  ['hc', 'Enterprise'],
  ['education', 'Edu'],
  ['edu', 'Edu'],
]);

type Fields = Record<string, unknown>;

function firstText(...values: unknown[]): string | null {
  return values.find((value): value is string => typeof value === 'string' && value !== '') ?? null;
}

export async function readCodexAccountInfo(): Promise<CodexAccount> {
  for (const home of getCodexHomes()) {
    const authPath = join(home, 'auth.json');
    try {
      const auth = parsePrivateJson(await readFile(authPath, 'utf8'));
      if (!isRecord(auth) || !isRecord(auth.tokens)) continue;
      return { ...describeAccount(auth.tokens), authPath, lastRefresh: firstText(auth.last_refresh) };
    } catch (error) {
      if (!isMissingPath(error)) console.warn('Failed to read Codex auth account info:', errorMessage(error));
    }
  }
  return NO_ACCOUNT;
}

function describeAccount(tokens: Fields): Omit<CodexAccount, 'authPath' | 'lastRefresh'> {
  const idClaims = decodeJwtPayload(tokens.id_token);
  const accessClaims = decodeJwtPayload(tokens.access_token);
  const claimsNamed = (name: string) => [idClaims[name], accessClaims[name]].find(isRecord) ?? {};
  const auth = claimsNamed('https://api.openai.com/auth');
  const profile = claimsNamed('https://api.openai.com/profile');
  const plan = firstText(auth.chatgpt_plan_type)?.trim().toLowerCase() || null;
  return {
    accountPlanRaw: plan,
    accountPlan: getCodexPlanDisplayName(plan),
    accountEmail: firstText(profile.email, idClaims.email, accessClaims.email),
    accountId: firstText(tokens.account_id, auth.chatgpt_account_id),
  };
}

/** Empty for a token of another kind. */
function decodeJwtPayload(token: unknown): Fields {
  const payload = typeof token === 'string' ? token.split('.')[1] : undefined;
  return asRecord(parseJson(Buffer.from(payload ?? '', 'base64url').toString('utf8')));
}

/** A plan that is newer than this list keeps its own name. */
function getCodexPlanDisplayName(plan: string | null): string | null {
  return PLAN_NAMES.get(plan ?? '') ?? plan;
}
