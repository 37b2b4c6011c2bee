/*
 * Checks the decisions behind the message list as plain functions, without a page. Most tests are
 * tables whose rows give an input and the expected answer. Where the order of items matters, a
 * string of letters stands for a timeline: `timelineOf` looks each letter up in `KINDS` and builds
 * the items. The tests share nothing but these constants.
 */
import { expect, test } from 'vitest';
import type { TimelineItem, UserItem } from '../../core/records.ts';
import { formatTurnDuration } from '../turns/turn-duration.ts';
import { isDuplicatePrompt } from './duplicates.ts';
import { findLastUnfinalizedStatusId, shouldInsertTurnSeparatorBefore } from './item-rules.ts';
import { isPreviewableImageLink, normalizeMessageLinkHref } from './links.ts';
import { extractLegacyStudioFixPrompt, isImagePlaceholderText } from './prompt-text.ts';
import { findViewStart, getTimelineStartIndex } from './timeline-window.ts';
import { readEmitText } from './timeline-writer.ts';

const image = (data: string) => ({ mime_type: 'image/png', data });
/**
 * Pictures built on this share their first 64 characters: `${long}1` and `${long}2` differ at the
 * 65th and count as the same, while `y${long}` has equal length but another beginning.
 */
const long = 'x'.repeat(64);

test.each([
  [{ type: 'status', text: 'Thinking', finalized: false }, 0, true],
  [{ type: 'assistant', content: 'Shall I go on?' }, 0, false],
  [{ type: 'error', content: 'Not connected to server' }, 0, false],
  [{ type: 'status', text: 'Stopping', finalized: true }, 1001, false],
] as const)('"yes" again behind %j, with the last turn over at %i: %s', (between, lastTurnEnd, duplicate) => {
  // The repeat comes 2 ms after the first prompt, so time alone wouldn't tell them apart. What
  // stands between them, or a turn that ended at 1001, after the prompt's 1000, does.
  const yes: UserItem = { type: 'user', id: 'u', timestamp: 1000, content: 'yes' };
  const timeline = [yes, { ...between, id: 'b', timestamp: 1001 }] as TimelineItem[];
  expect(isDuplicatePrompt(timeline, yes, 1002, lastTurnEnd)).toBe(duplicate);
});

// The third value is the delay in milliseconds. The limit itself is outside: 4999 is still a
// duplicate, 5000 no longer.
test.each([
  ['same text', {}, 4999, true],
  ['5 s later', {}, 5000, false],
  ['other text', { content: 'b' }, 0, false],
  ['a picture more', { images: [image(`${long}1`), image('2')] }, 0, false],
  ['another picture', { images: [image(`y${long}`)] }, 0, false],
  // Told apart by type, size and beginning only.
  ['the same picture as far as anyone looks', { images: [image(`${long}2`)] }, 0, true],
  ['a steer', { bubbleVariant: 'steer' }, 0, true],
])('a prompt again, %s', (_, changes, later, duplicate) => {
  const prompt: UserItem = {
    type: 'user',
    id: 'u',
    timestamp: 1000,
    content: 'a',
    images: [image(`${long}1`)],
  };
  expect(isDuplicatePrompt([prompt], { ...prompt, ...changes }, 1000 + later)).toBe(duplicate);
});

const KINDS: Readonly<Record<string, object>> = {
  u: { type: 'user', content: '' },
  s: { type: 'user', content: '', bubbleVariant: 'steer' },
  S: { type: 'user', content: '', bubbleVariant: 'steer', startedTurn: true },
  a: { type: 'assistant', content: 'An answer' },
  p: { type: 'assistant', content: ' Entered plan mode. ' },
  t: { type: 'thinking' },
  w: { type: 'status', text: 'Read game.A', finalized: true },
  o: { type: 'status', text: 'Reading game.A', finalized: false },
  v: { type: 'status', text: 'Reading scripts', finalized: false },
  h: { type: 'status', text: 'A thought', finalized: false, thinkingHeadline: 'A thought' },
};

function timelineOf(letters: string): TimelineItem[] {
  // The id is the letter and its place, so `uow` gives u0, o1 and w2. Equal timestamps leave the
  // order of the array as the only order.
  return [...letters].map((letter, index) => ({
    ...KINDS[letter],
    id: `${letter}${index}`,
    timestamp: 1,
  })) as TimelineItem[];
}

// A rule needs finished work before the reply and no earlier answer after it. In `uwpta` the plan
// mode note and the thought don't count as an answer; in `uwaa` the first `a` does.
test.each([
  ['uwa', true],
  ['uwpta', true],
  ['uta', false],
  ['uva', false],
  ['uwaa', false],
  ['uwsa', false],
])('a rule before the last reply of %s: %s', (letters, rule) => {
  expect(shouldInsertTurnSeparatorBefore(timelineOf(letters), letters.length - 1)).toBe(rule);
});

