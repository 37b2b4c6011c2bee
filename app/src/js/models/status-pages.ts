/** Pages of the providers that errors point to. */
import { readTrimmedText } from '../core/outside-values.ts';

export const NOTE_TITLE = '[Note from Quorvex]';

export const VENDOR_STATUS_NOTE_LINKS = {
  codex: { vendor: 'OpenAI', href: 'https://status.openai.com/', label: 'status.openai.com' },
  claude: { vendor: 'Anthropic', href: 'https://status.claude.com/', label: 'status.claude.com' },
} as const;

/** The only addresses that a note under an error may link to, with the vendor whose outage they tell. */
export const NOTE_LINK_ALLOWED_HREFS: ReadonlyMap<string, string> = new Map(
  Object.values(VENDOR_STATUS_NOTE_LINKS).map(({ href, vendor }) => [href, vendor]),
);

export interface NoteLink {
  href: string;
  label: string;
}

/** Null for any other address, so that no error text can bring a link of its own. */
export function normalizeNoteLink(link: Partial<NoteLink> | null | undefined): NoteLink | null {
  const href = readTrimmedText(link?.href);
  if (!NOTE_LINK_ALLOWED_HREFS.has(href)) return null;
  const label = readTrimmedText(link?.label);
  return { href, label: label || href };
}

export const CLAUDE_USAGE_URL = 'https://claude.ai/settings/usage';
export const CLAUDE_PRICING_URL = 'https://claude.com/pricing';
