/** One request to GitHub, without signing in, and what the user is told when it fails. */

import { readRecord, toFiniteNumber } from '../../core/outside-values.ts';

const REQUEST_TIMEOUT_MS = 30_000;

const UNREACHABLE =
  "Couldn't reach GitHub from here. On GitHub, use Code → Download ZIP and import that file instead.";
const RATE_LIMITED =
  'GitHub allows 60 requests an hour without signing in and that limit has been reached from this network.';

export type GitHubErrorCode =
  'unsupported' | 'network' | 'rate_limit' | 'not_found' | 'bad_response' | 'no_skills';

/** The error's message is shown to the user as it is. */
export class GitHubImportError extends Error {
  constructor(
    readonly code: GitHubErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

export function unexpectedAnswer(): GitHubImportError {
  return new GitHubImportError('bad_response', 'GitHub sent something unexpected. Try again in a moment.');
}

function whenToRetry(headers: Headers): string {
  const resetSeconds = toFiniteNumber(headers.get('x-ratelimit-reset'));
  if (!resetSeconds) return 'Try again in a little while.';
  const time = new Date(resetSeconds * 1000).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' });
  return `Try again after ${time}.`;
}

function refusalOf({ status, headers }: Response): GitHubImportError {
  if (status === 429 || (status === 403 && headers.get('x-ratelimit-remaining') === '0')) {
    return new GitHubImportError('rate_limit', `${RATE_LIMITED} ${whenToRetry(headers)}`);
  }
  if (status === 403) {
    return new GitHubImportError(
      'not_found',
      "GitHub wouldn't share that. Check the link, and that the repo is public.",
    );
  }
  if (status === 404) {
    return new GitHubImportError(
      'not_found',
      "GitHub can't find that. Check the link, and that the repo is public.",
    );
  }
  return new GitHubImportError(
    'bad_response',
    `GitHub answered with an error (${status}). Try again in a moment.`,
  );
}

function failAsUnreachable(cause: unknown): never {
  throw new GitHubImportError('network', UNREACHABLE, { cause });
}

export async function request(fetchImpl: typeof fetch, url: string, accept = 'text/plain'): Promise<string> {
  const response = await fetchImpl(url, {
    headers: { Accept: accept },
    credentials: 'omit',
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  }).catch(failAsUnreachable);
  if (!response.ok) throw refusalOf(response);
  return response.text().catch(failAsUnreachable);
}

export async function requestRecord(fetchImpl: typeof fetch, url: string): Promise<Record<string, unknown>> {
  const record = readRecord(await request(fetchImpl, url, 'application/vnd.github+json'));
  if (!record) throw unexpectedAnswer();
  return record;
}
