/*
 * Checks which items of a timeline fold, and how the fold is keyed, timed and labelled. A timeline
 * is spelled as a string of letters, planned with `planTurnWork`, and the result is spelled back
 * with one dash for each item that stays outside, so input and expectation line up by position.
 * The last cases feed bare millisecond values to the formatter.
 */
import { expect, test } from 'vitest';
import type { TimelineItem } from '../../core/records.ts';
import { formatWorkedDuration, planTurnWork, turnWorkLabel } from './turn-work.ts';

const TYPES: Readonly<Record<string, object>> = {
  u: { type: 'user' },
  s: { type: 'user', bubbleVariant: 'steer' },
  w: { type: 'status' },
  t: { type: 'thinking' },
  a: { type: 'assistant' },
  e: { type: 'error' },
  c: { type: 'compaction' },
};

/** One letter for each item, a second apart. */
function timelineOf(letters: string): TimelineItem[] {
  // The position is part of the id, so equal letters stay distinct. It also sets the clock: index
  // 0 stands at 1000 ms, index 3 at 4000 ms.
  return [...letters].map((letter, index) => ({
    ...TYPES[letter],
    id: `${letter}${index}`,
    timestamp: 1000 * (index + 1),
  })) as TimelineItem[];
}

/**
 * Compactions count as work here, so one in the middle of a turn folds, while those at its end
 * have to be cut off by the planner itself.
 */
const options = {
  isWork: ({ type }: TimelineItem) => ['status', 'thinking', 'compaction'].includes(type),
  isText: ({ type }: TimelineItem) => type === 'assistant',
};

// In `uwwa` drawn from 2, `w1` lies above the drawn items and is left out, though its turn still
// folds. In `uwasw` the work after the steer has no answer yet, so the stretch before it stays
// open too.
test.each([
  // items, first drawn, live from, what folds
  ['uwawa', 0, 5, '-w1a2w3-'],
  ['uwaw', 0, 4, '----'], // stopped in the middle of its work
  ['ua', 0, 2, '--'],
  ['uwasw', 0, 5, '-----'],
  ['uwaswa', 0, 6, '-w1--w4-'], // both stretches of a steered turn
  ['uwauwa', 0, 3, '-w1----'], // the running turn stays open
  ['uwewa', 0, 5, '-w1-w3-'], // an error is neither
  ['uwwa', 2, 4, '--w2-'],
  ['uwaa', 2, 4, '----'],
  ['uwcwac', 0, 5, '-w1c2w3--'], // one compaction of the turn, and one that the user asks for now
  ['uwacceu', 0, 7, '-w1-----'],
])('of %s, drawn from %i and live from %i, fold %s', (letters, startIndex, liveFromIndex, folded) => {
  const timeline = timelineOf(letters);
  const plan = planTurnWork(timeline, { ...options, startIndex, liveFromIndex });
  // The plan is keyed by the item objects themselves, so the lookup needs the very timeline that
  // was planned.
  expect(timeline.map((item) => (plan.has(item) ? item.id : '-')).join('')).toBe(folded);
});

test('a fold is named by its prompt and tells how long the whole stretch took', () => {
  const timeline = timelineOf('uwwa');
  const fold = [...planTurnWork(timeline, { ...options, startIndex: 2 }).values()][0];
  // From the prompt at 1000 ms to the answer at 4000 ms, although `w1` isn't drawn.
  expect(fold).toMatchObject({ key: 'u0', durationMs: 3000, reasoningOnly: false });
  // A recorded duration outranks the timestamps: 65 s instead of the 3 s between them.
  Object.assign(timeline[3] ?? {}, { actionDurationMs: 65_000 });
  const charged = [...planTurnWork(timeline, options).values()][0];
  expect(charged && turnWorkLabel(charged)).toBe('Worked for 1m 5s');
  // Prompt at 1000 ms, answer at 3000 ms; the two compactions and the error after it add nothing.
  const compacted = [...planTurnWork(timelineOf('uwacce'), options).values()][0];
  expect(compacted && turnWorkLabel(compacted)).toBe('Worked for 2s');
  const thought = [...planTurnWork(timelineOf('uta'), options).values()][0];
  expect(thought && turnWorkLabel(thought)).toBe('Thought for 2s');
});

// Seconds are rounded before they are split, so 59.5 s carries over to a full minute, and 0 is
// raised to 1 s.
test.each([
  [0, '1s'],
  [1500, '2s'],
  [59_500, '1m 0s'],
  [3_599_400, '59m 59s'],
  [3_600_000, '1h 0m'],
  [-1, ''],
  [null, ''],
])('%j ms of work read %j', (milliseconds, text) => {
  expect(formatWorkedDuration(milliseconds)).toBe(text);
});
