/*
 * Drives plan mode through a page with a real `PlanModeManager`: a test stores a plan item in chat
 * `a`, presses the buttons that appear, and checks the frames sent, the item and the composer.
 * Replies of the helper are played in with `page.receive`. The cases cover the wizard and the
 * review panel, the cards in the timeline, and what becomes of a decision that is refused, lost or
 * made without a connection. The page is built anew for each test, as the tests change its chats
 * in place.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cutAfter, findMessage } from '../../conversation/rewind/edit-backup.ts';
import type { NewTimelineItem } from '../../core/records.ts';
import { ChatPage } from '../../testing/chat-page.ts';
import { mountComposer } from '../../testing/composer-kit.ts';
import { press as clickOnce } from '../../testing/press.ts';
import { ignoreHastyClicks } from '../../ui/clicks.ts';
import { byId } from '../../ui/dom.ts';
import { PlanModeManager } from './plan-mode-manager.ts';

/**
 * The manager knows a refusal by its text, so the wording matters: an error with other text would
 * count as a failure of the turn.
 */
const REFUSAL = { error: 'No pending plan mode  tool call to respond to' };
/**
 * The spaces around the plan are there to be trimmed: the prompt that implements it has to end in
 * `Build it.`
 */
const REVIEW = { type: 'plan_review', planText: ' Build it. ' };
const options = [{ label: 'A' }, { label: 'B' }];
/**
 * `__proto__` is a hard case for answers kept by question: assigning a string to that name on a
 * plain object stores nothing, and the answer would be lost.
 */
const QUESTIONS = {
  type: 'ask_question',
  toolUseId: 'call',
  questions: [
    { question: '__proto__', options },
    { question: 'Which?', options, multiSelect: true },
  ],
};

let page: ChatPage;

// The composer is mounted first, and the manager is made on the page's hub, where its constructor
// also begins to listen for turns that end.
beforeEach(() => {
  mountComposer();
  page = new ChatPage();
  page.hub.planModeManager = new PlanModeManager(page.hub);
});

afterEach(() => page.close());

/**
 * The given fields win over the defaults, so a test can set another status or chat. Tests look at
 * the returned object afterwards to see the decision, which relies on the timeline holding this
 * very object and not a copy.
 */
function store(fields: object) {
  const item = { sessionId: 'a', status: 'pending', ...fields };
  page.hub.addToTimeline(item as NewTimelineItem, page.a);
  page.show(page.a);
  return item;
}

/**
 * Takes the first match in the document, by a part of the text or by the whole title. It throws
 * when there is none, so a test can't pass by pressing nothing.
 */
function button(text: string): HTMLButtonElement {
  const found = [...document.querySelectorAll('button')].find(
    (one) => one.textContent.includes(text) || one.title === text,
  );
  if (!found) throw new Error(`No button "${text}"`);
  return found;
}

/**
 * Each button is looked up when its turn comes, because the click before it may have drawn new
 * ones: `Submit Answers` can appear after `Next`.
 */
function press(...texts: string[]): void {
  for (const text of texts) button(text).click();
}

/**
 * Counts the options on the whole page from 0. With the options A and B, index 2 is the answer in
 * one's own words. An index that doesn't exist is passed over in silence.
 */
function choose(...indexes: number[]): void {
  for (const index of indexes) document.querySelectorAll<HTMLElement>('.qw-option-main')[index]?.click();
}

function typeOther(text: string): HTMLTextAreaElement {
  const field = document.querySelector<HTMLTextAreaElement>('.qw-other');
  if (!field) throw new Error('No wizard');
  field.value = text;
  // Setting `value` from a script fires no event, so the wizard would not hear of the text without
  // this one.
  field.dispatchEvent(new Event('input'));
  return field;
}

const showsComposer = () => !document.querySelector('.hidden-by-plan-mode, .plan-panel');
/**
 * A prompt frame has no `type`, which is how the tests tell it from the others.
 */
const sentTypes = () => page.hub.frames.map((frame) => ('type' in frame ? frame.type : 'prompt'));

/**
 * On Codex a decision that is sent starts a turn of its own, which the tests below rely on.
 */
function selectCodex(): void {
  const { store: state } = page.hub;
  state.set('modelSelection', { ...state.get('modelSelection'), provider: 'codex', model: 'gpt-6.1-sol' });
}

test('the frames of plan mode change nothing', () => {
  page.show(page.a);
  // A deep copy, since a change made in place would show in a mere reference as well.
  const before = structuredClone(page.a);
  page.receive(page.a, 'plan_mode_enter');
  page.receive(page.a, 'ask_user_question', { tool_use_id: 'call', content: QUESTIONS });
  page.receive(page.a, 'plan_mode_exit', { content: { plan_text: 'Build it.' } });
  expect(page.a).toEqual(before);
  expect(page.hub.frames).toEqual([]);
});

