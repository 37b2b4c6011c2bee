/** The public status pages that a note under an error may link to, with the vendor whose outage they tell. */
export const NOTE_LINK_ALLOWED_HREFS: ReadonlyMap<string, string> = new Map([
  ['https://status.openai.com/', 'OpenAI'],
  ['https://status.claude.com/', 'Anthropic'],
]);

export interface NoteLink {
  href: string;
  label: string;
}

/** Null for any other address, so that no error text can bring a link of its own. */
export function normalizeNoteLink(link: Partial<NoteLink> | null | undefined): NoteLink | null {
  const href = typeof link?.href === 'string' ? link.href.trim() : '';
  if (!NOTE_LINK_ALLOWED_HREFS.has(href)) return null;
  const label = typeof link?.label === 'string' ? link.label.trim() : '';
  return { href, label: label || href };
}
