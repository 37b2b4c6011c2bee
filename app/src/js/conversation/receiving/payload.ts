/** Reads the content of inbound frames: JSON text as a rule, an object now and then, and sometimes neither. */
import { parseJson, readRecord, readText } from '../../core/outside-values.ts';

export type Fields = Readonly<Record<string, unknown>>;

const NO_FIELDS: Fields = Object.freeze({});

/** Null for a missing content and for text that isn't JSON. */
export function parseContent(content: unknown): unknown {
  return typeof content === 'string' ? parseJson(content) : (content ?? null);
}

/** No fields for a content that holds anything but an object. */
export function readFields(content: unknown): Fields {
  return readRecord(content) ?? NO_FIELDS;
}

/**
 * The text of a reply: the first of the fields that holds one, or the content itself when it is no object, a JSON
 * text without its quotes. An agent may well answer "42" or "null".
 */
export function readReply(content: unknown, ...fields: readonly string[]): string {
  const value = readRecord(content);
  if (!value) {
    const decoded = parseContent(content);
    return typeof decoded === 'string' ? decoded : readText(content);
  }
  return fields.map((field) => readText(value[field])).find((text) => text !== '') ?? '';
}
