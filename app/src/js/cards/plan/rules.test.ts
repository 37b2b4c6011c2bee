/*
 * Pins down how stored questions, answers and drafts are read back, and how the events of a turn
 * change pending items and planning. The first half feeds malformed or partial data to the readers
 * in questions.ts and compares the result. The second half builds a chat with given pending items,
 * applies one event by name, and checks the reported change, the statuses and the planning state.
 * Each table row is a case of its own with a fresh chat.
 */
import { expect, test } from 'vitest';
import type { AskQuestionItem, Chat, TimelineItem } from '../../core/records.ts';
import { createTestChat } from '../../testing/test-hub.ts';
import { applyDesync, applyReply, applyTurnEnd, PHASE } from './plan-state.ts';
import {
  buildWizardStateFromPendingItem,
  getQuestionAnswerSummary,
  normalizeQuestions,
} from './questions.ts';

/**
 * Lets a test state only the fields that matter to it. The cast hides the missing ones, so the
 * code under test must not need them.
 */
const stored = (fields: object) => fields as AskQuestionItem;

test('stored questions are cut to four and mended', () => {
  // Only the first option has a usable label. It is trimmed, and its numeric description becomes
  // empty; the blank label, the numeric label and the null entry fall away.
  const options = [{ label: ' A ', description: 7 }, { label: ' ' }, { label: 3 }, null];
  // Five entries, one more than is kept. With the first two taken out below, two must remain.
  const list = [{ header: '  Spawn point rules ', options, multiSelect: 'yes' }, null, {}, {}, {}];
  const [first, second, ...rest] = normalizeQuestions(list);
  expect(first).toEqual({
    header: 'Spawn point ',
    question: 'Spawn point ',
    options: [{ label: 'A', description: '' }],
    multiSelect: true,
  });
  expect(second).toEqual({ header: 'Question', question: 'Question', options: [], multiSelect: false });
  expect(rest).toHaveLength(2);
  expect(normalizeQuestions('none')).toEqual([]);
});

// The third row has the text of the second kind of list but allows one choice only, so "A, B" is
// not split and counts as free text.
test.each([
  ['A, B [Note: soon ] ', true, { selectedOptions: ['A', 'B'], otherText: '', note: 'soon' }],
  ['A, mine', true, { selectedOptions: ['A', 'mine'], otherText: 'mine', note: '' }],
  ['A, B', false, { selectedOptions: ['A, B'], otherText: 'A, B', note: '' }],
  ['', false, { selectedOptions: [], otherText: '', note: '' }],
])('the answer "%s" (several: %s) is read back', (answer, multiSelect, summary) => {
  const options = ['A', 'B'].map((label) => ({ label, description: '' }));
  const question = { header: 'H', question: 'Q', options, multiSelect };
  expect(getQuestionAnswerSummary(stored({ answers: { Q: answer } }), question)).toEqual(summary);
});

// There are three questions, so 2 is the highest index: 7 is pulled down to it and -1 up to 0.
test.each([
  [7, 2],
  [-1, 0],
  [1.5, 1],
  ['1', 0],
])('a wizard stored at %s opens at %s, with what is usable of its draft', (currentIndex, opened) => {
  const questions = ['a', 'b', 'c'].map((question) => ({ question }));
  // Of the selected values only "A" is usable, since " " is blank and 4 is no text. The numeric
  // free text is read as empty.
  const draft = { a: { selected: ['A', ' ', 4], other: 5 } };
  const state = buildWizardStateFromPendingItem(createTestChat(), stored({ questions, currentIndex, draft }));
  expect(state.currentIndex).toBe(opened);
  expect(state.drafts.get('a')).toEqual({ selected: ['A'], other: '' });
});

/**
 * Gives each event one signature, so the table can name it and the test body can call it without
 * cases.
 */
const EVENTS = {
  done: (chat: Chat) => applyTurnEnd(chat, 'done'),
  stopped: (chat: Chat) => applyTurnEnd(chat, 'stopped'),
  'a reply at work': (chat: Chat) => applyReply(chat, 'On it.', true),
  'a dismissal at work': (chat: Chat) => applyReply(chat, 'It Timed Out.', true),
  'a reply at rest': (chat: Chat) => applyReply(chat, 'On it.', false),
  refusal: applyDesync,
};

test.each([
  // event, pending items, their statuses after it, planning goes on, changed
  ['done', ['ask_question'], ['pending'], true, false],
  ['done', [], [], false, true],
  ['stopped', ['ask_question'], ['superseded'], false, true],
  ['stopped', ['ask_question', 'plan_review'], ['superseded', 'pending'], true, true],
  ['a reply at work', ['ask_question'], ['pending'], true, false],
  ['a dismissal at work', ['ask_question'], ['superseded'], true, true],
  ['a reply at rest', ['ask_question'], ['superseded'], false, true],
  ['a reply at rest', ['plan_enter'], ['pending'], true, false],
  [
    'refusal',
    ['plan_enter', 'plan_review', 'ask_question'],
    ['superseded', 'superseded', 'pending'],
    false,
    true,
  ],
] as const)('%s with %j pending', (event, types, statuses, active, changed) => {
  // The statuses are read from these same objects after the event, so this relies on the rules
  // changing items in place.
  const items = types.map((type) => ({ type, status: 'pending' }));
  const planModeState = { active: true, statusText: PHASE.researching };
  const chat = createTestChat({ timeline: items as TimelineItem[], planModeState });
  expect(EVENTS[event](chat)).toBe(changed);
  expect(items.map(({ status }) => status)).toEqual(statuses);
  // While planning goes on, the text must still be the one it began with. None of these rows
  // starts from "Planning - Complete", which alone would be replaced.
  expect(chat.planModeState).toEqual({ active, statusText: active ? PHASE.researching : PHASE.complete });
});
