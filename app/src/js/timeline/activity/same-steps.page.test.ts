/** A turn shows the same steps whether it is watched, drawn again or played while another chat is open. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatPage } from '../../testing/chat-page.ts';
import { randomFrom } from '../../testing/random.ts';
import { DiffPreview } from '../diffs/diff-preview.ts';
import { setHideThinkingEnabled } from '../reasoning/thinking-block.ts';

let page: ChatPage;

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // The clock stands still unless a test moves it, which is why a thought can be expected to read
  // 'Thought for 0ms'.
  vi.useFakeTimers({ now: 1_000_000 });
  page = new ChatPage();
  page.hub.diffPreview = new DiffPreview(page.hub);
});

afterEach(() => {
  // The last test switches this on outside the page object, so a new page alone wouldn't reset it.
  setHideThinkingEnabled(false);
  page.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

type Event =
  | readonly ['hint', label: string, detail?: string, command?: string]
  | readonly ['think', itemId: string, text: string, completed?: boolean]
  | readonly ['output', command: string]
  | readonly ['edit', path: string]
  | readonly ['say', text: string];

/**
 * Sends one event to chat a, whichever chat is on the screen. Each tuple is unpacked by position
 * into the fields of its frame; an entry left out arrives as undefined.
 */
function play(event: Event): void {
  const send = page.receive.bind(page, page.a);
  if (event[0] === 'hint') {
    send('working_hint', { content: { label: event[1], detail: event[2], command: event[3] } });
  } else if (event[0] === 'think') {
    send('thinking', { content: { item_id: event[1], text: event[2], completed: event[3] } });
  } else if (event[0] === 'output') send('command_output', { command: event[1], output: `${event[1]} said` });
  else if (event[0] === 'edit') send('script_diff', { path: event[1], editedContent: 'x' });
  else send('agent_text', { content: { text: event[1] } });
}

/** A line for each row, thought, edit and reply, with the box that it lies in and a mark for each script's icon. */
function shown(): string[] {
  // Collapsed thoughts are clicked open first, so reading the page also changes it.
  for (const header of page.all('.collapsed > .thinking-header')) header.click();
  return page
    .all(
      '.message-status:not([data-synthetic], [data-transient]), .message-thinking, .inline-diff-filename, .message-content.md',
    )
    .map((row) => {
      const box = row.closest<HTMLElement>('[data-group-kind]')?.dataset.groupKind;
      // A status row is read from its text and its command or output. An edit's file name or a
      // reply has none of these parts and is read whole.
      const parts = row.querySelectorAll('.status-text, .status-command, pre, .thinking-part');
      const words = [...(parts.length > 0 ? parts : [row])].map(({ textContent }) => textContent).join(' ');
      const icons = ' *'.repeat(row.querySelectorAll('.script-icon').length);
      // A read inside a search box with one script icon becomes '[search] Read L1-9 game.A *'.
      // Runs of spaces shrink to one, so the spacing between the nodes of a row doesn't matter.
      return `${box ? `[${box}] ` : ''}${words.replace(/ +/g, ' ').trim()}${icons}`;
    });
}

/**
 * Plays the events and a closing reply in chat a, then reads the page before and after it is drawn
 * again. When the turn isn't watched, `live` was read with chat b open, so only `redrawn` tells
 * something about the turn.
 */
function turn(events: readonly Event[], isWatched: boolean): { live: string[]; redrawn: string[] } {
  page.a.timeline = [];
  page.startTurn(page.a);
  page.show(isWatched ? page.a : page.b);
  for (const event of [...events, ['say', 'Done'] as const]) play(event);
  const live = shown();
  page.show(page.a);
  return { live, redrawn: shown() };
}

