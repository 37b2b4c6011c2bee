/** The chat on screen, from the operations that frames call to what the user sees. */
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Chat, StatusItem, TimelineItem } from '../../core/records.ts';
import { loadStyles } from '../../testing/load-styles.ts';
import { createTestChat, createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { scrollChatMessagesToEndNow } from '../../ui/chat-scroll.ts';
import { el } from '../../ui/dom.ts';
import { COMMAND_HINT_TRUNCATION_MARKER } from '../activity/command-text.ts';
import { StatusManager } from '../activity/status-manager.ts';
import { DiffPreview } from '../diffs/diff-preview.ts';
import { MessageRenderer } from './message-renderer.ts';

// Vitest hoists this call above the imports, so modules that import the address lookup get the
// stub from the start. Moving it below the setup would change nothing.
vi.mock('../../setup/sign-in/api-validation.ts', () => ({ resolveEdgeUrlForApiKey: () => '' }));

/**
 * These are made anew before each test. Functions at the top level may use them only once a test
 * runs, since they are still undefined while the tests are being collected.
 */
let hub: TestHub;
let chat: Chat;
let other: Chat;
let list: HTMLElement;
let scroller: HTMLElement;

// The real styles are needed because many tests below measure boxes, colours and scroll positions.
// Once is enough: the teardown empties only the body.
beforeAll(loadStyles);

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // The id matters: `messageList()` looks the list up by it, so the renderer draws into this
  // element without being handed it.
  list = el('div', { id: 'messages', class: 'messages' });
  // A fixed height makes the chat overflow, without which `scrollTop` would stay 0 and the tests
  // about reading further up would prove nothing.
  scroller = el(
    'div',
    { id: 'chat-messages-scroll', class: 'chat-scroll', style: { height: '600px' } },
    list,
  );
  document.body.append(scroller, el('section', { id: 'chat-welcome' }));
  // The first chat is the one on screen until a test calls `setActiveChat`; `other` is the one in
  // the background.
  chat = createTestChat({ id: 'a' });
  other = createTestChat({ id: 'b' });
  hub = createTestHub({ chats: [chat, other] });
  // The hub gets the real status manager, renderer and diff preview, so a call such as
  // `hub.showStatus` runs through to the elements that the tests read.
  hub.statusManager = new StatusManager(hub);
  hub.messageRenderer = new MessageRenderer(hub);
  hub.diffPreview = new DiffPreview(hub);
});