test('the wizard outlasts redraws and chat switches, and sends the answers as they stand at the end', () => {
  const item = store(QUESTIONS);
  expect(button('Next').disabled).toBe(true);
  choose(0);
  press('Next');
  // Picks B, then the own answer, then A. The answer keeps this order of choice and not that of
  // the list, hence `B, mine, A` below.
  choose(1, 2, 0);
  // An own answer that is chosen but blank holds the submission back.
  const field = typeOther('  ');
  expect(button('Submit Answers').disabled).toBe(true);
  typeOther(' mine ');
  // The redraw syncs the dock with the same key and state, so the very same field must still be
  // there with its focus.
  page.hub.renderMessages();
  expect(document.activeElement).toBe(field);
  page.show(page.b);
  expect(showsComposer()).toBe(true);
  page.show(page.a);
  press('Back');
  // The first question takes a single choice, so B replaces the A that was chosen before the
  // switch of chats.
  choose(1);
  press('Next', 'Submit Answers');
  // Compared as text because `__proto__` in an object literal sets the prototype and makes no key,
  // so an expected object couldn't hold this answer.
  expect(JSON.stringify(page.hub.frames)).toBe(
    '[{"type":"ask_user_answer","session_id":"a","tool_use_id":"call","answers":{"__proto__":"B","Which?":"B, mine, A"}}]',
  );
  expect(item).toMatchObject({ status: 'answered', currentIndex: 0 });
  expect(page.texts('.qw-answered-a')).toEqual(['__proto__ → B', 'Which? → B, mine, A']);
  expect(showsComposer()).toBe(true);
  expect(document.activeElement).toBe(byId('input-message'));
});

test("the second click of a double-click doesn't reach the composer that the first has brought back", () => {
  store({ ...QUESTIONS, questions: [{ question: 'Which?', options }] });
  const send = vi.fn();
  byId('btn-send').addEventListener('click', send);
  ignoreHastyClicks();
  choose(0);
  clickOnce(button('Submit Answers'));
  // The 2 marks this as the second click of a double-click. The plain click after it has to get
  // through, which shows that the button itself works.
  clickOnce(byId('btn-send'), 2);
  expect(send).not.toHaveBeenCalled();
  clickOnce(byId('btn-send'));
  expect(send).toHaveBeenCalledOnce();
});

// The items lie in chat `a` but name `b`. Both planning buttons are disabled, so a click on them
// does nothing, while the toggle of the plan works on the chat on screen.
test("a branch's copies of plan items can be read, and decide nothing in the chat that they came from", () => {
  store({ ...REVIEW, status: 'approved', sessionId: 'b' });
  store({ type: 'plan_enter', status: 'superseded', sessionId: 'b' });
  press('Review Plan', 'Allow Planning', 'Skip');
  expect(page.texts('.plan-text')).toEqual(['Build it.']);
  expect(page.hub.frames).toEqual([]);
});

// The header and the answer are objects where text belongs. They have to read as empty, not as
// `[object Object]`.
test('answers of a damaged chat read as missing', () => {
  store({
    ...QUESTIONS,
    status: 'answered',
    questions: [{ header: {}, question: 'Why?' }],
    answers: { 'Why?': {} },
  });
  expect(page.texts('.qw-answered-pair span')).toEqual(['Q:', 'Why? → (no answer)']);
});

test('questions without a call can be cancelled too', () => {
  store({ ...QUESTIONS, toolUseId: undefined });
  press('Cancel');
  // The call's id goes out as an empty string, and no answers go with it.
  expect(page.hub.frames).toEqual([
    { type: 'ask_user_answer', session_id: 'a', tool_use_id: '', answers: {} },
  ]);
  expect(page.texts('.qw-cancelled-notice')).toEqual(['Questions cancelled']);
  expect(showsComposer()).toBe(true);
});

// Both items are pending, yet neither gives a panel: the first has no question to show, and the
// second names a chat other than the one that holds it.
test.each([
  ['questions without a question', { ...QUESTIONS, questions: 'none' }],
  ['a review of a chat that is gone', { ...REVIEW, sessionId: 'gone' }],
])('%s: the composer stays', (_, fields) => {
  store(fields);
  expect(showsComposer()).toBe(true);
});

