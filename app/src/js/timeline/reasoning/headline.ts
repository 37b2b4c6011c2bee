/** A summary that is one short bold line takes the place of the live "Thinking" label; any other gets a block. */
import type { ThinkingItem } from '../../core/records.ts';

const BOLD_LINE = /^\*\*([^*\r\n]+)\*\*$/;
const MARKUP = /[_`~<>\\]/;
const LINK = /\[[^[\]]*\](?:\([^)]*\)|\s*\[[^\]]*\])/;
const BLOCK_MARKER = /^(?:#{1,6}\s|>|[-+*]\s|\d+[.)]\s)/;
/** Control characters and marks that turn the reading direction. */
const INVISIBLE = /[\p{Cc}\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/u;

export function extractThinkingStatusHeadline(text: unknown): string | null {
  if (typeof text !== 'string') return null;
  const headline = BOLD_LINE.exec(text.trim())?.[1];
  if (!headline?.trim() || headline !== headline.trim()) return null;
  return [MARKUP, LINK, BLOCK_MARKER, INVISIBLE].some((pattern) => pattern.test(headline)) ? null : headline;
}

export function getThinkingStatusHeadline(item: Pick<ThinkingItem, 'parts'>): string | null {
  return item.parts?.length === 1 ? extractThinkingStatusHeadline(item.parts[0]?.text) : null;
}