afterEach(() => {
  // A turn that went on would put its "Working" row into the next test's list.
  for (const { id } of [chat, other]) hub.stopProcessingChat(id);
  document.body.replaceChildren();
  // Some tests replace the clock. The next one would wait forever in `frames` or `setTimeout` if
  // the fake timers stayed.
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * `requestAnimationFrame` serves as the promise's executor: it takes `resolve` as its callback, so
 * each round ends with the next frame. Two rounds by default let work run that the first frame has
 * put off to the second.
 */
const frames = async (count = 2) => {
  for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
};

/** What a user reads, but for the rows under the messages: a line for each element of the list. */
const lines = () =>
  [...list.children].map((element) => element.querySelector('.message-content')?.textContent.trim() ?? '');

/**
 * Leaves two items in the timeline, the prompt and an open "Thinking" step. The prompt is drawn
 * before the step starts, so the step's row comes below it.
 */
function startTurn(prompt: string): void {
  hub.addToTimeline({ type: 'user', content: prompt }, chat);
  hub.startProcessingChat(chat.id);
  hub.beginTurnActionCost(chat.id, false);
  hub.renderMessages();
  hub.showStatus('Thinking');
}

/**
 * The open step and thought are closed before the chat stops, and the fold comes last, when the
 * footer already has its cost and time. The 65,000 ms show up there as "1m5s".
 */
function endTurn(): void {
  hub.hideStatus();
  hub.messageRenderer.finalizeThinkingInChat(chat.id);
  hub.stopProcessingChat(chat.id);
  hub.syncLatestTurnActionCost(chat.id, 65_000);
  hub.messageRenderer.collapseFinishedTurn(chat.id);
}

test('a turn unfolds as rows, a card and replies, and folds behind its answer', () => {
  startTurn('Fix <b>it</b>');
  expect(lines()).toEqual(['Fix it', 'Thinking']);
  hub.showStatus('Searching', 'Respawn');
  // Searching and reading are steps of one kind of box: the second joins the first in a single
  // group instead of starting a row of its own in the list.
  hub.showStatus('Reading L1-9', 'game.Pads');
  expect(list.querySelectorAll('.search-group-body > .message-status')).toHaveLength(2);
  hub.addAgentTextMessage('I found it.', chat);
  hub.hideStatus();
  hub.showStatus('Editing', 'game.Pads');
  const diff = { path: 'game.Pads', chatMessageIndex: 0, originalContent: '', editedContent: 'x' };
  const frame = { ...diff, diff: [{ type: 'added', lineNum: 1, content: 'x' }] };
  hub.showDiffPreviewToChat(frame, chat, true);
  // The same frame comes twice on purpose. It must give one card and one entry in `chat.diffs`,
  // which the checks after the turn count.
  hub.showDiffPreviewToChat(frame, chat, true);
  // The card is put above the row of the step that still runs, so the live row remains the last
  // element.
  expect(list.lastElementChild?.classList).toContain('status-active');
  hub.addTurnActionCost(chat.id, 1.25, hub.getTurnActionCostMeta());
  hub.addAgentTextMessage('Done.', chat);
  // Two replies are in the list by now, but the turn has one footer, which the last reply carries.
  expect(list.querySelectorAll('.message-action-row')).toHaveLength(1);
  endTurn();

  const types = chat.timeline?.map((item) => (item.type === 'status' ? item.text : item.type));
  // The slice leaves out the prompt and the "Thinking" step. That step is checked by pattern
  // further down, as its duration depends on the clock.
  expect(types?.slice(2)).toEqual([
    'Searched Respawn',
    'Read L1-9 game.Pads',
    'assistant',
    'Edited game.Pads',
    'diff',
    'assistant',
  ]);
  expect(types?.[1]).toMatch(/^Thought for \d/);
  expect(chat.diffs).toHaveLength(1);
  expect(list.querySelector('.turn-work .inline-diff')).not.toBeNull();
  expect(list.lastElementChild?.textContent).toContain('Done.');
  // The decimal sign depends on the locale, so both "1.25" and "1,25" pass.
  expect(list.lastElementChild?.textContent).toMatch(/1[.,]25 .* used · 1m5s$/);

  hub.renderMessages();
  // Folding a finished turn keeps its live elements, but a turn drawn anew comes without its card
  // until the header is clicked. The click has to build it, and build it once.
  expect(list.querySelector('.inline-diff')).toBeNull();
  list.querySelector<HTMLElement>('.turn-work-header')?.click();
  expect(list.querySelectorAll('.turn-work.expanded .inline-diff')).toHaveLength(1);
});

test('a vague step is seen while it runs, and leaves nothing', () => {
  startTurn('Go');
  hub.showStatus('Reading scripts');
  expect(lines().at(-1)).toContain('Reading scripts');
  hub.showStatus('Editing', '/tmp/x/scratch.lua');
  hub.showStatus('Editing', 'game.A');
  // Three edits in a row share one row, which goes on to the next script. Only the last name is
  // left when the step ends: "Edited game.B".
  hub.showStatus('Editing', 'game.B');
  expect(lines().filter((line) => line.startsWith('Editing'))).toHaveLength(1);
  hub.hideStatus();
  expect(lines().slice(-1)).toEqual(['Edited game.B']);
  // The two are the "Thinking" step that `startTurn` opened and the edit. "Reading scripts" names
  // no target, so it's dropped from the timeline when the next step begins.
  expect(chat.timeline?.filter(({ type }) => type === 'status')).toHaveLength(2);
});

test('a turn that has gone silent shows that it works on, until its next step', () => {
  vi.useFakeTimers({ now: 1_000_000 });
  startTurn('Go');
  hub.hideStatus();
  hub.statusManager.noteStreamActivity(chat.id);
  // The silence is counted from the last stream activity. At 4,999 ms there is no row, and one
  // millisecond later "Working" appears.
  vi.advanceTimersByTime(4999);
  expect(list.querySelector('.status-active')).toBeNull();
  vi.advanceTimersByTime(1);
  expect(lines().at(-1)).toBe('Working');
  // A "Working" step from outside takes over the row that the silence has brought up, so there is
  // still one.
  hub.showStatus('Working');
  expect(lines().filter((line) => line === 'Working')).toHaveLength(1);
  vi.advanceTimersByTime(2000);
  hub.hideStatus();
  // The time runs from the start of the turn: 4,999 + 1 + 2,000 ms make 7 s. Counted from the
  // moment the row appeared it would be 2 s.
  expect(chat.timeline?.at(-1), 'since the turn began').toMatchObject({
    text: 'Worked for 7s',
    finalized: true,
  });
});

test('a silent turn shows that it works on beside a thought too, below whatever comes, until its next step', () => {
  vi.useFakeTimers({ now: 1_000_000 });
  startTurn('Go');
  // Stream activity is noted before the update, as a thought that arrives is itself a sign of life
  // and starts the count of silence again.
  const think = (itemId: string, completed: boolean, summaryIndex = 0) => {
    hub.statusManager.noteStreamActivity(chat.id);
    const update = { itemId, summaryIndex, text: 'The pads reset.', completed };
    hub.messageRenderer.upsertThinkingInChat(chat.id, update);
  };
  const live = () => [...list.querySelectorAll('.status-active')];
  // Sorted by where the elements are seen, since styles can place an element elsewhere than its
  // order in the list says.
  const lowest = () =>
    [...list.children].sort((a, b) => a.getBoundingClientRect().top - b.getBoundingClientRect().top).at(-1);
  think('r1', true);
  vi.advanceTimersByTime(10_000);
  expect(lines().at(-1)).toBe('Working');
  think('r2', false);
  // Two things are checked at once: there is a single live row, and it is the lowest on screen
  // although the thought came after it.
  expect(live()).toEqual([lowest()]);
  hub.showStatus('Reading scripts');
  expect(live().map(({ textContent }) => textContent)).toEqual(['Reading scripts']);
  // A finished thought ends the vague step before it, which leaves nothing behind. No live row is
  // due until the turn has been silent for long enough again.
  think('r3', true);
  expect(live()).toEqual([]);
});

// With one `li + li` anywhere, the browser styles much of the chat anew whenever its list gains or loses an element.
test('no style joins two bare tags as siblings', () => {
  const readSelectors = (rule: CSSRule): string[] => {
    if (rule instanceof CSSImportRule) return [...(rule.styleSheet?.cssRules ?? [])].flatMap(readSelectors);
    if (rule instanceof CSSStyleRule) return [rule.selectorText];
    return rule instanceof CSSGroupingRule ? [...rule.cssRules].flatMap(readSelectors) : [];
  };
  const selectors = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules].flatMap(readSelectors));
  // Without this check the next one would also pass if no styles had been loaded at all.
  expect(selectors).toContain('.message-status');
  // The tag must follow the start or a space, so `li + li` and `ul > li + li` are found, but `.row
  // + li` isn't: there a class stands before the sign.
  expect(selectors.filter((selector) => /(?:^| )[a-z\d]+ [+~] [a-z]/.test(selector))).toEqual([]);
});

test.each(['\u0378', '\uE000', '\x1B'])(
  '%j, which no font has, is a box among words and not a logo',
  (sign) => {
    const widthIn = (fontFamily: string) => {
      const text = new Text(`a ${sign} b`);
      document.body.append(el('p', { style: { 'font-family': fontFamily } }, text));
      // The range covers only the character at offset 2, between the two spaces, so the letters
      // around it don't count towards the width.
      const range = new Range();
      range.setStart(text, 2);
      range.setEnd(text, 3);
      return range.getBoundingClientRect().width;
    };
    // Equal widths, to within 0.05 px, tell that both font lists draw the sign with the same
    // glyph. The next line shows that the font asked for by name would draw it wider, so the
    // comparison can tell them apart.
    expect(widthIn('var(--sans)')).toBeCloseTo(widthIn('"JetBrains Mono"'), 1);
    expect(widthIn('"Mona Sans"')).toBeGreaterThan(widthIn('var(--sans)') + 1);
  },
);

test('a thought is formatted only while it is open', () => {
  startTurn('Go');
  const think = (end: string, completed = false) => {
    const text = `I think of the pads, *${end}*`;
    hub.messageRenderer.upsertThinkingInChat(chat.id, { itemId: 'r', summaryIndex: 0, text, completed });
  };
  const toggle = () => list.querySelector<HTMLElement>('.thinking-header')?.click();
  // The `em` exists only once the Markdown has been formatted, so it tells whether that work was
  // done, and for which text.
  const formatted = () => list.querySelector('.thinking-part em')?.textContent;
  think('one');
  expect(formatted()).toBeUndefined();
  toggle();
  expect(formatted()).toBe('one');
  think('two');
  expect(formatted()).toBe('two');
  toggle();
  think('three', true);
  // The thought is closed when "three" arrives, so its formatted part still holds "two". Opening
  // it is what brings it up to date.
  expect(formatted()).toBe('two');
  toggle();
  expect(formatted()).toBe('three');
});

