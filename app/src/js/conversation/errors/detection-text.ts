/** Texts of the helper and the providers' programs, made comparable, and what is recognised in them. */

// biome-ignore lint/suspicious/noControlCharactersInRegex: programs colour their messages
const ANSI_SEQUENCE = /\u001b\[[0-?]*[ -/]*[@-~]/g;

/** Some twenty detectors ask about each reply in a row, and a reply can be a megabyte long. */
let latest = { text: '', normalized: '' };

export function normalizeDetectionText(text: unknown): string {
  if (typeof text !== 'string') return '';
  if (text !== latest.text) {
    const plain = text.toLowerCase().replace(ANSI_SEQUENCE, ' ').replaceAll('\u2019', "'");
    latest = { text, normalized: plain.replace(/\s+/g, ' ').trim() };
  }
  return latest.normalized;
}

/** A phrase to contain, or a pattern to match. */
type Sign = string | RegExp;

function shows(text: string, ...signs: readonly Sign[]): boolean {
  const normalized = normalizeDetectionText(text);
  return signs.some((sign) => (typeof sign === 'string' ? normalized.includes(sign) : sign.test(normalized)));
}

const UNAUTHORIZED = /\b401\b/;
const SOURCE_TAG = /^\[from [^\]]*\] */;

const withoutSourceTag = (text: string) => normalizeDetectionText(text).replace(SOURCE_TAG, '');

const PROVIDER_ERROR_OPENINGS = [
  'error',
  'failed to',
  'fatal',
  'api error',
  'stream error',
  'unexpected status',
  'codex cli',
  'codex app-server failed',
  'your access token could not be refreshed',
  'claude is signed out',
  'no conversation found with session id',
  'not logged in',
  'invalid api key',
  'refresh_token_reused',
  'refresh token (?:has expired|expired|was already used|is invalid|revoked)',
];
const PROVIDER_ERROR_OPENING = new RegExp(`^(?:${PROVIDER_ERROR_OPENINGS.join('|')})\\b`);

/** Asked of a reply before a loose phrase in it counts: an agent may well write about tokens and limits. */
export function startsLikeProviderError(text: string): boolean {
  return PROVIDER_ERROR_OPENING.test(withoutSourceTag(text));
}

export function isCompactionWorkingHint(label: string, detail: string): boolean {
  const about = normalizeDetectionText(detail);
  return (
    normalizeDetectionText(label).startsWith('compact') && (about === '' || about.includes('conversation'))
  );
}

// ---- programs and sessions

export function isClaudeMissingSessionMessage(text: string): boolean {
  return shows(
    text,
    'no conversation found with session id',
    'failed to resume session',
    'unable to load transcript',
  );
}

export function isClaudeCliCrash(text: string): boolean {
  return shows(text, /crashing on launch \(exit status 0xc0[0-9a-f]+\)/);
}

export function isCodexCliMissingError(text: string): boolean {
  return shows(text, 'codex cli not found', 'missing optional dependency @openai/codex', 'reinstall codex:');
}

export function isStalePlanModeResponseError(text: string): boolean {
  return shows(text, 'no pending plan mode tool call to respond');
}

/** What may follow the words of a failure. A reply about the user's game goes on with where, when or why. */
const END_OF_COMPLAINT = '(?:$| ?[.!:;,·|(-]| and | for )';

const ROUTE_FAILURES = [
  'economy_route_failed',
  'economy routing is having trouble with this request',
  'standard is having trouble with this request',
];
const ROUTE_UNAVAILABLE = /(?:economy|standard) is temporarily unavailable/;
const ROUTE_UNAVAILABLE_SENTENCE = new RegExp(
  `^\\W*(?:quorvex )?${ROUTE_UNAVAILABLE.source}${END_OF_COMPLAINT}`,
);

export function isQuorvexEconomyRouteFailedMessage(text: string): boolean {
  return shows(text, ...ROUTE_FAILURES, ROUTE_UNAVAILABLE);
}

/** Whether a reply says that the route failed. It may as well be about the economy or the shop of the user's game. */
export function isRouteFailureReply(text: string): boolean {
  return (
    shows(text, ...ROUTE_FAILURES) ||
    ROUTE_UNAVAILABLE_SENTENCE.test(withoutSourceTag(text)) ||
    (startsLikeProviderError(text) && shows(text, ROUTE_UNAVAILABLE))
  );
}

const DEGENERATION_RETRY_MARKER = 'agent_loop_degenerated';
const OLDER_DEGENERATION_WORDING = 'got stuck repeating the same action';
const OLDER_DEGENERATION_SENTENCE = new RegExp(
  `^(?:(?:the )?(?:model|agent|assistant|quorvex) )?${OLDER_DEGENERATION_WORDING}${END_OF_COMPLAINT}`,
);

/**
 * Whether a reply says that the model was stopped for repeating itself. It may as well be about the AI of an NPC.
 */
export function isDegenerationStopMessage(text: string): boolean {
  return (
    shows(text, DEGENERATION_RETRY_MARKER) ||
    OLDER_DEGENERATION_SENTENCE.test(withoutSourceTag(text)) ||
    (startsLikeProviderError(text) && shows(text, OLDER_DEGENERATION_WORDING))
  );
}

// ---- sign-ins

export function hasRefreshTokenPhrase(text: string): boolean {
  return shows(text, 'refresh token');
}

export function isClaudeLoginRequiredMessage(text: string): boolean {
  return (
    (shows(text, 'not logged in') && shows(text, 'please run /login')) ||
    (shows(text, '/login isn') && shows(text, 'available in this environment')) ||
    shows(
      text,
      'claude is signed out or its login has expired',
      'oauth access token has expired',
      're-authenticate to continue',
    )
  );
}

