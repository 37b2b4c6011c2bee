import { expect, test } from 'vitest';
import { readError } from './errors.ts';
import { readReply } from './payload.ts';
import { normalizeThinkingContent } from './thinking-content.ts';

test.each([
  [{ text: 'hi' }, 'hi'],
  ['{"text":"hi"}', 'hi'],
  ['{"other":"hi"}', ''],
  ['{"text":', '{"text":'],
  ['42', '42'],
  ['null', 'null'],
  ['"quoted"', '"quoted"'],
  [undefined, ''],
])('the reply in %o is %s', (content, text) => expect(readReply(content, 'text')).toBe(text));

test.each([
  [{ content: '{"message":"a","error":"b","code":"c"}', error: 'd' }, 'a', 'c'],
  [{ content: { error: 'b' }, error: 'd', error_code: 'e' }, 'b', 'e'],
  [{ content: {}, error: 'd' }, 'd', ''],
  [{ content: 'it broke', error: 'd' }, 'it broke', ''],
  [{ content: '7', error: 'd' }, 'd', ''],
  [{}, '', ''],
])('the error in %o is %s (%s)', (frame, text, code) => {
  expect(readError({ type: 'error', ...frame })).toEqual({ text, code });
});

test.each([
  [
    { item_id: ' r ', text: 'a<!-- x\n -->b ', completed: 1 },
    { itemId: 'r', summaryIndex: 0, text: 'a b' },
  ],
  [
    { item_id: 'r', summary_index: '3.9', text: 'a' },
    { itemId: 'r', summaryIndex: 3, text: 'a' },
  ],
  [{ item_id: 'r', summary_index: 'x', text: 'a' }, null],
  [{ item_id: 'r', text: '<!-- -->' }, null],
  [{ text: 'a' }, null],
])('the reasoning in %o is %o', (content, update) => {
  expect(normalizeThinkingContent(content)).toEqual(update && { ...update, completed: false });
});
