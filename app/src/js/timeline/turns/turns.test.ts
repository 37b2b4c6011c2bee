/*
 * Checks the rules that divide a timeline into turns and what hangs on them: message indexes,
 * footers, costs, copied text, times and branch labels. Most cases describe a timeline in
 * shorthand, which `timelineOf` turns into items whose ids are their positions, and pass it
 * straight to the functions under test. The cases turn largely on the steer, which either joins
 * the running turn or, once marked as started, opens its own. No page is built; the cost case that
 * settles a reply changes its items in place, so its checks depend on their order.
 */
import { expect, test } from 'vitest';
import type { TimelineItem } from '../../core/records.ts';
import { getChatBranchLabel } from './branches.ts';
import { findTurnCostItem, settleTurnCostOnReply } from './costs.ts';
import { formatMessageTimestamp } from './times.ts';
import {
  collectTurnReplyText,
  getLatestTurnMessageIndex,
  getTurnBoundsByMessageIndex,
  getTurnFooterItems,
} from './turns.ts';

/** `prompt`, `steer`, `started steer`, `work`, or the text of a reply. */
function timelineOf(...items: (string | Partial<TimelineItem>)[]): TimelineItem[] {
  return items.map((item, index) => {
    const base = { id: String(index), timestamp: 1 };
    // The given fields are spread last, so they override the defaults of an assistant reply.
    if (typeof item === 'object') return { ...base, type: 'assistant', content: `${index}`, ...item };
    if (item === 'prompt') return { ...base, type: 'user', content: '' };
    if (item.endsWith('steer')) {
      const startedTurn = item === 'started steer';
      return { ...base, type: 'user', content: '', bubbleVariant: 'steer', startedTurn };
    }
    if (item === 'work') return { ...base, type: 'status', text: 'Read x', finalized: true };
    return { ...base, type: 'assistant', content: item };
  }) as TimelineItem[];
}

// Both rows have three `user` items, so the newest prompt is message 3. A plain steer leaves A and
// B in one turn, which only B closes; a started one splits them, so A closes a turn too and the
// first ends at 2 instead of 4.
test.each([
  ['steer', 3, ['B', 'C'], [0, 4], [2, 4]],
  ['started steer', 3, ['A', 'B', 'C'], [0, 2], [2, 4]],
])('prompt, A, %s, B, prompt, C', (second, latest, closing, firstTurn, atSecond) => {
  const timeline = timelineOf('prompt', 'A', second, 'B', 'prompt', 'C');
  expect(getLatestTurnMessageIndex(timeline)).toBe(latest);
  expect([...getTurnFooterItems(timeline)].map(({ content }) => content)).toEqual(closing);
  // Message 4 is past the last one, and 0 and 1.5 are no valid indexes, so these three find
  // nothing.
  const bounds = [1, 2, 3, 4, 0, 1.5].map((index) => getTurnBoundsByMessageIndex(timeline, index));
  expect(bounds.map((found) => found && [found.start, found.end])).toEqual([
    firstTurn,
    atSecond,
    [4, 6],
    null,
    null,
    null,
  ]);
});

// The note at index 1 holds the cost until it is settled on B. Then the note is zeroed and B is
// found instead, so the 2 is never counted twice.
test('a cost that an older chat holds before a steer moves once onto the closing reply', () => {
  const timeline = timelineOf('prompt', { actionCount: 2, actionCostLabel: 'Quorvex Actions' }, 'steer', 'B');
  const [, note, , closing] = timeline;
  expect(findTurnCostItem(timeline, 3)).toBe(note);
  expect(settleTurnCostOnReply(timeline, 3)).toBe(2);
  expect(note).toMatchObject({ actionCost: 0, actionCount: 0 });
  expect(closing).toMatchObject({
    actionCost: 2,
    actionCostLabel: 'Quorvex Actions',
    turnCostSettled: true,
  });
  expect(findTurnCostItem(timeline, 3)).toBe(closing);
});

// The settled mark makes a cost of 0 final; without it the search could fall back to the 5 before
// the steer.
test('a settled reply that cost nothing shows no earlier cost, and another turn lends none', () => {
  const settled = timelineOf('prompt', { actionCost: 5 }, 'steer', { turnCostSettled: true, actionCost: 0 });
  expect(findTurnCostItem(settled, 3)).toBe(settled[3]);
  const otherTurn = timelineOf('prompt', { actionCost: 5 }, 'prompt', 'B');
  expect(findTurnCostItem(otherTurn, 3)).toBe(otherTurn[3]);
});

// In the first row the walk back from item 4 takes Y and the trimmed X, then stops at the work, so
// A is left out. A steer stops it likewise, and an unknown id yields an empty text.
test.each([
  [['prompt', 'A', 'work', ' X ', 'Y'], '4', 'X\n\nY'],
  [['prompt', 'A', 'steer', 'B'], '3', 'B'],
  [['prompt', 'A'], 'unknown', ''],
])('a copy of %j from item %s takes %j', (items, id, text) => {
  expect(collectTurnReplyText(timelineOf(...items), id)).toBe(text);
});

/**
 * Months count from 0, so 9 is October.
 */
const at = (...parts: [number, number, number, number, number]) => new Date(...parts).getTime();

// Every stamp is read as of 16:00 on 12 October 2026. The negative lookahead demands a bare time
// for today, and a date without its year for September.
test.each([
  // The locale words time and day.
  [at(2026, 9, 12, 15, 4), /^(?!.* at ).*\b0?3.04|15.04/],
  [at(2026, 9, 12, 23, 59), /^(?!.* at ).*59/], // from a clock that runs ahead
  [at(2026, 9, 11, 23, 59), /^yesterday at .*59/],
  [at(2026, 8, 1, 9, 5), /^(?!.*2026).* at .*05/],
  [at(2025, 9, 12, 15, 4), /2025.* at .*04/],
  [0, /^$/],
  ['x', /^$/],
])('a message of %j reads %s', (stamp, text) => {
  expect(formatMessageTimestamp(stamp, at(2026, 9, 12, 16, 0))).toMatch(text);
});

// Items are stamped 1. A chat created at 5 is thus younger than its first message and counts as a
// branch if its title ends in the mark, even a truncated one; created at 1, it needs
// `branchedFrom`.
test.each([
  [
    { title: 'Lobby (branch)', branchedFrom: 'chat-1' },
    { isBranch: true, title: 'Lobby' },
  ],
  [
    { title: 'Lobby (branch)', createdAt: 5 },
    { isBranch: true, title: 'Lobby' },
  ],
  [
    { title: 'The lobby of the (br...', createdAt: 5 },
    { isBranch: true, title: 'The lobby of the' },
  ],
  [
    { title: 'Lobby (branch)', createdAt: 1 },
    { isBranch: false, title: 'Lobby (branch)' },
  ],
  [
    { title: 'A (branch) of mine', createdAt: 5 },
    { isBranch: false, title: 'A (branch) of mine' },
  ],
])('%j is labelled %j', (chat, label) => {
  expect(getChatBranchLabel({ timeline: timelineOf('prompt'), createdAt: 1, ...chat })).toEqual(label);
});