export function isInvalidAuthenticationCredentialsError(text: string): boolean {
  return (
    shows(text, UNAUTHORIZED) &&
    shows(text, 'failed to authenticate', 'authentication_error', 'authentication error') &&
    shows(text, 'invalid authentication credentials', 'invalid credentials')
  );
}

export function isExpiredClaudeOAuthError(text: string): boolean {
  if (shows(text, 'oauth session expired') && shows(text, 'could not be refreshed')) return true;
  if (shows(text, /\b403\b/) && shows(text, 'unable to verify organization membership')) return true;
  if (!shows(text, /failed to authenticate\. *api error:? *401/)) return false;
  return (
    shows(
      text,
      /oauth token has expired\. *please obtain a new token or refresh your existing token/,
      'socket connection was closed unexpectedly',
    ) ||
    (shows(text, /^\[from claude code\]/) && isInvalidAuthenticationCredentialsError(text))
  );
}

function isCodexReauthRequiredMessage(text: string): boolean {
  return (
    shows(
      text,
      'codex_auth_expired',
      'access token could not be refreshed',
      'logged out or signed in to another account',
      /\brefresh_token_(?:reused|expired|invalidated|revoked)\b/,
      /refresh token (?:has expired|expired|was already used|is invalid|was revoked|revoked)/,
    ) ||
    (shows(text, 'sign in again') && shows(text, 'token', 'logged out', 'chatgpt', 'codex'))
  );
}

export function isCodexAuthError(text: string): boolean {
  // The 401 of a tool or of a game's own request says nothing about the user's sign-in.
  const isOwnConnectionRefused =
    shows(text, UNAUTHORIZED) &&
    shows(text, 'authenticate', 'authentication', 'credential', /unauthori[sz]ed/) &&
    shows(text, /\b401 unauthori[sz]ed\b/, 'unexpected status 401', 'api.openai.com', 'chatgpt.com');
  return (
    isOwnConnectionRefused ||
    isCodexReauthRequiredMessage(text) ||
    shows(
      text,
      'codex cli installed but not logged in',
      'run: codex login',
      'invalid authentication credentials',
      'authentication failed',
      'token_invalidated',
    )
  );
}

// ---- plans and limits

export function isCodexPlanRestrictedModelError(text: string): boolean {
  return shows(
    text,
    'model is not supported when using codex with a chatgpt account',
    "isn't available in codex when you're signed in with a chatgpt account",
    "is not available in codex when you're signed in with a chatgpt account",
  );
}

const UNRESTRICTED_SUBAGENT_MODELS = ['auto', 'gpt-5.6-terra', 'gpt-5.4-mini', 'gpt-5.2-codex'];

/** Whether the model that the plan lacks is the playtest subagent's rather than the chat's. */
export function isCodexPlaytestSubagentPlanRestrictedError(text: string, preference: string): boolean {
  if (!preference || UNRESTRICTED_SUBAGENT_MODELS.includes(preference)) return false;
  const spokenName = preference.replace('codex-spark', 'spark').replaceAll('-', ' ');
  return isCodexPlanRestrictedModelError(text) && shows(text, preference, spokenName);
}

export function isClaudeOpus1MRateLimitMessage(text: string): boolean {
  return shows(text, 'rate limit reached');
}

const RATE_LIMIT_SENTENCE = new RegExp(`^rate limit reached${END_OF_COMPLAINT}`);

/** Whether a reply says that the provider's rate limit is reached. It may as well be about that of a DataStore. */
export function isRateLimitReply(text: string): boolean {
  return (
    RATE_LIMIT_SENTENCE.test(withoutSourceTag(text)) ||
    (startsLikeProviderError(text) && isClaudeOpus1MRateLimitMessage(text))
  );
}

const LOW_BALANCE = 'credits? balance is too low';
const SPENT_CREDITS = [
  'insufficient credits',
  'insufficient_credits',
  'not enough credits',
  'out of credits',
  'credits exhausted',
  'credit limit(?: reached| exceeded)?',
  'payment required',
  "you've hit your limit",
  'you have hit your limit',
  'no credits remaining',
].join('|');
const CREDIT_LIMIT = new RegExp(`${LOW_BALANCE}|${SPENT_CREDITS}`);
const STATUS_402 = /\b(?:api +error|http(?: *(?:error|status))?|status(?: *code)?) *[:=]? *402\b/;

export function isCreditLimitMessage(text: string): boolean {
  return shows(text, CREDIT_LIMIT, STATUS_402);
}

const PROTOCOL_OPENING =
  /^(?:api +error\b|http(?:\/[\d.]+)?\s|status(?: code)? *[:=]? *402\b|402 +payment required\b)/;
/** Where the complaint's sentence goes on, this is about the user's account and not about the shop of a game. */
const ACCOUNT_ADVICE = `[:;,] .*\\b(?:please|try again|upgrade|resets?|top up|billing|subscription|claude|anthropic)\\b`;
const CREDIT_LIMIT_SENTENCE = new RegExp(
  `^(?:(?:your )?${LOW_BALANCE}\\b|(?:${SPENT_CREDITS})(?:[.!:;, ]*(?:$|[·|])|[.!] |${ACCOUNT_ADVICE}))`,
);

/** Games have shops: only a reply that opens with the complaint is one. */
export function isClaudeCreditLimitAssistantMessage(text: string): boolean {
  if (!isCreditLimitMessage(text)) return false;
  const opening = normalizeDetectionText(text)
    .replace(/^\[from claude code\] */, '')
    .replace(/^error: */, '');
  return PROTOCOL_OPENING.test(opening) || (!/```|~~~/.test(text) && CREDIT_LIMIT_SENTENCE.test(opening));
}