// Each case gives its events and the lines that they should leave, without the closing 'Done'. In
// the first, 'Running Python' and 'Running' are different labels although one begins like the
// other, so the second hint must open a row of its own and not rewrite the first.
test.each<[name: string, events: Event[], steps: string[]]>([
  [
    'a label that begins like the one before it',
    [
      ['hint', 'Running Python', '', 'cube()'],
      ['hint', 'Running', 'tests'],
    ],
    ['Ran Python cube()', 'Ran tests'],
  ],
  [
    'one script after several',
    [
      ['hint', 'Editing scripts', 'game.A\ngame.B'],
      ['hint', 'Editing', 'game.C'],
      ['hint', 'Disabled script', 'game.D'],
    ],
    ['Edited scripts game.A • game.B', 'Edited game.C', 'Disabled script game.D'],
  ],
  [
    'a search and a read of lines in scripts',
    [
      ['hint', 'Searching', '"Spawn" in game.Pads'],
      ['hint', 'Reading L1-9', 'game.A'],
    ],
    ['[search] Searched Spawn in game.Pads *', '[search] Read L1-9 game.A *'],
  ],
  [
    'two imports',
    [
      ['hint', 'Importing animation', 'walk'],
      ['hint', 'Importing animation', 'run'],
    ],
    ['[blender] Imported animation walk', '[blender] Imported animation run'],
  ],
  [
    'a headline that reads like a search',
    [
      ['hint', 'Searching', 'pads'],
      ['think', 'r', '**Checking the pads**'],
    ],
    ['Searched pads', 'Checking the pads'],
  ],
  [
    'a lookup that names nothing after one that does',
    [
      ['hint', 'Searching', 'pads'],
      ['hint', 'Reading files'],
    ],
    ['Searched pads'],
  ],
  [
    'an edit that lands while its step still runs',
    [
      ['hint', 'Editing', 'game.A'],
      ['edit', 'game.A'],
      ['hint', 'Running', 'tests'],
    ],
    ['Edited game.A', 'game.A', 'Ran tests'],
  ],
  ['a headline that reads like a vague step', [['think', 'r', '**Reading files**']], ['Reading files']],
  [
    'a headline that is completed after the next step began',
    [
      ['think', 'r', '**Planning**'],
      ['hint', 'Running Studio command', '', 'print(1)'],
      ['think', 'r', '**Planning**', true],
      ['hint', 'Running Studio command', '', 'print(1)'],
      ['output', 'print(1)'],
    ],
    ['Planning', 'Ran Studio command print(1) print(1) said'],
  ],
  [
    'a headline that grows into a whole thought after the next step began',
    [
      ['think', 'r', '**Planning**'],
      ['hint', 'Searching', 'pads'],
      ['hint', 'Searching', 'spawns'],
      ['edit', 'game.A'],
      ['think', 'r', 'Prose'],
    ],
    ['Prose', '[search] Searched pads', '[search] Searched spawns', 'game.A'],
  ],
  [
    'a thought after a "Thinking" row that gained words',
    [
      ['hint', 'Thinking'],
      ['hint', 'Thinking', 'deeply'],
      ['think', 'r', 'Prose'],
    ],
    ['Thought for 0ms', 'Prose'],
  ],
  [
    'a thought after a "Thinking" row that lost its words',
    [
      ['hint', 'Thinking', 'deeply'],
      ['hint', 'Thinking'],
      ['think', 'r', 'Prose'],
    ],
    ['Prose'],
  ],
])('%s', (_, events, steps) => {
  const expected = [...steps, 'Done'];
  // The events are played twice, once with the chat open and once behind chat b. All three
  // readings must agree, so a mismatch shows by its key which way of looking differs.
  expect({ ...turn(events, true), unseen: turn(events, false).redrawn }).toEqual({
    live: expected,
    redrawn: expected,
    unseen: expected,
  });
});

// A stopped turn words its last step as done. One that is cut off puts 'Interrupted: ' before the
// step that was running and keeps its running form, while the steps before it read as finished.
test.each<[end: 'stopped' | 'cut off', events: Event[], steps: string[]]>([
  [
    'stopped',
    [
      ['hint', 'Editing', 'game.A'],
      ['edit', 'game.A'],
    ],
    ['Edited game.A', 'game.A'],
  ],
  [
    'cut off',
    [
      ['hint', 'Searching', 'pads'],
      ['hint', 'Reading L1-9', 'game.A'],
    ],
    ['[search] Searched pads', '[search] Interrupted: Reading L1-9 game.A'],
  ],
  [
    'cut off',
    [
      ['hint', 'Importing animation', 'walk'],
      ['hint', 'Running Python', '', 'cube()'],
    ],
    ['[blender] Imported animation walk', '[blender] Interrupted: Running Python cube()'],
  ],
])('a turn that is %s in the middle of %j', (end, events, steps) => {
  page.startTurn(page.a);
  page.show(page.a);
  for (const event of events) play(event);
  if (end === 'stopped') page.receive(page.a, 'stopped');
  else page.hub.messageSender.abandonTurn(page.a.id, 'disconnected');
  // The words from `shown` don't tell the state of a step's icon, so the markup of the icons is
  // compared as well, before and after the chat is drawn again.
  const icons = () => page.all('.search-step-icon').map(({ innerHTML }) => innerHTML);
  const live = { steps: shown(), icons: icons() };
  expect(live.steps).toEqual(steps);
  page.show(page.a);
  expect({ steps: shown(), icons: icons() }).toEqual(live);
});

