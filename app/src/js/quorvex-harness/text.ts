/** Text helpers that the commands share. */

/** Lines without their ends (LF or CR LF). A final line end opens no further line. */
export function splitLines(text: string, keepsReturns = false): string[] {
  if (text === '') return [];
  const lines = (!keepsReturns && text.includes('\r\n') ? text.replaceAll('\r\n', '\n') : text).split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Every line with a line end; no lines give the empty text. */
export function joinLines(lines: readonly string[]): string {
  return lines.length === 0 ? '' : `${lines.join('\n')}\n`;
}

/** Drops a character from the end as often as it stands there. An expression is slow where many stand inside. */
export function trimFinal(text: string, character: string): string {
  let end = text.length;
  while (end > 0 && text[end - 1] === character) end--;
  return text.slice(0, end);
}

export function countText(text: string): { lines: number; words: number; bytes: number } {
  const lines = splitLines(text);
  let words = 0;
  for (const line of lines) words += line.match(/\S+/g)?.length ?? 0;
  return { lines: lines.length, words, bytes: byteLength(text) };
}

/** Length in UTF-8. */
export function byteLength(text: string): number {
  let bytes = 0;
  for (let index = 0; index < text.length; index++) {
    const size = byteSizeAt(text, index);
    bytes += size;
    if (size === 4) index++;
  }
  return bytes;
}

/** Bytes of the character that begins here. Half a surrogate pair is written as U+FFFD. */
function byteSizeAt(text: string, index: number): 1 | 2 | 3 | 4 {
  const unit = text.charCodeAt(index);
  if (unit < 0x80) return 1;
  if (unit < 0x800) return 2;
  const isPair = (unit & 0xfc00) === 0xd800 && (text.charCodeAt(index + 1) & 0xfc00) === 0xdc00;
  return isPair ? 4 : 3;
}

/** The first bytes of a text; a character that is cut in two becomes U+FFFD. */
export function capStringBytes(text: string, maxBytes: number): string {
  if (text.length * 3 <= maxBytes) return text;
  let bytes = 0;
  for (let index = 0; index < text.length; index++) {
    const size = byteSizeAt(text, index);
    if (bytes + size > maxBytes) return text.slice(0, index) + (bytes < maxBytes ? '\uFFFD' : '');
    bytes += size;
    if (size === 4) index++;
  }
  return text;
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

/** The text with LF after every line. */
export function asLines(text: string): string {
  const lines = text.replaceAll('\r\n', '\n');
  return lines === '' || lines.endsWith('\n') ? lines : `${lines}\n`;
}