test('a thought is a headline until it says more, and calm while it changes', () => {
  vi.useFakeTimers({ now: 1_000_000 });
  startTurn('Go');
  const think = (text: string, completed = false) =>
    hub.messageRenderer.upsertThinkingInChat(chat.id, { itemId: 'r', summaryIndex: 0, text, completed });
  // While one headline gives way to another, both are in the row. The one marked `flip-out` is on
  // its way out and doesn't count.
  const headline = () =>
    list.querySelector('.status-thinking-headline .status-detail:not(.flip-out)')?.textContent;
  think('**Looking**');
  expect(headline()).toBe('Looking');
  vi.advanceTimersByTime(100);
  think('**Looking at**');
  think('**Looking at pads**');
  // Updates that come soon after a change are held back: at 100 ms the row still says "Looking".
  // At 240 ms it shows the newest text, having skipped "Looking at".
  expect(headline()).toBe('Looking');
  vi.advanceTimersByTime(140);
  expect(headline()).toBe('Looking at pads');
  expect(list.querySelector('.message-thinking')).toBeNull();

  // Prose after the bold line turns the headline into a thought. Its row goes from the list and
  // its step from the timeline, where only the prompt and the thought are left.
  think('**Looking at pads**\n\nThey <i>reset</i>.', true);
  expect(list.querySelector('.status-thinking-headline')).toBeNull();
  list.querySelector<HTMLElement>('.thinking-header')?.click();
  // The tags are read as characters here, which shows that markup in a thought is displayed and
  // not interpreted.
  expect(list.querySelector('.message-thinking')?.textContent).toContain('They <i>reset</i>.');
  expect(chat.timeline?.map(({ type }) => type)).toEqual(['user', 'thinking']);
});

test('what happens in another chat shows when it is opened', () => {
  hub.startProcessingChat(other.id);
  hub.statusManager.saveToChat(other.id, 'Searching', 'a');
  hub.statusManager.saveToChat(other.id, 'Searching', 'b');
  hub.statusManager.saveToChat(other.id, 'Reading scripts');
  hub.statusManager.saveToChat(other.id, 'Running', 'command', 'print(1)');
  // The output finds its step by the text of the command, also in a chat that isn't on screen.
  hub.statusManager.attachCommandOutput(other.id, 'print(1)', '1 <b>');
  expect(lines()).toEqual([]);
  hub.store.setActiveChat(other.id);
  hub.renderMessages();
  // Each new step has ended the one before, so of the four only the command is live when the chat
  // is drawn for the first time.
  expect(list.querySelectorAll('.status-active')).toHaveLength(1);
  expect(list.querySelector('.status-command-output-text')?.textContent).toBe('1 <b>');
  hub.addAgentTextMessage('For the first chat', chat);
  expect(list.textContent).not.toContain('For the first chat');
  hub.statusManager.finalizeInChat(other.id);
  // Two searches with different targets remain two steps, unlike edits in a row, while the vague
  // "Reading scripts" is gone.
  expect(other.timeline?.map((item) => item.type === 'status' && item.text)).toEqual([
    'Searched a',
    'Searched b',
    'Ran command',
  ]);
});

test('work in another chat makes that chat the newest, not the one that is read', () => {
  hub.startProcessingChat(other.id);
  const works = [
    () => hub.statusManager.saveToChat(other.id, 'Editing', 'a'),
    () => hub.statusManager.saveToChat(other.id, 'Editing', 'a', 'print(1)'),
    () => hub.addAgentTextMessage('Done.', other),
  ];
  for (const work of works) {
    // Set back before each piece of work, so that each of the three has to move the time by itself
    // and can't pass on what an earlier one did.
    other.updatedAt = 2;
    work();
    expect(other.updatedAt).toBeGreaterThan(2);
  }
  expect(chat.updatedAt).toBe(1);
});

const steps = () => (chat.timeline ?? []).filter((item): item is StatusItem => item.type === 'status');

function open({ id }: Chat): void {
  hub.store.setActiveChat(id);
  // Draws even if the chat was already the active one, so tests also use this to have the chat on
  // screen rebuilt from its timeline.
  hub.renderMessages();
}

/** As the handler of the helper's hints does. */
function hint(label: string, detail = '', command = ''): void {
  // `showStatus` names no chat and works on the one on screen. For a chat in the background the
  // step has to be saved with its id.
  if (hub.store.get('activeChatId') === chat.id) hub.showStatus(label, detail, command);
  else hub.statusManager.saveToChat(chat.id, label, detail, command);
}

function closeSteps(): void {
  if (hub.store.get('activeChatId') === chat.id) hub.hideStatus();
  else hub.statusManager.finalizeInChat(chat.id);
}