test('the step that runs stands below the edits that it has made, and keeps the keyboard when it is over', () => {
  page.startTurn(page.a);
  play(['hint', 'Running Studio command', '', 'print(1)']);
  play(['edit', 'game.A']);
  play(['edit', 'game.B']);
  const running = ['game.A', 'game.B', 'Running Studio command print(1)'];
  expect(shown()).toEqual(running);
  page.show(page.a);
  expect(shown()).toEqual(running);
  // Taken after the last redraw, since the check at the end asks for this same element. Moving the
  // finished step above its edits must neither replace the element nor cost it the focus.
  const command = page.all('.status-command')[0];
  command?.focus();
  play(['say', 'Done']);
  expect(shown()).toEqual(['Ran Studio command print(1)', 'game.A', 'game.B', 'Done']);
  expect(document.activeElement).toBe(command);
});

/** As the next start reads it from its file. */
function restart(): void {
  // The clones are new objects, so what was remembered about a running step by its item is gone.
  // What is drawn from here on has to come from the stored fields.
  page.a.timeline = structuredClone(page.a.timeline);
  page.hub.stopProcessingChat(page.a.id);
  page.show(page.a);
}

test('a turn that was stopped just before an exit reads as stopped after it', () => {
  page.startTurn(page.a);
  // The turn gets no 'stopped' frame before the restart, so the stored 'Stopping' row alone has to
  // lead to 'Stopped'.
  page.hub.showStatus('Stopping');
  restart();
  expect(shown().at(-1)).toBe('Stopped');
});

// With chat a open, the second headline takes over the row of the first, so one text is stored.
// With chat b open, both stay as rows. After the turn, the unfolded work must list both headlines
// either way.
test.each([
  ['a', ['Checking the pads']],
  ['b', ['Planning', 'Checking the pads']],
] as const)('with chat %s open, the headlines of two thoughts leave the rows %j', (id, rows) => {
  page.startTurn(page.a);
  page.show(page[id]);
  play(['think', 'r1', '**Planning**']);
  const row = page.all('.status-thinking-headline')[0];
  play(['think', 'r2', '**Checking the pads**']);
  // The row has to be the same element as before, with only its words changed.
  expect(page.all('.status-thinking-headline')[0]).toBe(row);
  const saved = () => page.a.timeline?.flatMap((item) => (item.type === 'status' ? [item.text] : []));
  expect(saved()).toEqual(rows);
  play(['say', 'Done']);
  page.receive(page.a, 'done');
  page.show(page.a);
  page.all('.turn-work-header')[0]?.click();
  // No thought is lost.
  expect(shown()).toEqual(['Planning', 'Checking the pads', 'Done']);
});

test('a headline waits until the playtest is over', () => {
  page.startTurn(page.a);
  page.show(page.a);
  page.receive(page.a, 'playtest_event', { event: 'start' });
  play(['think', 'r', '**Planning**']);
  // While the playtest runs, the thought may appear neither as a headline nor as a block. It isn't
  // dropped: the stop event brings it out.
  expect(page.all('.status-thinking-headline, .message-thinking')).toEqual([]);
  page.receive(page.a, 'playtest_event', { event: 'stop' });
  expect(page.texts('.status-thinking-headline')).toEqual(['Planning']);
});

test('a step that is reported after the end of its turn spins nowhere, and leaves the answer last', () => {
  // Here `shown` is the id of the open chat and hides the function of that name. The second round
  // goes on with the same page and the same timeline.
  for (const shown of ['a', 'b'] as const) {
    page.startTurn(page.a);
    page.show(page[shown]);
    play(['say', 'Done']);
    page.receive(page.a, 'done');
    play(['hint', 'Editing', 'game.A']);
    play(['think', 'late', '**Planning**']);
    // The late hint and the late thought may leave no active row, and the reply has to remain the
    // last item of the timeline.
    expect(page.all('.status-active, .thinking-streaming')).toEqual([]);
    expect(page.a.timeline?.at(-1)).toMatchObject({ content: 'Done' });
  }
});

