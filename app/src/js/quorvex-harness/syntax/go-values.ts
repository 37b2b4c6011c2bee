/**
 * Reads the records of the parser, which was compiled from Go. Its public wrappers take some 50 µs for every field;
 * behind them lie plain objects, and only this module knows how those look.
 */

/** A structure of the parser; its fields are read with the functions below. */
export interface GoRecord {
  readonly constructor: unknown;
}

const decoder = new TextDecoder();

function property(value: unknown, name: string): unknown {
  return (typeof value === 'object' && value !== null) || typeof value === 'function'
    ? Reflect.get(value, name)
    : undefined;
}

/** The record that a public wrapper stands for. */
export function unwrap(wrapper: unknown): GoRecord | undefined {
  return toRecord(property(wrapper, '__internal_object__'));
}

function toRecord(value: unknown): GoRecord | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const type = value.constructor;
  // A missing interface has no type; a missing pointer is its type's `nil`, whose fields throw.
  return property(type, 'string') === undefined || property(type, 'nil') === value ? undefined : value;
}

/** The name of the record's type, such as `CallExpr`. */
export function kindOf(record: GoRecord | undefined): string {
  const type = property(record?.constructor, 'string');
  return typeof type === 'string' ? type.slice(type.lastIndexOf('.') + 1) : '';
}

export function recordIn(record: GoRecord | undefined, field: string): GoRecord | undefined {
  return toRecord(property(record, field));
}

export function listIn(record: GoRecord | undefined, field: string): GoRecord[] {
  const slice = property(record, field);
  const items = property(slice, '$array');
  const offset = Number(property(slice, '$offset'));
  if (!Array.isArray(items)) return [];
  return items
    .slice(offset, offset + Number(property(slice, '$length')))
    .map(toRecord)
    .filter((item) => item !== undefined);
}

/** Texts hold one character for every byte of UTF-8. */
export function textIn(record: GoRecord | undefined, field: string): string {
  const text = property(record, field);
  if (typeof text !== 'string') return '';
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the range of ASCII
  if (/^[\x00-\x7f]*$/.test(text)) return text;
  return decoder.decode(Uint8Array.from(text, (byte) => byte.charCodeAt(0)));
}

export function flagIn(record: GoRecord | undefined, field: string): boolean {
  return property(record, field) === true;
}

export function numberIn(record: GoRecord | undefined, field: string): number {
  const number = property(record, field);
  return typeof number === 'number' ? number : -1;
}