// A finished row or a plain steer behind `o1` doesn't stop it from spinning, but a prompt or a
// steer that started a turn does.
test.each([
  ['uow', 'o1', 'o1'],
  ['uosv', 'o1', 'o1'],
  ['uoS', null, null],
  ['uou', null, null],
  ['uoh', 'h2', 'o1'],
])('of %s the row %s may spin, %s while thoughts are hidden', (letters, row, withoutThoughts) => {
  expect(findLastUnfinalizedStatusId(timelineOf(letters))).toBe(row);
  expect(findLastUnfinalizedStatusId(timelineOf(letters), { hideThinking: true })).toBe(withoutThoughts);
});

// A stored 0 is valid and kept. Values that don't fit fall back to the newest 20 items: 500 - 20 =
// 480.
test.each([
  [undefined, 15, 0],
  [undefined, 25, 5],
  [0, 500, 0],
  [501, 500, 480],
  [-1, 500, 480],
  [2.5, 500, 480],
])('a window from %j over %i items begins at %i', (stored, length, start) => {
  expect(getTimelineStartIndex(stored, length)).toBe(start);
});

// An answered turn takes 165 px and a lone prompt 105. In the first row 400 falls to 235 at index
// 8, 70 at 6 and -95 at 4, so 4 is the start. Steps and further answers add nothing.
test.each([
  ['uauauauaua', 0, 4],
  ['uauauauaua', 6, 6],
  ['uuuuuuuuuu', 0, 6],
  ['uauauaoooooa', 0, 0],
  ['uauauauaoooooa', 0, 2],
])('of %s from %i on, a view of 400 px is filled from %i on', (letters, earliest, start) => {
  expect(findViewStart(timelineOf(letters), earliest, 400)).toBe(start);
});

// In a disk path `#` must become `%23`, or it would start a fragment. A lone `%` is escaped, while
// a valid sequence such as `%C3%BC` stays.
test.each([
  ['C:\\my pics\\a#1.png', 'file:///C:/my%20pics/a%231.png'],
  ['/tmp/50%/%C3%BC%20b.png', 'file:///tmp/50%25/%C3%BC%20b.png'],
  ['\\\\server\\x.png', 'file:////server/x.png'],
  [' HTTPS://x.example/a ', 'HTTPS://x.example/a'],
  ['docs/a.md', 'docs/a.md'],
  [null, ''],
])('a link to %j goes to %j', (href, address) => {
  expect(normalizeMessageLinkHref(href)).toBe(address);
});

test('which links open as pictures', () => {
  expect(isPreviewableImageLink('https://x.example/A.PNG?size=2#top')).toBe(true);
  expect(isPreviewableImageLink('a.png.txt')).toBe(false);
});

// An empty message gives way to the text. `42` parses as JSON but is no object, so it stays as
// written.
test.each([
  [{ message: '', text: 'b' }, 'b'],
  ['{"message":"a","text":"b"}', 'a'],
  ['just prose', 'just prose'],
  ['42', '42'],
  [{ other: 1 }, '{"other":1}'],
])('the fallback reply %j reads %j', (content, text) => {
  expect(readEmitText(content)).toBe(text);
});

test('prompts of early versions and without words', () => {
  const report =
    'Use this Roblox Studio error output from the edge diagnostics stream to fix the issue in my project.';
  // The pattern captures `Error: boom` behind the first label, and the second label is then cut,
  // so the result has just one.
  expect(extractLegacyStudioFixPrompt(`${report}\nError: Error: boom`)).toBe('Fix with Quorvex: Error: boom');
  expect(extractLegacyStudioFixPrompt(report)).toBe('Fix with Quorvex');
  expect(extractLegacyStudioFixPrompt('Error: boom')).toBe('');
  expect(isImagePlaceholderText('[2 images attached]')).toBe(true);
  expect(isImagePlaceholderText('[Image attached] x')).toBe(false);
});

// Rounding to whole seconds comes first: 59,500 ms is 60 s and so `1m0s`, and 499 ms is 0 s and so
// empty. From an hour on, seconds are dropped and minutes padded.
test.each([
  [499, ''],
  [500, '1s'],
  [59_500, '1m0s'],
  [65_000, '1m5s'],
  [3_599_500, '1h00m'],
  [3_900_000, '1h05m'],
  [null, ''],
])('a turn of %j ms took %j', (milliseconds, text) => {
  expect(formatTurnDuration(milliseconds)).toBe(text);
});