// The tests of this block run once for each row. The second entry is a function because `chat` and
// `other` have no value yet when the table is built; it's called in `beforeEach`.
describe.each([
  ['on screen', () => open(chat)],
  ['in the background', () => open(other)],
])('steps %s', (_, look) => {
  // Runs after the outer `beforeEach`, which makes the hub and the chats. No "Thinking" step is
  // opened here, so the steps that a test counts are all its own.
  beforeEach(() => {
    hub.addToTimeline({ type: 'user', content: 'Go' }, chat);
    hub.startProcessingChat(chat.id);
    look();
  });

  test.each([
    ['before', ['', 'game.A\ngame.B']],
    ['after', ['game.A\ngame.B', '']],
  ])('a bare label %s the same one with scripts leaves their step', (_, details) => {
    // A detail names one script per line, and the row joins them with a dot. An empty detail,
    // whether it comes first or last, must neither start a second step nor wipe out the names.
    for (const detail of details) hint('Editing scripts', detail);
    closeSteps();
    open(chat);
    expect(steps().map(({ text }) => text)).toEqual(['Edited scripts game.A • game.B']);
    expect(lines()).toContainEqual(expect.stringMatching(/^Edited scripts +game\.A • +game\.B$/));
  });

  test('each call of a command is a step with its own output, and keeps its whole code', () => {
    const whole = `print(1)\n${'wait()\n'.repeat(20)}print(2)`;
    // The hint holds only the first 40 characters and the marker, while the output comes with the
    // whole command. The step must be matched by that beginning and then take over the full code.
    const cut = whole.slice(0, 40) + COMMAND_HINT_TRUNCATION_MARKER;
    hint('Running Studio command');
    hint('Running Studio command', '', cut);
    // A hint that repeats a command whose output is still awaited is the same call, so the bare
    // label and both cut hints make one step.
    hint('Running Studio command', '', cut);
    hub.statusManager.attachCommandOutput(chat.id, whole, 'first');
    hint('Running Studio command', '', 'print(3)');
    hint('Running Studio command', '', 'print(4)');
    hub.statusManager.attachCommandOutput(chat.id, 'print(4)', 'third');
    // The earlier `print(4)` already has its output, so the same code again is a new call. That is
    // why the list ends with two of them, the last without output.
    hint('Running Studio command', '', 'print(4)');
    closeSteps();
    expect(steps().map(({ command, commandOutput }) => [command, commandOutput])).toEqual([
      [whole, 'first'],
      ['print(3)', undefined],
      ['print(4)', 'third'],
      ['print(4)', undefined],
    ]);
  });

  test.each([
    ['Running Studio command', '', 'print(1)', 'Ran Studio command'],
    ['Running Python', '', 'x = 1\n'.repeat(1000), 'Ran Python'],
    ['Searching', '"Spawn" in game.Pads', '', 'Searched "Spawn" in game.Pads'],
    ['Reading L1-9', 'game.Pads', '', 'Read L1-9 game.Pads'],
    ['Editing scripts', 'game.A\ngame.B', '', 'Edited scripts game.A • game.B'],
  ])('"%s" goes on in its row after a change of chats', (label, detail, command, settled) => {
    hint(label, detail, command);
    open(other);
    open(chat);
    // Opening the chat again has rebuilt the row from the timeline. The repeated hint must find
    // that row, also for a command of 6,000 characters, rather than add a second.
    hint(label, detail, command);
    expect(list.querySelectorAll('.message-status')).toHaveLength(1);
    open(chat);
    closeSteps();
    expect(steps().map(({ text }) => text)).toEqual([settled]);
  });

  test('a step that moved on to another script names that one, wherever it ends', () => {
    hint('Editing', 'game.A');
    hint('Editing', 'game.B');
    open(chat);
    expect(lines().at(-1)).toMatch(/^Editing +game\.B$/);
    open(other);
    closeSteps();
    expect(steps().map(({ text }) => text)).toEqual(['Edited game.B']);
  });

  test('a headline is over when another thought begins with prose', () => {
    const update = { summaryIndex: 0, completed: false };
    hub.messageRenderer.upsertThinkingInChat(chat.id, { ...update, itemId: 'r1', text: '**Looking**' });
    hub.messageRenderer.upsertThinkingInChat(chat.id, {
      ...update,
      itemId: 'r1',
      text: '**Looking at pads**',
    });
    // The second thought starts without a headline, so nothing replaces the row of the first. It
    // must still be closed, and with its latest text rather than "Looking".
    hub.messageRenderer.upsertThinkingInChat(chat.id, { ...update, itemId: 'r2', text: 'They reset.' });
    expect(steps()).toMatchObject([{ text: 'Looking at pads', finalized: true }]);
    if (hub.store.get('activeChatId') !== chat.id) open(chat);
    expect(list.querySelector('.status-done')?.textContent).toBe('Looking at pads');
  });

  test('a finished headline gives way when its thought says more', () => {
    const update = { itemId: 'r', summaryIndex: 0, completed: false };
    hub.messageRenderer.upsertThinkingInChat(chat.id, { ...update, text: '**Looking**' });
    hint('Editing', 'game.A');
    // The edit has closed the headline by now. The same thought going on in prose must still
    // remove that finished step, so that only the edit is counted.
    hub.messageRenderer.upsertThinkingInChat(chat.id, { ...update, text: '**Looking**\n\nAt pads.' });
    expect(steps()).toHaveLength(1);
    expect(lines()).not.toContain('Looking');
  });
});

test.each([[{}], [{ bubbleVariant: 'steer', startedTurn: true }]])(
  'what a crash left open is no part of the next turn (%j)',
  (prompt) => {
    // Everything in the old turn is a day old and still open, as if the app had stopped in the
    // middle. Both ways for a prompt to begin a new turn are tried.
    const old = { timestamp: Date.now() - 86_400_000, finalized: false };
    const parts = [{ index: 0, text: 'Half a thought', completed: false }];
    chat.timeline = [
      { ...old, id: 'u', type: 'user', content: 'Yesterday' },
      { ...old, id: 's1', type: 'status', text: 'Thinking' },
      { ...old, id: 's2', type: 'status', text: 'Editing game.Old' },
      { ...old, id: 't', type: 'thinking', itemId: 'r', parts, collapsed: true, startedAt: old.timestamp },
    ];
    hub.addToTimeline({ type: 'user', content: 'Today', ...prompt }, chat);
    hub.startProcessingChat(chat.id);
    const title = () => list.querySelector('.thinking-title')?.textContent;
    open(chat);
    // No duration is shown: the thought began a day ago, and when it ended isn't known.
    expect(title()).toBe('Thought');
    open(other);
    hint('Editing', 'game.New');
    closeSteps();
    hub.messageRenderer.finalizeThinkingInChat(chat.id);
    open(chat);
    // The new edit must not take over the open "Editing game.Old", though edits in a row do so
    // within a turn. The new prompt between them separates the two.
    expect(steps().map(({ text }) => text)).toEqual(['Thought', 'Edited game.Old', 'Edited game.New']);
    expect(title()).toBe('Thought');
  },
);

function box(selector: string): DOMRect {
  const element = list.querySelector(selector);
  // Failing here names the selector, where a missing element would otherwise give an error about
  // `null`. If several match, the first is measured.
  if (!element) throw new Error(`Nothing matches ${selector}`);
  return element.getBoundingClientRect();
}

test('a footer keeps its room while steps come and go', () => {
  startTurn('Go');
  hub.addAgentTextMessage('A note', chat);
  hub.hideStatus();
  hint('Editing', 'game.A');
  expect(box('.message-action-row').height).toBe(24);
});

test.each([['Editing'], ['Creating'], ['Searching']])('a long "%s" row stays one line', (label) => {
  startTurn('Go');
  // A name of 425 characters without a space offers no place to break, so only the styles can keep
  // it on one line between the spinner and the edge of the list.
  hint(label, `game.${'Lantern'.repeat(60)}`);
  const text = box('.status-active .status-text');
  expect(text.left).toBeGreaterThan(box('.status-spinner').right);
  expect(text.right).toBeLessThanOrEqual(list.getBoundingClientRect().right);
  expect(box('.status-active').height).toBeLessThan(30);
});

test('a box of steps shows the kinds of its scripts', () => {
  startTurn('Go');
  hint('Reading L1-9', 'game.A');
  hint('Reading L1-9', 'game.B');
  expect(box('.search-group-body .script-icon').width).toBe(16);
});

