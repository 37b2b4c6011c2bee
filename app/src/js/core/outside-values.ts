/** Readers for what comes from outside: a frame, a file, storage, an answer. None of them throws. */

/** An object with named fields: neither null nor a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Empty for anything but an object with named fields. */
export function asRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** Empty for anything but a text. */
export function readText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function readTrimmedText(value: unknown): string {
  return readText(value).trim();
}

/** A finite number, or a text that spells one. Null for all else, also for what `Number` takes for 0. */
export function toFiniteNumber(value: unknown): number | null {
  if (typeof value !== 'number' && !readTrimmedText(value)) return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

/** Empty for anything but a list. */
export function readList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The fallback for text that isn't JSON. What comes back is for the caller to check. */
export function parseJson(text: string, fallback: unknown = null): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return fallback;
  }
}

/** A record, given as it is or as JSON text. Null for all else. */
export function readRecord(value: unknown): Record<string, unknown> | null {
  const record = typeof value === 'string' ? parseJson(value) : value;
  return isRecord(record) ? record : null;
}