test('the dock lets go when no chat is open', () => {
  store(REVIEW);
  page.hub.store.setActiveChat(null);
  page.hub.renderMessages();
  expect(showsComposer()).toBe(true);
});

// `sendToServer` notes a decision for later after the frame has left. Here `send` returns false,
// so the reconnect finds nothing to send, and the item must be the same as before the click.
test.each([
  ['Cancel', QUESTIONS],
  ['1. Implement', REVIEW],
  ['2. Implement', REVIEW],
  ['Allow Planning', { type: 'plan_enter', status: 'superseded' }],
])('"%s" without a connection only tells so, and is not sent later by itself', async (text, fields) => {
  const item = store(fields);
  const before = structuredClone(item);
  page.hub.wsManager.send = () => false;
  press(text);
  page.hub.planModeManager.handleReconnect();
  await Promise.resolve();
  expect(item).toEqual(before);
  // The first entry is the stored item itself, so exactly one error may follow it.
  expect(page.a.timeline?.slice(1)).toMatchObject([{ type: 'error', content: 'Not connected to server' }]);
});

// Proposing changes marks the review with `proposeInChat`. The dock then passes over it, though it
// is still pending, and the wizard behind it appears.
test('a review goes before questions; proposing changes sends nothing and leaves it pending', () => {
  page.a.planModeState = { active: true, statusText: 'Planning' };
  const review = store(REVIEW);
  store(QUESTIONS);
  expect(document.querySelector('.qw-wizard')).toBeNull();
  press('3. Propose Changes');
  expect(document.querySelector('.qw-wizard')).not.toBeNull();
  expect(review).toMatchObject({ status: 'pending', proposeInChat: true });
  expect(byId('plan-mode-pill-slot').textContent).toBe('IN PLAN MODE');
  expect(page.hub.frames).toEqual([]);
});

// The approval has begun a Codex turn, so the order has to be response, stop, and then the prompt
// after `stopped` has come in.
test("on Codex the plan's prompt waits until the turn of the approval has stopped", () => {
  selectCodex();
  const startTurn = vi.fn();
  page.hub.aiProviderAnalytics.startTurn = startTurn;
  page.hub.ttfwAnalytics.startTurn = startTurn;
  store(REVIEW);
  press('2. Implement');
  const turn = { chatId: 'a', provider: 'codex', turnId: expect.stringMatching(/^a:plan:\d+$/) };
  // One mock serves both kinds of analytics, so its calls show their order too: the first gets the
  // bare turn, the second also the route.
  expect(startTurn.mock.calls).toMatchObject([[turn], [{ ...turn, routePriority: 'byo' }]]);
  expect(sentTypes()).toEqual(['plan_mode_response', 'stop']);
  page.receive(page.a, 'stopped');
  expect(sentTypes()).toEqual(['plan_mode_response', 'stop', 'prompt']);
  expect(page.a.timeline?.findLast(({ type }) => type === 'user')).toMatchObject({
    bubbleVariant: 'plan',
    content: expect.stringMatching(
      /^Implement this approved plan in this thread now\.\n.*\n\nApproved plan:\nBuild it\.$/s,
    ),
  });
  expect(page.hub.isChatProcessing('a')).toBe(true);
});

// With the default provider the approval begins no turn, so the prompt leaves at once. The refusal
// comes in while that prompt's turn runs, and must not be taken for its failure.
test("the helper's refusal of an approval doesn't end the turn that implements the plan", () => {
  const review = store(REVIEW);
  press('2. Implement');
  expect(sentTypes()).toEqual(['plan_mode_response', 'prompt']);
  page.receive(page.a, 'error', REFUSAL);
  expect(page.hub.isChatProcessing('a')).toBe(true);
  expect(review.status).toBe('approved');
  expect(page.all('.error-entry')).toEqual([]);
});