test('pictures of a reply fit the column, and table heads follow their columns', async () => {
  const wide = btoa('<svg xmlns="http://www.w3.org/2000/svg" width="3000" height="300"/>');
  hub.addAgentTextMessage(`![wide](data:image/svg+xml;base64,${wide})\n\n|a|b|\n|-|-:|\n|1|2|`, chat);
  // A picture has no size of its own until it's decoded, so measuring at once would be too early.
  await list.querySelector('img')?.decode();
  // A precision of -1 allows a difference of less than 5 px. The scroll checks below use the same
  // margin for rounding.
  expect(box('img').width).toBeCloseTo(list.clientWidth, -1);
  const alignments = [...list.querySelectorAll('th')].map((head) => getComputedStyle(head).textAlign);
  // A browser may report the alignment with a prefix, so the second column only has to contain
  // "right".
  expect(alignments).toEqual(['start', expect.stringContaining('right')]);
});

test('the cost of a reply of an early version has its line', () => {
  // Such a reply holds its cost as `actionCount` and has no label, so the footer has to supply the
  // words.
  chat.timeline = [{ type: 'assistant', id: 'r', timestamp: 1, content: 'Done', actionCount: 3 }];
  open(chat);
  expect(list.querySelector('.message-action-meta')?.textContent).toBe('3 Quorvex Actions used');
});

test('a note of scripts that were not saved looks like a warning', () => {
  const note = { type: 'raw_html', timestamp: 1, text: 'Scripts' } as const;
  hub.messageRenderer.appendRawHtmlElement({ ...note, id: 'a', subtype: 'script_save_saved' });
  hub.messageRenderer.appendRawHtmlElement({ ...note, id: 'b', subtype: 'script_save_unsaved' });
  const [saved, unsaved] = [...list.querySelectorAll('.raw-html-content')].map((content) => ({
    fill: getComputedStyle(content).backgroundColor,
    sign: content.querySelector('svg')?.innerHTML,
  }));
  expect(unsaved?.fill).not.toBe(saved?.fill);
  expect(unsaved?.sign).not.toBe(saved?.sign);
});

test('links of replies and notes open outside or in the preview, and never in the page', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const opened: string[] = [];
  const openExternal = async (address: string) => {
    opened.push(address);
    // The opener fails on purpose. The click handler doesn't wait for it, so the failure has to
    // end in a warning, which the last line of this test waits for.
    throw new Error('No browser');
  };
  vi.stubGlobal('shellBridge', { openExternal });
  const preview = vi.spyOn(hub, 'openImagePreview').mockImplementation(() => {});
  const html = '<a href="https://x.example/">site</a>';
  hub.messageRenderer.appendRawHtmlElement({
    type: 'raw_html',
    id: 'n',
    timestamp: 1,
    subtype: '',
    text: '',
    html,
  });
  // One link for each outcome: a picture by its path opens in the preview, two on another computer
  // do nothing, an empty address loses its `href`, and a script file is neither picture nor web
  // page, so nothing opens.
  hub.addAgentTextMessage(
    '[shot](C:\\shots\\a.png) [far](//host/a.png) [far](file://host/a.png) [none]() [file](/games/run.sh)',
    chat,
  );
  let followed = 0;
  // The links' own handlers stop the event, so a click that arrives here on a link with an address
  // has slipped past them. `preventDefault` keeps such a click from leaving the test page.
  list.addEventListener('click', (event) => {
    if (event.target instanceof HTMLAnchorElement && event.target.hasAttribute('href')) followed += 1;
    event.preventDefault();
  });
  for (const link of list.querySelectorAll('a')) link.click();
  expect(followed).toBe(0);
  expect(opened).toEqual(['https://x.example/']);
  expect(preview.mock.calls).toEqual([['file:///C:/shots/a.png', 'shot']]);
  await vi.waitFor(() => expect(warn).toHaveBeenCalled());
});

test('a late charge reaches the turn that it belongs to', () => {
  const reply = (content: string, actionCost: number) =>
    hub.addToTimeline({ type: 'assistant', content, actionCost, actionCostLabel: 'Credits' }, chat);
  hub.addToTimeline({ type: 'user', content: '1' }, chat);
  reply('one', 1);
  hub.addToTimeline({ type: 'user', content: '2' }, chat);
  reply('two', 5);
  hub.renderMessages();
  const meta = { actionCostLabel: 'Quorvex Credits', actionCostBalanceType: 'x', useQuorvexCredits: true };
  // The number counts prompts from 1 and isn't a place in the timeline. Turn 1 goes from 1 to 1.5
  // and takes the new label; a turn 3 doesn't exist, so the charge is refused.
  expect(hub.messageRenderer.addCompletedTurnActionCost(chat.id, 1, 0.5, meta)).toBe(true);
  expect(hub.messageRenderer.addCompletedTurnActionCost(chat.id, 3, 0.5, meta)).toBe(false);
  expect([...list.querySelectorAll('.message-action-meta')].map(({ textContent }) => textContent)).toEqual([
    expect.stringMatching(/^1[.,]5 Quorvex Credits used$/),
    '5 Credits used',
  ]);
});

function fill(count: number): void {
  // Prompts have even numbers and answers odd ones, so `Message n` tells both the place in the
  // timeline and, halved, how many prompts came before.
  chat.timeline = Array.from({ length: count }, (_, index): TimelineItem => {
    const content = `Message ${index}`;
    return { type: index % 2 ? 'assistant' : 'user', id: `m${index}`, timestamp: 1, content };
  });
}

async function openLongChat(): Promise<void> {
  fill(300);
  hub.renderMessages();
  await frames();
}

test('a long chat opens at its end and brings in older messages without moving what is read', async () => {
  await openLongChat();
  expect(list.firstElementChild?.textContent).toBe('Scroll up to load earlier messages');
  // Of the 300 messages the newest 20 are drawn, 280 to 299, which makes ten prompts below the
  // loader.
  expect(list.querySelectorAll('.user')).toHaveLength(10);
  expect(scroller.scrollTop + scroller.clientHeight).toBeCloseTo(scroller.scrollHeight, -1);
  // A smaller view would leave the end out of sight. A chat that was at its end has to follow.
  scroller.style.height = '300px';
  await frames(3);
  expect(scroller.scrollTop + scroller.clientHeight).toBeCloseTo(scroller.scrollHeight, -1);

  // Between two frames, as a user does: within one, a write that is still due would come before the scroll event.
  await new Promise((resolve) => setTimeout(resolve));
  // Near enough to the top for older messages to load without a click.
  scroller.scrollTop = 90;
  const read = list.children[3];
  // The message is remembered by its text, so the check also holds if loading has replaced its
  // element.
  const text = read?.textContent;
  const top = read?.getBoundingClientRect().top;
  // Prompts are numbered on their own: the one at place 200 is number 100, so this is true once
  // messages 200 to 279 have been added.
  const isLoaded = () => list.querySelector<HTMLElement>('.user')?.dataset.messageIndex === '100';
  // Measured in each frame while slices arrive, not just at the end, because a jump that is put
  // right a frame later would still be seen.
  while (!isLoaded()) {
    await frames(1);
    const same = [...list.children].find((element) => element.textContent === text);
    expect(same?.getBoundingClientRect().top).toBeCloseTo(top ?? Number.NaN, -1);
  }
  await frames();
});

