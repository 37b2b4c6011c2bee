const DIGITS = '0123456789abcdefghijklmnopqrstuvwxyz';

/** Random lower-case letters and digits, enough to tell records of one moment apart. */
export function randomId(length: number): string {
  const values = crypto.getRandomValues(new Uint8Array(length));
  return Array.from(values, (value) => DIGITS.charAt(value % DIGITS.length)).join('');
}