test('edits and boxes stay as they are while a turn works; drawn anew, the boxes and the newest edits are open', () => {
  page.startTurn(page.a);
  const states = () =>
    page.all('.search-group-header, .inline-diff-toggle').map(({ ariaExpanded }) => ariaExpanded === 'true');
  play(['hint', 'Searching', 'pads']);
  play(['hint', 'Reading L1-9', 'game.A']);
  page.all('.search-group-header')[0]?.click();
  play(['hint', 'Reading L1-9', 'game.B']);
  for (const path of ['game.A', 'game.B', 'game.C', 'game.D', 'game.E']) play(['edit', path]);
  page.all('.inline-diff-toggle')[4]?.click();
  // The box comes first, then the five edits. The box was closed by hand and stays closed although
  // another read joined it; the click on the fifth toggle closed game.E.
  expect(states()).toEqual([false, true, true, true, true, false]);
  page.show(page.b);
  page.show(page.a);
  // Drawing anew forgets both clicks: the box is open, game.A and game.B are closed, and the
  // newest three edits are open.
  expect(states()).toEqual([true, false, false, true, true, true]);
});

test('the commands and playtests that the user has opened are open when the chat is opened again', () => {
  page.startTurn(page.a);
  play(['hint', 'Running Python', '', 'cube()']);
  play(['hint', 'Running Python', '', 'ball()']);
  page.receive(page.a, 'playtest_script', { scriptId: 's1', runContext: 'server', code: 'print()' });
  const toggles = '.status-command, .playtest-script-head';
  const states = () => page.all(toggles).map(({ ariaExpanded }) => ariaExpanded);
  // Leaves the first command closed and opens the second command and the playtest script. The
  // mixed states show that each toggle is remembered for itself.
  for (const toggle of page.all(toggles).slice(1)) toggle.click();
  expect(states()).toEqual(['false', 'true', 'true']);
  page.show(page.b);
  page.show(page.a);
  expect(states()).toEqual(['false', 'true', 'true']);
  expect(page.texts('.playtest-script.expanded .playtest-code')).toEqual(['print()']);
});

// ---- any sequence of frames

type Frame = readonly [type: Parameters<ChatPage['receive']>[1], fields: object];

const hintFrame = (label: string, detail?: string, command?: string): Frame => [
  'working_hint',
  { content: { label, detail, command } },
];
const thought = (item_id: string, text: string, completed = false): Frame => [
  'thinking',
  { content: { item_id, text, completed } },
];

/**
 * The entries are meant to collide: r1 comes as a headline, as a completed headline and with
 * prose, and 'print(1)' as a command and as an output. Drawn at random, an output can come before
 * its command and a playtest can stop without having started.
 */
const FRAMES: readonly Frame[] = [
  hintFrame('Thinking'),
  hintFrame('Thinking', 'deeply'),
  hintFrame('Working'),
  hintFrame('Reading files'),
  hintFrame('Editing scripts'),
  hintFrame('Editing scripts', 'game.A\ngame.B'),
  hintFrame('Editing', 'game.A'),
  hintFrame('Editing', 'game.B'),
  hintFrame('Looking closer at', 'your picture'),
  hintFrame('Searching', 'pads'),
  hintFrame('Searching', '"Spawn" in game.Pads'),
  hintFrame('Reading L1-9', 'game.A'),
  hintFrame('Running Studio command'),
  hintFrame('Running Studio command', '', 'print(1)'),
  hintFrame('Running Python', '', 'cube()'),
  hintFrame('Checking Blender render'),
  hintFrame('Compacting', 'conversation…'),
  ['command_output', { command: 'print(1)', output: '1' }],
  thought('r1', '**Planning**'),
  thought('r1', '**Planning the pads**', true),
  thought('r1', '**Planning**\n\nThe pads reset.'),
  thought('r2', 'Checking the pads'),
  thought('r2', 'They reset.', true),
  ['agent_text', { content: { text: 'A note' } }],
  ['playtest_event', { event: 'start' }],
  ['playtest_event', { event: 'stop', message: 'It works' }],
  ['script_diff', { path: 'game.A', editedContent: 'x' }],
  ['chat_image', { path: '/render.png' }],
  ['script_save_notice', { content: { state: 'saved', text: 'Saved' } }],
];