test('a charge for a turn above those drawn leaves the chat alone, and shows with the turn', async () => {
  await openLongChat();
  const drawings = vi.spyOn(hub.messageRenderer, 'render');
  // The 130th prompt is message 258 and its answer 259, just above the first one drawn, 280. The
  // charge is stored and reported as done, with nothing to redraw.
  expect(hub.messageRenderer.addCompletedTurnActionCost(chat.id, 130, 2, hub.getTurnActionCostMeta())).toBe(
    true,
  );
  expect(drawings).not.toHaveBeenCalled();
  list.querySelector<HTMLElement>('.timeline-chunk-loader')?.click();
  await vi.waitFor(() => expect(list.querySelector('.message-action-meta')?.textContent).toMatch(/^2 /));
  await frames();
});

test.each(['pointerover', 'focusin'])(
  'a chat left open overnight tells by %s which day a message is of',
  (event) => {
    // Only `Date` is replaced. Faking the other timers too would stop whatever waits for a frame
    // or a timeout.
    vi.useFakeTimers({ now: new Date(2026, 8, 12, 9, 15), toFake: ['Date'] });
    hub.addToTimeline({ type: 'user', content: 'Good night' }, chat);
    hub.addAgentTextMessage('Good night!', chat);
    hub.renderMessages();
    vi.setSystemTime(new Date(2026, 8, 13, 9, 30));
    // The times were written when the messages were drawn, and nothing redraws them overnight.
    // Pointing at a message or focusing it has to refresh its label, and the event must bubble to
    // be noticed further up.
    for (const text of list.querySelectorAll('.md')) text.dispatchEvent(new Event(event, { bubbles: true }));
    const times = [...list.querySelectorAll('time')].map(({ textContent }) => textContent);
    expect(times).toEqual([expect.stringContaining('yesterday at'), expect.stringContaining('yesterday at')]);
  },
);

test('of a long reply the end is laid out first, and what follows above it moves nothing in view', async () => {
  fill(30);
  hub.renderMessages();
  await frames();
  const blocks = () => list.lastElementChild?.querySelectorAll('.md > *').length ?? 0;
  const unseen = () => list.querySelectorAll('.md > .hidden').length;
  const reply = `${'The stage is **saved**.\n\n'.repeat(500)}The end.`;
  hub.addAgentTextMessage(reply, chat);
  expect(blocks()).toBe(501);
  // All 501 blocks are in the list at once, 500 paragraphs and the last line, but most are hidden,
  // which spares the browser their layout in the first frame.
  expect(unseen()).toBeGreaterThan(300);
  const last = list.lastElementChild?.querySelector('.md > :last-child');
  await frames(2);
  const top = last?.getBoundingClientRect().top;
  const shown = new Set<number>();
  while (unseen() > 0) {
    shown.add(unseen());
    await frames(1);
    // Blocks that are revealed above push the end down, so the scroll position has to make up for
    // them in the same frame.
    expect(last?.getBoundingClientRect().top).toBeCloseTo(top ?? Number.NaN, -1);
  }
  // At least four different counts show that the blocks came in portions and not all in one go.
  expect(shown.size).toBeGreaterThan(3);

  // Further up nothing tells where the reader will go on.
  scroller.scrollTop = 2000;
  await frames();
  hub.addAgentTextMessage(reply, chat);
  // The reader isn't at the end this time, so the reply is laid out whole from the start.
  expect(unseen()).toBe(0);
});

test('older items come in slices, those next to the reader first', async () => {
  await openLongChat();
  const drawings = vi.spyOn(hub.messageRenderer, 'render');
  // The first child is the loader, so the oldest message drawn is the second.
  const first = () => list.children[1]?.textContent;
  list.querySelector<HTMLElement>('.timeline-chunk-loader')?.click();
  expect(first()).toContain('Message 260');
  await vi.waitFor(() => expect(first()).toContain('Message 200'));
  // One click brings 80 items in slices of 20, from 280 down to 260, 240, 220 and 200, and each
  // slice is one call of `render`.
  expect(drawings).toHaveBeenCalledTimes(4);
});

test('who comes up the chat by the keyboard goes on through the older messages', async () => {
  await openLongChat();
  const loader = list.querySelector<HTMLElement>('.timeline-chunk-loader');
  // Focus alone starts the loading. The loader is then replaced, and the focus would be lost with
  // it, so it moves to message 279, the one right above those drawn before.
  loader?.focus();
  await vi.waitFor(() => expect(loader?.isConnected).toBe(false));
  expect(document.activeElement?.closest('.message')?.textContent).toContain('Message 279');
  expect(document.activeElement?.getBoundingClientRect().top).toBeGreaterThanOrEqual(0);
  await frames();
});

test('older items are put above the turns that are drawn, and the list then reads as if drawn anew', async () => {
  for (let turn = 0; turn < 40; turn += 1) {
    hub.addToTimeline({ type: 'user', content: `Prompt ${turn}` }, chat);
    for (let step = 0; step < 5; step += 1) {
      hub.addToTimeline({ type: 'status', text: `Read game.Script${step}`, finalized: true }, chat);
    }
    hub.addToTimeline({ type: 'assistant', content: `Reply ${turn}` }, chat);
  }
  startTurn('Once more');
  const newest = [...list.querySelectorAll('.user')].slice(-2);
  await vi.waitFor(() => {
    list.querySelector<HTMLElement>('.timeline-chunk-loader')?.click();
    // `waitFor` tries again until the check holds, so this clicks each new loader until all 41
    // prompts are there.
    expect(list.querySelectorAll('.user')).toHaveLength(41);
  });
  // Still being in the page shows that older turns were added above without rebuilding the newest
  // ones.
  expect(newest.every((element) => element.isConnected)).toBe(true);

  const aboveLiveRow = () => [...list.children].slice(0, -1).map((element) => element.textContent);
  const loaded = aboveLiveRow();
  hub.messageRenderer.render({ scrollToBottom: false });
  // A full drawing serves as the measure: the list put together slice by slice must read the same.
  // The live row at the end is left out of both.
  expect(aboveLiveRow()).toEqual(loaded);
  // This list's scroll events must not reach the next test.
  await frames();
});