// A null prompt stands for a choice after which nothing is to follow: its refusal must pass
// without a prompt or an error, and must leave the chat idle.
test.each([
  ['claude', 'Allow Planning', 'Planning approved. Research and plan before you make changes.'],
  ['codex', 'Allow Planning', 'Planning approved. Research and plan before you make changes.'],
  ['claude', 'Submit Answers', 'My answers to your questions:\n\n- Which? → B, A'],
  ['codex', 'Submit Answers', 'My answers to your questions:\n\n- Which? → B, A'],
  ['codex', 'Skip', null],
  ['claude', 'Cancel', null],
  ['codex', 'Cancel', null],
])(
  'what the helper refuses on %s after "%s" goes out as a prompt, once',
  async (provider, choice, prompt) => {
    if (provider === 'codex') selectCodex();
    if (choice === 'Allow Planning' || choice === 'Skip') store({ type: 'plan_enter', status: 'superseded' });
    else store({ ...QUESTIONS, questions: QUESTIONS.questions.slice(1) });
    if (choice === 'Submit Answers') choose(1, 0);
    press(choice);
    expect(page.hub.isChatProcessing('a')).toBe(provider === 'codex');
    // The first refusal takes the noted prompt off the list. The second finds the list empty and
    // must send nothing more.
    for (let refusals = 0; refusals < 2; refusals += 1) {
      page.receive(page.a, 'error', REFUSAL);
      await Promise.resolve();
    }
    const sent = page.hub.frames.flatMap((frame) => ('type' in frame ? [] : [frame.prompt]));
    expect(sent).toEqual(prompt === null ? [] : [prompt]);
    expect(page.hub.isChatProcessing('a')).toBe(prompt !== null);
    expect(page.all('.error-entry')).toEqual([]);
  },
);

/**
 * The call's id doubles as the question, so a prompt shows which of the items it answers.
 */
const oneQuestion = (toolUseId: string) => ({
  ...QUESTIONS,
  toolUseId,
  questions: [{ question: toolUseId, options }],
});

const sentPrompts = () => page.hub.frames.flatMap((frame) => ('type' in frame ? [] : [frame.prompt]));

test.each(['claude', 'codex'])(
  'each of two questions is answered on %s, although both are refused',
  async (provider) => {
    if (provider === 'codex') selectCodex();
    for (const id of ['first', 'second']) store(oneQuestion(id));
    // The dock shows the last pending item, so `second` is answered before `first`.
    for (const answer of ['second → A', 'first → A']) {
      choose(0);
      press('Submit Answers');
      page.receive(page.a, 'error', REFUSAL);
      await Promise.resolve();
      expect(sentPrompts().at(-1)).toContain(answer);
      // Ends the turn of the prompt, so that the next round starts with an idle chat.
      page.receive(page.a, 'done');
    }
  },
);

test('a half-written answer of one’s own is kept with its question', () => {
  const item = store(oneQuestion('first'));
  // The index just after the options, here 2, is the answer in one's own words.
  choose(options.length);
  typeOther('Half an ans');
  expect(item).toMatchObject({ draft: { first: { other: 'Half an ans' } } });
});

test('answers that a lost connection took along go out as prompts, and those that were taken up stay', async () => {
  // `done` and `stopped` end a turn that no prompt began, which makes the manager forget the
  // decision. The third answer gets no word back and is the one left to send on reconnect.
  for (const end of ['done', 'stopped', null] as const) {
    store(oneQuestion(end ?? 'lost'));
    choose(0);
    press('Submit Answers');
    if (end) page.receive(page.a, end);
  }
  page.hub.planModeManager.handleReconnect();
  await Promise.resolve();
  expect(sentPrompts()).toEqual(['My answers to your questions:\n\n- lost → A']);
});

test('a decided plan opens on request, without its scripts, and the keyboard stays on its button', () => {
  store({ ...REVIEW, status: 'rejected', planText: '**Go**<script>1</script>', feedback: '<b>No</b>' });
  expect(page.all('.plan-text')).toEqual([]);
  press('Review Plan');
  // The plan is drawn as Markdown, so `**Go**` turns bold, while the feedback is plain text and
  // shows its tags as typed.
  expect(page.texts('.plan-text strong, .plan-feedback')).toEqual(['Go', 'Feedback: <b>No</b>']);
  expect(page.all('script')).toEqual([]);
  // The redraw has relabelled the toggle, so the focus must be on the button that now says `Hide
  // Plan`.
  expect(document.activeElement).toBe(button('Hide Plan'));
});

test.each([
  [QUESTIONS, 'Cancel'],
  [REVIEW, '1. Implement'],
  [REVIEW, '2. Implement'],
])('nothing is decided while a later message is rewound: %#', (fields, choice) => {
  selectCodex();
  const item = store(fields);
  // The message comes after the plan item, so the cut leaves the item, and its panel can still be
  // pressed.
  page.hub.addToTimeline({ type: 'user', content: 'later' }, page.a);
  const message = findMessage(page.a, 0);
  const backup = message && cutAfter(page.a, message, true);
  const alert = vi.fn();
  page.hub.modals.showAppAlertModal = alert;
  press(choice);
  // The refusal to decide has to come before any change: no frame, the item still pending, and the
  // backup of the cut still the same, so the rewind can be undone.
  expect([page.hub.frames, item.status, page.a.editBackup]).toEqual([[], 'pending', backup]);
  expect(alert).toHaveBeenCalledOnce();
});
