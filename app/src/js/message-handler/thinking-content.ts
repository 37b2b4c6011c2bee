import { cutText } from '../core/cut-text.ts';
import type { ThinkingUpdate } from '../core/hub/timeline.ts';
import { readFields, readNumber, readText } from './payload.ts';

const MAX_PART_LENGTH = 20_000;

/** One part of a reasoning summary; null for a content that holds none. */
export function normalizeThinkingContent(content: unknown): ThinkingUpdate | null {
  const fields = readFields(content);
  const itemId = readText(fields.item_id).trim();
  const index = Math.trunc(readNumber(fields.summary_index ?? 0));
  // Comments carry no prose: some models write empty ones between the sections of a summary.
  const text = cutText(
    readText(fields.text)
      .replace(/<!--[\s\S]*?-->/g, ' ')
      .trim(),
    MAX_PART_LENGTH,
  );
  if (!itemId || !text || !Number.isFinite(index)) return null;
  return { itemId, summaryIndex: Math.max(0, index), text, completed: fields.completed === true };
}