test('what is opened in a long turn stays as it is while the rest of the turn is loaded above', async () => {
  const commands = Array.from({ length: 70 }, (_, step) => `print(${step})`);
  hub.addToTimeline({ type: 'user', content: 'Go' }, chat);
  for (const command of commands) {
    // With the prompt, the image and the answer there are 73 items, and the image is the 20th from
    // the end. The first drawing thus cuts the turn in its middle.
    hub.addToTimeline({ type: 'status', text: 'Ran Python', command, finalized: true }, chat);
    if (command === 'print(51)')
      hub.addToTimeline({ type: 'image', path: '/coin.png', caption: '', source: 'blender' }, chat);
  }
  hub.addToTimeline({ type: 'assistant', content: 'Done' }, chat);
  hub.renderMessages();
  const order = () => list.querySelector('.turn-work')?.nextElementSibling?.className;
  // The image stands beside the folded work and not inside it, so it's seen while the turn is
  // closed.
  expect(order()).toContain('chat-image-entry');
  const chips = () => [...list.querySelectorAll<HTMLElement>('.turn-work .status-command')];
  list.querySelector<HTMLElement>('.turn-work-header')?.click();
  const opened = chips().at(-1);
  opened?.click();
  const answer = list.lastElementChild;
  list.querySelector<HTMLElement>('.timeline-chunk-loader')?.click();
  await vi.waitFor(() => expect(list.querySelectorAll('.user')).toHaveLength(1));
  expect(chips().map(({ textContent }) => textContent)).toEqual(commands);
  // The same element, not just an equal one: a rebuilt chip would have lost what the user opened.
  expect(chips().at(-1)).toBe(opened);
  expect(opened?.matches('.expanded')).toBe(true);
  expect(list.lastElementChild).toBe(answer);
  expect(order()).toContain('chat-image-entry');
  // One fold and one group. The older steps join those already there instead of forming a second
  // box above them.
  expect(list.querySelectorAll('.turn-work, .message-search-group')).toHaveLength(2);
});

test('work that follows no prompt is whole, and open as the user has left it, when its chat is opened again', async () => {
  for (let step = 0; step < 70; step += 1)
    hub.addToTimeline({ type: 'status', text: `Ran step ${step}`, finalized: true }, chat);
  hub.addToTimeline({ type: 'assistant', content: 'Done' }, chat);
  const openWhole = async () => {
    hub.renderMessages();
    await vi.waitFor(() => {
      list.querySelector<HTMLElement>('.timeline-chunk-loader')?.click();
      expect(list.querySelector('.timeline-chunk-loader')).toBeNull();
    });
  };
  await openWhole();
  // Draws the turn as a whole before it's opened, so what has to be remembered is the state of the
  // complete fold.
  hub.messageRenderer.render({ scrollToBottom: false });
  list.querySelector<HTMLElement>('.turn-work-header')?.click();
  hub.store.setActiveChat(other.id);
  hub.renderMessages();
  hub.store.setActiveChat(chat.id);
  await openWhole();
  // On the return the fold must be open and hold all 70 steps, though no prompt marks where this
  // work begins.
  await vi.waitFor(() =>
    expect(list.querySelectorAll('.turn-work.expanded .message-status')).toHaveLength(70),
  );
});

test('a chat that has grown unseen is drawn from its newest items, and a return to its end leaves the oldest behind', async () => {
  // Drawn while still empty, so the list has a drawn state that the 500 prompts then outgrow
  // without being shown.
  hub.renderMessages();
  for (let index = 0; index < 500; index += 1) hub.addToTimeline({ type: 'user', content: `${index}` }, chat);
  hub.renderMessages();
  await frames();
  expect(list.querySelectorAll('.user')).toHaveLength(20);
  // Each click adds 80, and the list may grow to 260 while someone reads upwards. Going back to
  // the end trims it to 200.
  for (const drawn of [100, 180, 260]) {
    list.querySelector<HTMLElement>('.timeline-chunk-loader')?.click();
    await vi.waitFor(() => expect(list.querySelectorAll('.user')).toHaveLength(drawn));
  }
  hub.renderMessages();
  await frames();
  expect(list.querySelectorAll('.user')).toHaveLength(200);
});

test('a picture that takes its height late leaves the chat at its end', async () => {
  fill(30);
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"/>';
  hub.addToTimeline(
    { type: 'user', content: '[Image attached]', images: [{ mime_type: 'image/svg+xml', data: btoa(svg) }] },
    chat,
  );
  hub.renderMessages();
  await vi.waitFor(() => expect(list.querySelector('img')?.height).toBeGreaterThan(100));
  await frames();
  expect(scroller.scrollTop + scroller.clientHeight).toBeCloseTo(scroller.scrollHeight, -1);
  // The text "[Image attached]" only stands in for the picture, so a message that shows one has no
  // words.
  expect(lines().at(-1)).toBe('');
});

test('a picture that turns out to be gone is marked, and leaves the chat at its end', async () => {
  fill(30);
  hub.addToTimeline({ type: 'image', path: '/gone.png', caption: '', source: 'studio' }, chat);
  hub.renderMessages();
  await frames(5);
  // This moves the end 100 px down without the renderer having drawn anything. When the picture
  // then fails, the chat has to find its end again.
  list.append(el('div', { style: { flex: 'none', height: '100px' } }));
  list.querySelector('img')?.dispatchEvent(new Event('error'));
  await frames();
  expect(scroller.scrollTop + scroller.clientHeight).toBeCloseTo(scroller.scrollHeight, -1);
  expect(list.querySelector('.chat-image .is-missing')).not.toBeNull();
});

test('a list that draws to little fills the view, also when another chat was still loading', async () => {
  await openLongChat();
  list.querySelector<HTMLElement>('.timeline-chunk-loader')?.click();
  other.timeline = chat.timeline?.slice(-40) ?? [];
  const row = (index: number): TimelineItem => {
    const text = 'Reading scripts';
    return { type: 'status', id: `s${index}`, timestamp: 1, text, finalized: true };
  };
  // The newest 60 items are finished steps without a target, which draw nothing. The list has to
  // go on loading by itself until messages fill the view, even though the first chat's loading was
  // cut short.
  other.timeline.push(...Array.from({ length: 60 }, (_, index) => row(index)));
  hub.store.setActiveChat(other.id);
  hub.renderMessages();
  await vi.waitFor(() => expect(list.querySelectorAll('.user')).toHaveLength(20));
});

test('a long turn keeps 200 elements while its end is read, and none go above a reader', async () => {
  fill(10);
  hub.renderMessages();
  const say = (count: number) => {
    for (let index = 0; index < count; index += 1) hub.addAgentTextMessage(`Note ${index}`, chat);
  };
  say(250);
  // 200 elements and the loader. The 60 oldest of the 260 are taken out of the list but stay in
  // the timeline, from where the loader can bring them back.
  expect(list.childElementCount).toBe(201);
  expect(list.firstElementChild?.className).toContain('timeline-chunk-loader');
  hub.messageRenderer.render({ scrollToBottom: false });
  expect(list.querySelectorAll('.assistant:not(.timeline-chunk-loader)')).toHaveLength(200);

  scrollChatMessagesToEndNow();
  for (let round = 0; round < 10; round += 1) {
    say(5);
    await frames(1);
  }
  await frames();
  expect(list.childElementCount).toBe(201);
  expect(scroller.scrollTop + scroller.clientHeight).toBeCloseTo(scroller.scrollHeight, -1);

  scroller.scrollTop = 2000;
  await frames();
  say(10);
  // Removing elements above would shift what is being read, so the limit waits: 201 and the ten
  // new notes make 211.
  expect(list.childElementCount).toBe(211);
});

