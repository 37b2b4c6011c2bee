/*
 * Checks the masking from both sides: what is known or marked by its form or place must go, and
 * what only resembles it must stay. The last test feeds words of megabytes through the same
 * patterns.
 */
import { expect, test } from 'vitest';
import { withoutSecrets } from './without-secrets.ts';

const STATE = '0b9c2f6e-52a1-4c1f-9d3e-7f1f4f0f3a11';
/**
 * Two characters times 32 make the 64 hex digits that the token pattern asks for.
 */
const TOKEN = 'a1'.repeat(32);

test.each([
  [
    'http://localhost/edge/restore-script/any%20key 503',
    'http://localhost/edge/restore-script/[redacted] 503',
  ],
  [
    "fetch at 'http://localhost/edge/restore-script/o'brien%20'any'%20key' from",
    "fetch at 'http://localhost/edge/restore-script/[redacted]' from",
  ],
  [
    '?next=%252Fedge%252Frestore-script%252Fany%252520key',
    '?next=%252Fedge%252Frestore-script%252F[redacted]',
  ],
  [`?to=%2Fa%3Fnext%3Dstatus%253Fstate%253D${STATE}`, '?to=%2Fa%3Fnext%3Dstatus%253Fstate%253D[redacted]'],
  [`/login/status?state=${STATE}&site_url=a`, '/login/status?state=[redacted]&site_url=a'],
  [`?next=%2Fdesktop-login%3Fstate%3D${STATE}%26a`, '?next=%2Fdesktop-login%3Fstate%3D[redacted]%26a'],
  [JSON.stringify({ state: STATE }), '{"state":"[redacted]"}'],
  [JSON.stringify(`Refused:\n${TOKEN}`), '"Refused:\\n[redacted]"'],
  [`quorvex.auth.${TOKEN}`, 'quorvex.auth.[redacted]'],
  ['key qvx_12345678.', 'key [redacted].'],
  ['"one two" and a/b?c', '"[redacted]" and [redacted]'],
  [JSON.stringify('say "please"'), '"say [redacted]"'],
])('%s', (text, clean) => {
  // "one two" has to go before "one", or " two" would stay behind. The empty entry must be
  // skipped, as replacing it would put a mask between all characters.
  expect(withoutSecrets(text, ['one', 'one two', 'a/b?c', '"please"', ''])).toBe(clean);
});

test.each([
  '{"event":"ws_open","state":"open","attempt":1}',
  'https://github.com/roblox/issues?state=closed',
  'commit 1391d6339e7d2f0c6f78d19c25c3d0f05a0d2ffe',
  `chat ${STATE}`,
])('%s stays as it is', (text) => {
  expect(withoutSecrets(text, [])).toBe(text);
});

test('a word of many megabytes can be read, too', () => {
  // The word is hex as well, yet it stays where it stands alone: a run longer than 64 digits is no
  // token.
  const word = 'a'.repeat(9 * 1024 * 1024);
  expect(withoutSecrets(`${word} sk-${word} Bearer ${word} restore-script/${word}`, [])).toBe(
    `${word} [redacted] Bearer [redacted] restore-script/[redacted]`,
  );
});