/** The stored timeline, with numbers for the ids, which are made up anew each time. */
function stored(): unknown {
  const ids = page.a.timeline?.map(({ id }) => id) ?? [];
  // Where a "Working" row stood already for the silent turn, the step has its time.
  const text = JSON.stringify(page.a.timeline, (_, value) =>
    value?.text?.startsWith?.('Worked for ') ? { ...value, text: 'Worked', timestamp: 0 } : value,
  );
  // Each id is replaced together with its quotes, so an id that begins like another isn't hit by
  // mistake. Every place that holds the same id gets the same number, which keeps references
  // comparable between two plays.
  return JSON.parse(
    ids.reduce((whole, id, index) => whole.replaceAll(JSON.stringify(id), `"#${index}"`), text),
  );
}

/** What a reader finds in the chat, all work unfolded: a line for each part, with the box that it lies in. */
function drawn(): string[] {
  // Folded work is opened first, so this too changes the page that it reads.
  for (const header of page.all('.turn-work:not(.expanded) > .turn-work-header')) header.click();
  const parts =
    '.status-content, .thinking-header, .md, .card-head, .turn-separator, .turn-work-label, figure';
  return page.all(`:is(${parts}):not([data-synthetic] *)`).map((part) => {
    const box = part.closest<HTMLElement>('[data-group-kind]')?.dataset.groupKind ?? '';
    const marks = [...part.querySelectorAll('span')].map(({ className }) => className);
    // Class names of the part and of its spans are in the line, so two drawings with equal words
    // but another state or layout still differ. Whitespace is dropped.
    return [box, part.className, part.textContent.replace(/\s+/g, ''), ...marks].join(' ');
  });
}

/**
 * Each function runs before every frame with the number of that step. Watching needs to do
 * nothing, because `playTurn` has already opened chat a.
 */
const VIEWS = {
  watched: () => {},
  'in the background': () => page.show(page.b),
  'looked at now and then': (step: number) => page.show(step % 3 === 0 ? page.a : page.b),
  reloaded() {
    // Cloning before each frame cuts the link between items and anything remembered by object, so
    // every frame must be able to go on from the stored timeline alone.
    page.a.timeline = structuredClone(page.a.timeline);
    page.show(page.a);
  },
};

function playTurn(frames: readonly Frame[], look: (step: number) => void): unknown {
  // Each play starts at the same time with an empty timeline, otherwise timestamps and durations
  // would differ between plays that are compared.
  vi.setSystemTime(1_000_000);
  page.a.timeline = [];
  page.hub.addToTimeline({ type: 'user', content: 'Go' }, page.a);
  page.hub.startProcessingChat('a');
  page.show(page.a);
  for (const [step, [type, fields]] of frames.entries()) {
    look(step);
    // Advances the clock and also runs the timers that fall due, so delayed work happens between
    // frames. Twelve frames take 1,200 ms in each view.
    vi.advanceTimersByTime(100);
    page.receive(page.a, type, fields);
  }
  page.receive(page.a, 'done');
  return stored();
}

/** All sequences together draw for longer than one test may take on a busy machine. */
const SEEDS_AT_ONCE = 5;
/**
 * The first seeds are 1, 6, 11 and so on up to 56. With five seeds from each, the tests cover 1 to
 * 60, once with thoughts shown and once with them hidden.
 */
const FIRST_SEEDS = Array.from({ length: 12 }, (_, index) => 1 + index * SEEDS_AT_ONCE);

test.each([false, true].flatMap((hidden) => FIRST_SEEDS.map((firstSeed) => [hidden, firstSeed] as const)))(
  'any frames leave the same chat however it is looked at, thoughts hidden: %s, sequences from %i on',
  (hidden, firstSeed) => {
    setHideThinkingEnabled(hidden);
    for (let seed = firstSeed; seed < firstSeed + SEEDS_AT_ONCE; seed += 1) {
      const random = randomFrom(seed);
      const frames = Array.from({ length: 12 }, () => FRAMES[random(FRAMES.length)] ?? hintFrame('Working'));
      // Put into the failure messages, so that a failing sequence can be read and played again.
      const told = JSON.stringify(frames);
      const expected = playTurn(frames, VIEWS.watched);
      // Has to be read before the chat is shown again, as it records the page that grew frame by
      // frame.
      const watched = drawn();
      page.show(page.a);
      expect(drawn(), `drawn anew: ${told}`).toEqual(watched);
      // The watched view is played a second time here, which also proves that a play gives the
      // same result when repeated. Only the stored timelines are compared for the views; the drawn
      // page was checked above.
      for (const [name, look] of Object.entries(VIEWS))
        expect(playTurn(frames, look), `${name}: ${told}`).toEqual(expected);
    }
  },
);
