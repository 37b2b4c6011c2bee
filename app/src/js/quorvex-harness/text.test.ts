/*
 * Compares the byte counts and cuts with what the platform's own encoder and decoder give for the
 * same text.
 */
import { expect, test } from 'vitest';
import { byteLength, capStringBytes } from './text.ts';

test('texts are measured and cut as their UTF-8 form', () => {
  // The characters take 1, 2, 3, 4 and 1 bytes, 11 in all, so some budgets end inside a character.
  const text = 'aé€🙂z';
  const bytes = new TextEncoder().encode(text);
  expect(byteLength(text)).toBe(bytes.length);
  for (let budget = 1; budget <= bytes.length; budget++) {
    expect(capStringBytes(text, budget)).toBe(new TextDecoder().decode(bytes.subarray(0, budget)));
  }
});
