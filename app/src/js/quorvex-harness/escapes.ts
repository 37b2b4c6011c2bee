import { refuse } from './results.ts';

/** Who reads the escapes. They differ in how an octal number begins, and in whether quotes can be escaped. */
export type EscapeDialect = 'echo' | 'format';

const LETTERS: Readonly<Record<string, string>> = {
  a: '\x07',
  b: '\b',
  e: '\x1b',
  E: '\x1b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
  '\\': '\\',
};

const ESCAPES: Readonly<Record<EscapeDialect, RegExp>> = {
  echo: /((?:\\(?:x[\da-fA-F]{1,2}|0[0-7]{0,3}))+)|\\(u[\da-fA-F]{1,4}|U[\da-fA-F]{1,8})|\\([abeEfnrtv\\])/g,
  format:
    /((?:\\(?:x[\da-fA-F]{1,2}|[0-7]{1,3}))+)|\\(u[\da-fA-F]{1,4}|U[\da-fA-F]{1,8})|\\([abeEfnrtv\\'"?])/g,
};

/** The text of `echo -e`, of a format of `printf` or of `$'...'`. A backslash that escapes nothing stays. */
export function resolveEscapes(text: string, dialect: EscapeDialect): string {
  return text.replace(ESCAPES[dialect], (sequence, bytes?: string, unicode?: string, letter = '') => {
    if (bytes) return decodeBytes(bytes);
    if (!unicode) return LETTERS[letter] ?? letter;
    const code = Number.parseInt(unicode.slice(1), 16);
    return code <= 0x10ffff ? String.fromCodePoint(code) : refuse(sequence);
  });
}

/** A run such as `\xc3\xa9` or `\303\251`. Files are texts here, so the bytes have to be UTF-8. */
export function decodeBytes(sequences: string): string {
  const bytes = Uint8Array.from(sequences.split('\\').slice(1), (digits) =>
    digits.startsWith('x') ? Number.parseInt(digits.slice(1), 16) : Number.parseInt(digits, 8),
  );
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return refuse(`${sequences} (no UTF-8)`);
  }
}
