/** Reads the content of inbound frames: JSON text as a rule, an object now and then, and sometimes neither. */
import { isRecord } from '../../core/is-record.ts';

export type Fields = Readonly<Record<string, unknown>>;

const NO_FIELDS: Fields = Object.freeze({});

/** Null for a missing content and for text that isn't JSON. */
export function parseContent(content: unknown): unknown {
  if (typeof content !== 'string') return content ?? null;
  try {
    return JSON.parse(content);
  } catch {
    return null;
  }
}

/** No fields for a content that holds anything but an object. */
export function readFields(content: unknown): Fields {
  const value = parseContent(content);
  return isRecord(value) ? value : NO_FIELDS;
}

export function readText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function readNumber(value: unknown): number {
  return typeof value === 'number' || (typeof value === 'string' && value.trim())
    ? Number(value)
    : Number.NaN;
}

/**
 * The text of a reply: the first of the fields that holds one, or the content itself when it is no object. An agent may
 * well answer "42" or "null".
 */
export function readReply(content: unknown, ...fields: readonly string[]): string {
  const value = parseContent(content);
  if (!isRecord(value)) return readText(content);
  return fields.map((field) => readText(value[field])).find((text) => text !== '') ?? '';
}
