/** The text of prompts and steers, as their bubbles show it and as the user wrote it. */
import { readText } from '../../core/outside-values.ts';
import type { UserItem } from '../../core/records.ts';

const IMAGE_PLACEHOLDER = /^\[(?:\d+\s+)?images?\s+attached\]$/i;
const STUDIO_FIX_REQUEST =
  'Use this Roblox Studio error output from the edge diagnostics stream to fix the issue in my project.';

/** Stands for the text of a prompt that is nothing but pictures. */
export function isImagePlaceholderText(text: string): boolean {
  return IMAGE_PLACEHOLDER.test(text);
}

/** What the user has written. A steer of pictures alone is stored with a text that stands for them. */
export function readWrittenText({ content, images }: Pick<UserItem, 'content' | 'images'>): string {
  const text = readText(content);
  return images?.length && isImagePlaceholderText(text.trim()) ? '' : text;
}

/** Early versions sent a whole report with "Fix with Quorvex". Empty for any other prompt. */
export function extractLegacyStudioFixPrompt(content: unknown): string {
  if (typeof content !== 'string' || !content.includes(STUDIO_FIX_REQUEST)) return '';
  const error = /^Error:\s*(.*)$/im
    .exec(content)?.[1]
    ?.trim()
    .replace(/^Error:\s*/i, '');
  return error ? `Fix with Quorvex: Error: ${error}` : 'Fix with Quorvex';
}

export function normalizeRenderedUserContent(content: unknown): string {
  return extractLegacyStudioFixPrompt(content) || String(content ?? '');
}
