/**
 * Shows the local helper that a request comes from the page. The helper leaves a token in the user-data folder; it goes
 * with every request and socket to this machine, and to no other address. Helpers without it are served just the same.
 */
import { asRecord, parseJson } from '../core/outside-values.ts';
import { type OfferedBridge, pathBelow, shellBridge } from '../core/platform.ts';
import { withTimeout } from '../core/with-timeout.ts';

export const LOCAL_API_TOKEN_HEADER = 'X-Quorvex-Local-Token';
export const LOCAL_API_TOKEN_FILE = 'local-api-token-v1';
export const LOCAL_API_PROTOCOL = 'quorvex.v1';
export const LOCAL_API_AUTH_PROTOCOL_PREFIX = 'quorvex.auth.';

/** A missing token file is looked for again after this time, not at every request. */
const TOKEN_MISS_MS = 1000;
const CAPABILITY_CACHE_MS = 1000;
const DEFAULT_WAIT_MS = 500;
/** A busy helper may need seconds for its report, and a socket without it would be refused. */
const REPORT_WAIT_MS = 5000;

/** What a request to the helper takes of the host. */
export type TokenBridge = Partial<Pick<OfferedBridge, 'getUserDataPath' | 'readFile' | 'getWsUrl'>>;

export interface WaitOptions {
  /** 0 waits without limit. */
  timeoutMs?: number;
}

export interface TokenOptions extends WaitOptions {
  /** Stands in for the page's own bridge. */
  bridge?: TokenBridge;
}

export interface LocalFetchOptions extends TokenOptions {
  fetchImpl?: typeof fetch;
}

let cachedToken = '';
let tokenRead: Promise<string> | null = null;
let lastMissAt = 0;
const localAuthByOrigin = new Map<string, { supported: boolean; checkedAt: number }>();

/** Empty when there is none yet; never rejects. A read that outlasts the wait serves later callers. */
export async function getLocalAPIToken(options: TokenOptions = {}): Promise<string> {
  if (cachedToken) return cachedToken;
  if (!tokenRead) {
    if (Date.now() - lastMissAt < TOKEN_MISS_MS) return '';
    tokenRead = readToken(options.bridge ?? shellBridge()).then((token) => {
      cachedToken = token;
      if (!token) lastMissAt = Date.now();
      tokenRead = null;
      return token;
    });
  }
  return (await waitFor(tokenRead, options.timeoutMs)) ?? '';
}

/** A request that carries the token when it goes to this machine. */
export async function localApiFetch(
  input: string | URL | Request,
  init?: RequestInit,
  options: LocalFetchOptions = {},
): Promise<Response> {
  const request = options.fetchImpl ?? fetch;
  const isRequest = input instanceof Request;
  if (!isLocalAddress(isRequest ? input.url : input)) return request(input, init);
  await requireHelper(options.bridge);
  const token = await getLocalAPIToken(options);
  if (!token) return request(input, init);

  const headers = new Headers(init?.headers ?? (isRequest ? input.headers : undefined));
  headers.set(LOCAL_API_TOKEN_HEADER, token);
  return request(input, { ...init, headers });
}

/**
 * Empty for a helper that doesn't know local authentication: it would refuse subprotocols. Rejects when the helper keeps
 * silent, since only an answer can say that.
 */
export async function getLocalAPIWebSocketProtocols(
  url: string,
  options: WaitOptions = {},
): Promise<string[]> {
  if (!isLocalAddress(url) || !(await understandsLocalAuth(url, options.timeoutMs))) return [];
  const token = await getLocalAPIToken({ timeoutMs: options.timeoutMs });
  return token ? [LOCAL_API_PROTOCOL, `${LOCAL_API_AUTH_PROTOCOL_PREFIX}${token}`] : [];
}

export async function createLocalAPIWebSocket(url: string, options?: WaitOptions): Promise<WebSocket> {
  await requireHelper();
  const protocols = await getLocalAPIWebSocketProtocols(url, options);
  return protocols.length > 0 ? new WebSocket(url, protocols) : new WebSocket(url);
}

/**
 * While the helper is away, another user's program may take its port, and would be handed the token and the account key.
 * The host names the address only while its own helper is there.
 */
async function requireHelper(bridge: TokenBridge | undefined = shellBridge()): Promise<void> {
  if ((await bridge?.getWsUrl?.()) === '') throw new Error('The helper is not running');
}

function isLocalAddress(address: string | URL): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return /^(https?|wss?):$/.test(protocol) && (hostname === 'localhost' || hostname === '127.0.0.1');
}

async function readToken(bridge: TokenBridge | undefined): Promise<string> {
  try {
    const path = pathBelow(await bridge?.getUserDataPath?.(), LOCAL_API_TOKEN_FILE);
    if (!path) return '';
    const file = await bridge?.readFile?.(path);
    const token = file?.success ? file.content.trim() : '';
    return /^[0-9a-f]{64}$/i.test(token) ? token : '';
  } catch {
    // A host that can't read the file is a helper without a token to the callers, who go on without one.
    return '';
  }
}

async function understandsLocalAuth(socketUrl: string, timeoutMs = REPORT_WAIT_MS): Promise<boolean> {
  const health = new URL(socketUrl);
  if (!/^wss?:$/.test(health.protocol)) return false;
  health.protocol = health.protocol === 'wss:' ? 'https:' : 'http:';
  health.pathname = '/health';
  health.search = '';
  health.hash = '';

  const known = localAuthByOrigin.get(health.origin);
  if (known && Date.now() - known.checkedAt < CAPABILITY_CACHE_MS) return known.supported;
  const report = await waitFor(readHealth(health), timeoutMs);
  if (report === undefined) throw new Error('The helper does not answer');
  // Out of reach: the socket itself will tell.
  if (report === null) return false;
  const supported = Number(asRecord(report.content).local_auth_version) >= 1;
  localAuthByOrigin.set(health.origin, { supported, checkedAt: Date.now() });
  return supported;
}

/** Null when nobody answers at the address. */
async function readHealth(health: URL): Promise<{ content: unknown } | null> {
  try {
    const response = await fetch(health, { cache: 'no-store' });
    return { content: response.ok ? parseJson(await response.text()) : null };
  } catch {
    return null;
  }
}

function waitFor<T>(work: Promise<T>, timeoutMs = DEFAULT_WAIT_MS): Promise<T | undefined> {
  return Number.isFinite(timeoutMs) && timeoutMs > 0 ? withTimeout(work, timeoutMs) : work;
}
