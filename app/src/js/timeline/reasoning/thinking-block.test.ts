/*
 * Checks how a thought is read and kept: a headline taken from its text, a raw payload turned into
 * an update, and updates merged into one timeline item. The `think` helper stands in for the chat
 * and passes the time in, so durations don't depend on the clock. Its calls build on the timeline
 * that earlier ones left, so their order matters.
 */
import { expect, test } from 'vitest';
import type { ThinkingUpdate } from '../../core/contracts/timeline.ts';
import type { Chat, TimelineItem } from '../../core/records.ts';
import { extractThinkingStatusHeadline } from './headline.ts';
import {
  getThinkingPreviewText,
  getThinkingTitle,
  hasStreamingThinkingItem,
  normalizeThinkingContent,
  upsertThinkingTimelineItem,
} from './thinking-items.ts';

// Spaces outside the asterisks are trimmed, but a space just inside them rejects the headline. A
// list marker needs white space after its dot, so "2.5 times" passes where "1. First" does not.
test.each([
  ['**Planning the fix**', 'Planning the fix'],
  [' **2.5 times as fast, “really”?** ', '2.5 times as fast, “really”?'],
  ['**Planning** now', null],
  ['** Planning**', null],
  ['**snake_case**', null],
  ['**a [link](x)**', null],
  ['**# Title**', null],
  ['**1. First**', null],
  ['**one\ntwo**', null],
  ['**a\tb**', null],
  ['**a\u202Eb**', null],
  ['****', null],
])('%j has the headline %j', (text, headline) => {
  expect(extractThinkingStatusHeadline(text)).toBe(headline);
});

// An index is cut to a whole number of at least 0: '2.7' gives 2 and -2 gives 0, while 'x' becomes
// NaN and drops the payload.
test.each([
  [
    { item_id: ' r ', text: 'a<!-- x\n-->b' },
    { itemId: 'r', summaryIndex: 0, text: 'a b', completed: false },
  ],
  [
    { item_id: 'r', text: 'a', summary_index: '2.7', completed: true },
    { itemId: 'r', summaryIndex: 2, text: 'a', completed: true },
  ],
  [
    { item_id: 'r', text: 'a', summary_index: -2 },
    { itemId: 'r', summaryIndex: 0, text: 'a', completed: false },
  ],
  [{ item_id: 'r', text: 'a', summary_index: 'x' }, null],
  [{ item_id: 'r', text: '<!---->' }, null],
  [{ item_id: ' ', text: 'a' }, null],
  ['text', null],
])('%j reads as %j', (content, update) => {
  expect(normalizeThinkingContent(content)).toEqual(update);
});

/** Applies updates as the chat does, which appends what is new. */
function think(chat: Pick<Chat, 'timeline'>, update: Partial<ThinkingUpdate>, now: number) {
  const whole = { itemId: 'r', summaryIndex: 0, text: 'a', completed: false, ...update };
  const result = upsertThinkingTimelineItem(chat, whole, now);
  // `Object.assign` returns its target, so the item a test holds is the very one in the timeline
  // and shows later updates.
  if (result?.createdItem) chat.timeline?.push(Object.assign(result.item, { id: 'x', timestamp: now }));
  return result;
}

test('a thought grows part by part, ends, and goes on with a new part', () => {
  const chat: Pick<Chat, 'timeline'> = { timeline: [] };
  const item = think(chat, { text: 'First' }, 1000)?.item;
  expect(hasStreamingThinkingItem(chat)).toBe(true);
  think(chat, { text: 'First, whole', completed: true }, 63_000);
  // From 1000 to 63,000 ms is 62 seconds.
  expect(item && getThinkingTitle(item, false)).toBe('Thought for 1m 2s');
  // A late update of a finished part changes nothing.
  expect(think(chat, { text: 'Fir' }, 64_000)?.changed).toBe(false);
  think(chat, { summaryIndex: 1, text: '1. **Then** `x`\n\n- the *last* word' }, 65_000);
  expect(item).toMatchObject({ parts: [{ text: 'First, whole' }, { completed: false }] });
  expect(item?.endedAt).toBeUndefined();
  expect(item && getThinkingPreviewText(item)).toBe('the last word');

  // Two parts exist already, so indexes 2 to 63 fill the 64 places and the last six are refused.
  for (let index = 2; index < 70; index += 1) think(chat, { summaryIndex: index }, 66_000);
  expect(item?.parts).toHaveLength(64);
});

test('an id of an earlier turn begins a new thought, and a steer ends none', () => {
  const prompt = { type: 'user', id: 'u', timestamp: 1, content: '' } as const;
  const timeline: TimelineItem[] = [prompt];
  think({ timeline }, {}, 1);
  timeline.push({ ...prompt, bubbleVariant: 'steer' });
  expect(think({ timeline }, { text: 'b' }, 2)?.createdItem).toBe(false);
  timeline.push(prompt);
  // The backward search meets the new prompt first and stops, so the open thought above it no
  // longer counts.
  expect(hasStreamingThinkingItem({ timeline })).toBe(false);
  expect(think({ timeline }, {}, 3)?.createdItem).toBe(true);
});

// Searched from each opening to the end, they would outlast the test.
test('a million characters of comments that never end are read in one pass', () => {
  const update = normalizeThinkingContent({ item_id: 'r', text: `a<!-- -->b${'<!--'.repeat(250_000)}` });
  expect(update?.text).toMatch(/^a b<!--<!--/);
});
