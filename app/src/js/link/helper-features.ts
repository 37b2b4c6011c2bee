/** What the connected helper can do, by its own word. One without the list can do none of it. */

import { askAgain } from '../core/ask-again.ts';
import { errorMessage } from '../core/errors.ts';
import { asRecord, readList, readTrimmedText } from '../core/outside-values.ts';
import { wsUrlToHttpOrigin } from '../core/urls.ts';
import { localApiFetch } from './local-api-auth.ts';

/** The `/health` fields that list features. */
const FEATURE_KEYS = ['features'] as const;
const FEATURES_TIMEOUT_MS = 4000;

export interface FeatureOptions {
  fetchImpl?: typeof localApiFetch;
  timeoutMs?: number;
}

export function parseHelperFeatures(health: unknown): Set<string> {
  const names = FEATURE_KEYS.flatMap((key) => readList(asRecord(health)[key])).map(readTrimmedText);
  return new Set(names.filter(Boolean));
}

/** Never rejects: a helper that can't be asked has no features until the next connection. */
export async function fetchHelperFeatures(
  wsUrl: string | null,
  { fetchImpl = localApiFetch, timeoutMs = FEATURES_TIMEOUT_MS }: FeatureOptions = {},
): Promise<Set<string>> {
  const origin = wsUrlToHttpOrigin(wsUrl);
  if (!origin) return new Set();
  async function ask(): Promise<Set<string> | null> {
    try {
      const response = await fetchImpl(`${origin}/health`, {
        cache: 'no-store',
        signal: AbortSignal.timeout(timeoutMs),
      });
      if (response.status >= 500) return null;
      return response.ok ? parseHelperFeatures(await response.json()) : new Set();
    } catch (error) {
      console.warn('[HELPER-FEATURES] Could not read helper features:', errorMessage(error));
      return null;
    }
  }
  return (await askAgain(ask)) ?? new Set();
}