test('an error shows its text as text, and only links to a status page that we know', () => {
  const note = { noteMessage: 'Check', noteLink: { href: 'https://evil.example/', label: 'x' } };
  hub.addErrorMessageToChat('<img src=x onerror=alert(1)>', chat, true, note);
  // The tag is shown as typed. The note keeps its message but loses its link, as the address isn't
  // one of the known status pages.
  expect(lines()).toEqual(['<img src=x onerror=alert(1)>[Note from Quorvex] Check']);
  expect(list.querySelector('a, img')).toBeNull();
  const statusPage = { href: 'https://status.openai.com/', label: 'OpenAI status' };
  hub.addErrorMessageToChat('b', chat, false, { noteMessage: 'Check', noteLink: statusPage });
  hub.renderMessages();
  expect(list.querySelector('a')?.textContent).toBe('OpenAI status');
  // An error alone isn't a conversation yet.
  expect(document.getElementById('chat-welcome')?.className).toBe('');
  hub.addAgentTextMessage('Hello', chat);
  // An error doesn't count as content, a reply does, so only now does the welcome give way.
  expect(document.getElementById('chat-welcome')?.className).toBe('fade-out');
});

test.each(['claude', 'codex'] as const)(
  'an expired %s login offers credits only while they are off',
  (ctaProvider) => {
    const offers = () => list.querySelectorAll('.use-credits-btn:not(.hidden)').length;
    hub.addErrorMessageToChat('Expired', chat, true, { cta: 'return_to_login_screen', ctaProvider });
    expect(offers()).toBe(1);
    // The button follows the setting without a new drawing. The drawing after it checks the other
    // way: a card made while credits are on starts with its button hidden.
    hub.useQuorvexCredits = true;
    expect(offers()).toBe(0);
    hub.renderMessages();
    expect(offers()).toBe(0);
    hub.useQuorvexCredits = false;
    expect(offers()).toBe(1);
  },
);

test.each([
  ['elements', '<img src=x onerror="globalThis.ran = 1"><script>globalThis.ran = 1</script><b>text</b>'],
  ['attributes', `x" onmouseover="globalThis.ran = 1" '><svg onload="globalThis.ran = 1">`],
  [
    'addresses',
    '[a](javascript:globalThis.ran=1) ![b](javascript:globalThis.ran=1) <javascript:globalThis.ran=1>',
  ],
  ['half a character', 'a \uD83D b \uDE00 c \u0000 \u202E'],
  ['a megabyte on one line', 'x'.repeat(1_000_000)],
])('%s from outside neither run nor break the chat', async (_, text) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  startTurn(text);
  hub.showStatus('Searching', `"${text}" in game.${text}`);
  // The text takes the place of label, detail and command in turn, as each of them reaches the
  // page by its own path.
  hub.showStatus(text, text, text);
  hub.statusManager.attachCommandOutput(chat.id, text, text);
  const thought = { itemId: 'r', summaryIndex: 0, text, completed: true };
  hub.messageRenderer.upsertThinkingInChat(chat.id, thought);
  const script = { path: text, fileName: text, scriptType: text, chatMessageIndex: 0, messageId: text };
  const diff = [{ type: 'added', lineNum: 1, content: text }];
  hub.showDiffPreviewToChat({ ...script, originalContent: '', editedContent: text, diff }, chat, true);
  // The three notes share one id, which is the text itself, so looking up an element by id has to
  // cope with quotes and with duplicates.
  const item = { id: text, timestamp: 1 };
  const notes: TimelineItem[] = [
    { ...item, type: 'raw_html', subtype: text, text },
    { ...item, type: 'raw_html', subtype: text, text: '', html: text.slice(0, 1000) },
    { ...item, type: 'image', path: text, caption: text.slice(0, 200), source: 'studio' },
  ];
  // Put straight into the timeline, as if read from storage, and drawn only by the
  // `renderMessages` below.
  chat.timeline?.push(...notes);
  hub.addErrorMessageToChat(text, chat, true, { noteTitle: text, noteMessage: text });
  hub.addAgentTextMessage(text, chat);
  hub.renderMessages();
  endTurn();
  // The fold has to be opened first: its contents are built on the click, and the buttons inside
  // are pressed next.
  list.querySelector<HTMLElement>('.turn-work-header')?.click();
  for (const part of list.querySelectorAll<HTMLElement>('.turn-work-body button, .status-command, a'))
    part.click();
  await frames();

  // Each sample sets this global if any part of it is executed, whether on drawing or by the
  // clicks.
  expect(Reflect.get(globalThis, 'ran')).toBeUndefined();
  const attributes = [...list.querySelectorAll('*')].flatMap((element) => [...element.attributes]);
  expect(attributes.filter(({ name }) => name.startsWith('on'))).toEqual([]);
  expect(attributes.filter(({ value }) => /^\s*javascript:/i.test(value))).toEqual([]);
  hub.addAgentTextMessage('Still here', chat);
  expect(lines().at(-1)).toBe('Still here');
  // The prompt, the diff, the error, the image and two notes. Losing one to its odd text would
  // make fewer than six.
  expect(
    list.querySelectorAll('.user, .inline-diff, .error-card, .chat-image, .raw-html-entry'),
  ).toHaveLength(6);
});

test('a damaged item leaves the others, and an unreadable chat says why it is empty', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  fill(2);
  const damaged = { type: 'diff', id: 'd', timestamp: 1, content: '{' };
  // A step without text and a diff without its fields stand before the intact messages, so a
  // drawing that gave up at the first failure would show neither of them.
  chat.timeline?.unshift({ type: 'status', id: 's' } as TimelineItem, damaged as TimelineItem);
  hub.renderMessages();
  expect(lines().slice(-2)).toEqual(['Message 0', 'Message 1']);
  Object.assign(other, {
    timeline: null,
    _storageState: 'error',
    _storageError: 'Chat data could not be read.',
  });
  hub.store.setActiveChat(other.id);
  hub.renderMessages();
  expect(lines()).toEqual(['Chat data could not be read.']);
  // Drawing must not put an empty timeline in place of the missing one, or the unreadable chat
  // could no longer be told from one without messages.
  expect(other.timeline).toBeNull();
});
