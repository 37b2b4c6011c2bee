/**
 * The helper's setup routes, which install, repair and sign in what the agent needs. A rejected request means that the
 * helper is out of reach, status 404 or 405 that it is older than the route; any other failure is its own word, and
 * nobody does the work in its place.
 */

import type { Result } from '../core/bridge.ts';
import type { SetupRequestOptions, SetupResult } from '../core/contracts/setup.ts';
import { errorMessageOr } from '../core/errors.ts';
import { readEvents } from '../core/event-stream.ts';
import { asRecord, isRecord, parseJson, readText } from '../core/outside-values.ts';
import { shellBridge } from '../core/platform.ts';
import { wsUrlToHttpBase } from '../core/urls.ts';
import { localApiFetch } from '../link/local-api-auth.ts';

const STREAM_BROKE_OFF =
  'The local server connection closed before the Claude Code reinstall finished. Please try again.';
const NO_STREAM =
  'Claude Code reinstall started, but the local server did not provide a readable progress stream.';

/** Questions are asked again and again, and six unanswered ones hold every connection that could save a chat. */
const QUESTION_TIMEOUT_MS = 15_000;

/** An install may take any time on a slow line, but one that tells nothing for so long hangs. */
const INSTALL_SILENCE_LIMIT_MS = 10 * 60_000;
const INSTALL_HANGS =
  'The installation made no progress for 10 minutes. Check your connection and try again.';

/** Computed for every request: the first ones come before the hub knows the address. */
export async function getHelperHttpBase(wsUrl: string | null): Promise<string> {
  return wsUrlToHttpBase(wsUrl || (await shellBridge()?.getWsUrl()));
}

export async function askHelper(wsUrl: string | null, path: string): Promise<Response> {
  const address = `${await getHelperHttpBase(wsUrl)}${path}`;
  return localApiFetch(address, { cache: 'no-store', signal: AbortSignal.timeout(QUESTION_TIMEOUT_MS) });
}

export async function getHelperSetup(wsUrl: string | null, path: string): Promise<SetupResult> {
  return readResult(await askHelper(wsUrl, path));
}

/** A request for progress is taken back when none comes any more. */
export async function postHelperSetup(
  wsUrl: string | null,
  path: string,
  body?: object,
  options: SetupRequestOptions = {},
): Promise<SetupResult> {
  const { onProgress, signal } = options;
  if (!onProgress) return post(wsUrl, path, body, options);
  const silence = new AbortController();
  const hangs = new Promise<SetupResult>((resolve) => {
    silence.signal.onabort = () => resolve({ success: false, timedOut: true, error: INSTALL_HANGS });
  });
  const startTimer = () => setTimeout(() => silence.abort(), INSTALL_SILENCE_LIMIT_MS);
  let timer = startTimer();
  const request = post(wsUrl, path, body, {
    ...options,
    signal: signal ? AbortSignal.any([signal, silence.signal]) : silence.signal,
    onProgress(progress) {
      clearTimeout(timer);
      timer = startTimer();
      onProgress(progress);
    },
  });
  return Promise.race([hangs, request]).finally(() => clearTimeout(timer));
}

async function post(
  wsUrl: string | null,
  path: string,
  body: object | undefined,
  { signal, onProgress, streamClosedError = STREAM_BROKE_OFF }: SetupRequestOptions,
): Promise<SetupResult> {
  const headers = new Headers();
  if (onProgress) headers.set('Accept', 'text/event-stream');
  if (body !== undefined) headers.set('Content-Type', 'application/json');
  const response = await localApiFetch(`${await getHelperHttpBase(wsUrl)}${path}`, {
    method: 'POST',
    cache: 'no-store',
    headers,
    body: body === undefined ? undefined : JSON.stringify(body),
    signal,
  });
  const isStream = response.headers.get('content-type')?.toLowerCase().includes('text/event-stream');
  return isStream
    ? readHelperSetupEventStream(response, onProgress, streamClosedError)
    : readResult(response);
}

/** Never rejects: a request without an answer is a failure with `unreachable`. */
export async function orUnreachable(
  request: Promise<SetupResult>,
  silentFailure: string,
): Promise<SetupResult> {
  try {
    return await request;
  } catch (error) {
    return { success: false, unreachable: true, error: errorMessageOr(error, silentFailure) };
  }
}

/** Whether the helper is older than the route that was asked for. */
export function lacksRoute({ httpStatus, error }: SetupResult): boolean {
  return httpStatus === 404 || httpStatus === 405 || /^Request failed \(40[45]\)$/.test(error ?? '');
}

/** Has the host do a job, as a rule in an older helper's place. Never rejects. */
export async function askHost(
  job: () => Promise<Result> | undefined,
  silentFailure: string,
): Promise<SetupResult> {
  try {
    const result = await job();
    return result?.success ? result : { success: false, error: result?.error || silentFailure };
  } catch (error) {
    return { success: false, error: errorMessageOr(error, silentFailure) };
  }
}

function asResult(fields: Readonly<Record<string, unknown>>): SetupResult {
  const { error, version, inProgress, ...others } = fields;
  return {
    ...others,
    success: fields.success === true,
    ...(typeof error === 'string' && error && { error }),
    ...(typeof version === 'string' && version && { version }),
    ...(typeof inProgress === 'boolean' && { inProgress }),
  };
}

async function readResult(response: Response): Promise<SetupResult> {
  // A body that breaks off is an empty one: the helper has answered, and may be at work.
  const body = parseJson(await response.text().catch(() => ''));
  const result = asResult(asRecord(body));
  if (response.ok) return result;
  const { status } = response;
  return {
    ...result,
    success: false,
    httpStatus: status,
    error: result.error ?? `Request failed (${status})`,
  };
}

/** The last `result` or `error` event counts, also when the connection breaks after it. Never rejects. */
export async function readHelperSetupEventStream(
  { body }: Response,
  onProgress: SetupRequestOptions['onProgress'],
  streamClosedError = STREAM_BROKE_OFF,
): Promise<SetupResult> {
  if (!body) return { success: false, error: NO_STREAM };
  let result: SetupResult = { success: false, streamFailed: true, error: streamClosedError };
  try {
    for await (const { type, data } of readEvents(body)) {
      if (!data) continue;
      const value = parseJson(data);
      if (type === 'progress' && value) onProgress?.(value);
      if (type === 'result') result = isRecord(value) ? asResult(value) : { success: false, error: data };
      if (type === 'error') {
        const message = readText(asRecord(value).error);
        result = { success: false, error: message || data };
      }
    }
  } catch (error) {
    console.warn('[setup] The progress stream broke off:', error);
  }
  return result;
}
