/*
 * Pins down which text is taken from contents that come as objects, JSON text, broken JSON or
 * nothing.
 */
import { expect, test } from 'vitest';
import { readError } from '../errors/turn-errors.ts';
import { readReply } from './payload.ts';

// '42' decodes to a number, so the raw text is kept, while '"quoted"' decodes to a string and
// loses its quotes.
test.each([
  [{ text: 'hi' }, 'hi'],
  ['{"text":"hi"}', 'hi'],
  ['{"other":"hi"}', ''],
  ['{"text":', '{"text":'],
  ['42', '42'],
  ['null', 'null'],
  ['"quoted"', 'quoted'],
  [undefined, ''],
])('the reply in %o is %s', (content, text) => expect(readReply(content, 'text')).toBe(text));

// The frame's own error is the fallback: '7' gives way to 'd', but '502' with no such error is
// shown itself.
test.each([
  [{ content: '{"message":"a","error":"b","code":"c"}', error: 'd' }, 'a', 'c'],
  [{ content: { error: 'b' }, error: 'd', error_code: 'e' }, 'b', 'e'],
  [{ content: {}, error: 'd' }, 'd', ''],
  [{ content: 'it broke', error: 'd' }, 'it broke', ''],
  [{ content: '7', error: 'd' }, 'd', ''],
  [{ content: '"it broke"' }, 'it broke', ''],
  [{ content: '502' }, '502', ''],
  [{}, '', ''],
])('the error in %o is %s (%s)', (frame, text, code) => {
  expect(readError({ type: 'error', ...frame })).toEqual({ text, code });
});
