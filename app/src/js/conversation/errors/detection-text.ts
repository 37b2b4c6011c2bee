/** Texts of the helper and the providers' programs, made comparable, and what is recognised in them. */

// biome-ignore lint/suspicious/noControlCharactersInRegex: programs colour their messages
const ANSI_SEQUENCE = /\u001b\[[0-?]*[ -/]*[@-~]/g;

export function normalizeDetectionText(text: unknown): string {
  if (typeof text !== 'string') return '';
  return text.toLowerCase().replace(ANSI_SEQUENCE, ' ').replaceAll('\u2019', "'").replace(/\s+/g, ' ').trim();
}

const MISSING_CLAUDE_SESSION = [
  'no conversation found with session id',
  'failed to resume session',
  'unable to load transcript',
];

export function isClaudeMissingSessionMessage(text: unknown): boolean {
  const normalized = normalizeDetectionText(text);
  return MISSING_CLAUDE_SESSION.some((phrase) => normalized.includes(phrase));
}

export function isCompactionWorkingHint(label: string, detail: string): boolean {
  const about = normalizeDetectionText(detail);
  return (
    normalizeDetectionText(label).startsWith('compact') && (about === '' || about.includes('conversation'))
  );
}
