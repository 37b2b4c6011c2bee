/** How the providers' own error texts are rewritten for the user. */
import { CLAUDE_USAGE_URL } from '../../models/status-pages.ts';
import { normalizeDetectionText } from './detection-text.ts';

const CLAUDE_AUTH_ERROR_PREFIX = '[From Claude Code]';
const CODEX_AUTH_ERROR_PREFIX = '[From Codex]';
const CLAUDE_USAGE_SUFFIX = `Check usage at ${CLAUDE_USAGE_URL}`;
const CLAUDE_CREDIT_USAGE_SUFFIX = `check your usage at ${CLAUDE_USAGE_URL}`;
/**
 * A match is one whole line that opens with a dash, such as "- Resets 3:30 pm". Once tagged, the
 * line no longer begins with that dash, so a second pass leaves it alone.
 */
const CLAUDE_RESET_LINE_PATTERN = /^([ \t]*)(- *Resets +\d{1,2}(?::\d{2})? *[ap]m\b.*)$/gim;

/**
 * Empty text stays empty instead of turning into a bare tag, and text that already has the prefix
 * comes back unchanged.
 */
function ensurePrefix(prefix: string, text: string): string {
  return !text || text.startsWith(prefix) ? text : `${prefix} ${text}`;
}

export const ensureClaudeAuthErrorPrefix = (text: string) => ensurePrefix(CLAUDE_AUTH_ERROR_PREFIX, text);
export const ensureCodexAuthErrorPrefix = (text: string) => ensurePrefix(CODEX_AUTH_ERROR_PREFIX, text);

export function formatClaudeCreditLimitMessage(text: string): string {
  // Empty text gets no prefix from the helper, so the fallback supplies the tag for the usage hint
  // to follow.
  const tagged = ensureClaudeAuthErrorPrefix(text) || CLAUDE_AUTH_ERROR_PREFIX;
  const hasSuffix = normalizeDetectionText(text).includes(CLAUDE_CREDIT_USAGE_SUFFIX);
  return hasSuffix ? tagged : `${tagged} ${CLAUDE_CREDIT_USAGE_SUFFIX}`;
}

/** Says whose limit it is that resets, and where to look it up. The daily chest of a game resets too. */
export function tagClaudeUsageResetLine(text: string): string {
  if (!/limit|usage/i.test(text)) return text;
  return text.replace(CLAUDE_RESET_LINE_PATTERN, (_, indent: string, line: string) => {
    const suffix = line.includes(CLAUDE_USAGE_SUFFIX) ? '' : ` ${CLAUDE_USAGE_SUFFIX}`;
    return `${indent}${ensureClaudeAuthErrorPrefix(line)}${suffix}`;
  });
}

export function sanitizeCodexPlanRestrictedMessage(text: string): string {
  // The quotes go with the name: "'gpt-5.4' isn't available" becomes "this model isn't available".
  // 'gpt-5.4-mini' stays, because the closing quote must follow the version directly.
  return text.replace(
    /['"`]gpt-5\.6-(?:sol|terra|luna)['"`]|(['"`])gpt-5\.(?:5|4|3 codex)\1/gi,
    'this model',
  );
}

const COLOURS = String.raw`(?:\u001b\[[\d;]*m *)*`;
const LOG_LEVEL = '(?:ERROR|WARN|INFO|DEBUG|TRACE)';
const MODULE_PATH = String.raw`\w+(?:::\w+)+\b`;
const TIME_STAMP = String.raw`\d{4}-\d{2}-\d{2}T[\d:.]+Z?`;
/**
 * The bracket must open with a time stamp and level, or with a module path: "(ERROR core::client"
 * matches, "(exit code 1)" doesn't.
 */
const DEBUG_TAIL = new RegExp(
  String.raw`\(\s*${COLOURS}(?:${TIME_STAMP}${COLOURS}\s*${COLOURS}${LOG_LEVEL}\b|(?:${LOG_LEVEL}${COLOURS}\s*${COLOURS})?${MODULE_PATH})`,
);

/** Codex appends its log to a failure of its app server. */
export function stripAppServerDebugNoise(text: string): string {
  const tailStart = /app-server failed/i.test(text) ? text.search(DEBUG_TAIL) : -1;
  // With no tail (-1), or nothing but blanks before it, the sentence is empty and the whole text
  // is kept.
  const sentence = tailStart > 0 ? text.slice(0, tailStart).trim() : '';
  if (!sentence) return text;
  console.debug('[error] app-server failure debug tail stripped from display; full text:', text);
  return sentence;
}
