/** Text helpers that the commands share. */

const encoder = new TextEncoder();

/** Lines without their ends (LF or CR LF). A final line end opens no further line. */
export function splitLines(text: string): string[] {
  if (text === '') return [];
  const lines = (text.includes('\r\n') ? text.replaceAll('\r\n', '\n') : text).split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Every line with a line end; no lines give the empty text. */
export function joinLines(lines: readonly string[]): string {
  return lines.length === 0 ? '' : `${lines.join('\n')}\n`;
}

export function countText(text: string): { lines: number; words: number; bytes: number } {
  const lines = splitLines(text);
  let words = 0;
  for (const line of lines) words += line.match(/\S+/g)?.length ?? 0;
  return { lines: lines.length, words, bytes: byteLength(text) };
}

/** Length in UTF-8. */
export function byteLength(text: string): number {
  let bytes = text.length;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) continue;
    if (unit < 0x800) bytes += 1;
    // Half of a surrogate pair: four bytes for two units. One that stands alone is written as U+FFFD.
    else if (isPair(text, index)) {
      bytes += 2;
      index++;
    } else bytes += 2;
  }
  return bytes;
}

function isPair(text: string, index: number): boolean {
  return (text.charCodeAt(index) & 0xfc00) === 0xd800 && (text.charCodeAt(index + 1) & 0xfc00) === 0xdc00;
}

/** The first bytes of a text; a character that is cut in two becomes U+FFFD. */
export function capStringBytes(text: string, maxBytes: number): string {
  // A unit takes one to three bytes, so most texts need no counting.
  const mayFit = text.length <= maxBytes;
  if (mayFit && (text.length * 3 <= maxBytes || byteLength(text) <= maxBytes)) return text;
  const bytes = encoder.encode(text.slice(0, maxBytes));
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes.subarray(0, maxBytes));
}

/** Replaces `$NAME` and `${TEXT}` by the variable's value, or by nothing. */
export function expandVariables(text: string, env: ReadonlyMap<string, string>): string {
  if (!text.includes('$')) return text;
  return text.replace(
    /\$(?:([A-Za-z_][A-Za-z0-9_]*)|\{([^}]+)\})/g,
    (_match, name?: string, braced?: string) => env.get(name ?? braced ?? '') ?? '',
  );
}

/** The decimal integer at the start of a text, or `undefined`. */
export function leadingInteger(text: string): number | undefined {
  const digits = /^\s*([+-]?\d+)/.exec(text)?.[1];
  return digits === undefined ? undefined : Number(digits);
}
