/** The end of a turn changes nothing on the page but the turn's own work, which folds. */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ChatPage } from '../../testing/chat-page.ts';
import { loadStyles } from '../../testing/load-styles.ts';
import { getChatMessagesScroller, isChatScrollPinnedToBottom } from '../../ui/chat-scroll.ts';
import { DiffPreview } from '../diffs/diff-preview.ts';

let page: ChatPage;
let scroller: HTMLElement;

// These tests measure heights, scroll positions and animations, so the real styles must be in
// place before the first chat is drawn.
beforeAll(loadStyles);

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  page = new ChatPage();
  // Diff items are drawn through `hub.diffPreview.renderMessage`, so `edit` depends on this being
  // set.
  page.hub.diffPreview = new DiffPreview(page.hub);
  const found = getChatMessagesScroller();
  if (!found) throw new Error('No chat');
  scroller = found;
  scroller.classList.add('chat-scroll');
  // A fixed height makes forty short replies overflow, which is what sets a reader further up
  // apart from one who follows the end.
  scroller.style.height = '400px';
  // `foldFinishedTurn` works in place only when the chat's window has a drawn start, so each test
  // begins with a chat that is already drawn.
  page.hub.messageRenderer.render();
});

afterEach(() => {
  page.close();
  vi.restoreAllMocks();
});

const say = (text: string) => page.receive(page.a, 'agent_text', { content: { text } });
const hint = (label: string, detail: string, command?: string) =>
  page.receive(page.a, 'working_hint', { content: { label, detail, command } });

/**
 * Thirty added lines make the card tall enough to scroll to and to take up much of the 400px view.
 */
function edit(path: string): void {
  const diff = Array.from({ length: 30 }, (_, line) => ({ type: 'added', lineNum: line + 1, content: 'x' }));
  const texts = { originalContent: '', editedContent: 'x\n'.repeat(30) };
  page.receive(page.a, 'script_diff', { path, chatMessageIndex: 0, diff, ...texts });
}

/**
 * The note stands between steps and so folds with them, while the last reply stays outside as the
 * answer. The output names the same command as the hint before it, which gives that row something
 * to open.
 */
function work(): void {
  hint('Searching', 'pads');
  hint('Reading L1-9', 'game.Pads');
  say('A note');
  hint('Running Studio command', '', 'print(1)');
  page.receive(page.a, 'command_output', { command: 'print(1)', output: '1' });
  edit('game.Pads');
  edit('game.Door');
  say('Done');
}

/**
 * Waiting frame by frame also lets work run that one frame schedules for the next.
 */
const frames = async () => {
  for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
};

/** The chat may still be following its new end. */
const readFrom = (scroll: () => void) =>
  expect
    .poll(() => {
      scroll();
      return isChatScrollPinnedToBottom();
    })
    .toBe(false);
const readFromTop = () =>
  readFrom(() => {
    scroller.scrollTop = 0;
  });

test('a selection, an opened output and every element of earlier turns outlast the end of a turn', async () => {
  page.startTurn(page.a);
  say('Take this word');
  // This turn has an answer but no work, so the only fold expected later is that of the second
  // turn.
  page.receive(page.a, 'done');
  page.startTurn(page.a);
  page.hub.messageRenderer.render();
  work();
  page.all('.status-command')[0]?.click();
  // Holds the elements themselves. The comparison below goes by identity, so a row redrawn with
  // the same text would count as new.
  const before = [...page.list.children];
  const answer = page.all('.message-content.md')[0];
  if (answer) getSelection()?.selectAllChildren(answer);
  page.receive(page.a, 'done');
  // The fold may still be marked `expanded` right after the end, to slide shut from there.
  await frames();
  // A selection is lost when its nodes are taken off the page, so this fails if the earlier answer
  // is drawn again.
  expect(getSelection()?.toString().trim()).toBe('Take this word');
  expect(page.all('.turn-work:not(.expanded) .status-command.expanded')).toHaveLength(1);
  const after = [...page.list.children];
  expect(after.filter((element) => !before.includes(element)).map(({ className }) => className)).toEqual([
    expect.stringContaining('turn-work'),
  ]);
  // The number of steps may still be rolling up.
  const text = () => page.list.textContent.replace(/\s+/g, ' ').replace(/\d steps?/g, '');
  page.all('.turn-work-header')[0]?.click();
  // The text of the fold made in place is the measure for the full render that follows: both ways
  // must give the same chat.
  const kept = text();
  page.hub.messageRenderer.render();
  expect(text()).toEqual(kept);
});

test('the work of a very long turn is folded at once, and whole when it is opened', async () => {
  page.startTurn(page.a);
  page.hub.messageRenderer.render();
  for (let step = 0; step < 70; step += 1) hint('Running Studio command', '', `print(${step})`);
  say('Done');
  page.receive(page.a, 'done');
  // No frame is awaited first, so the fold must be closed by the time `done` has been handled.
  expect(page.all('.turn-work.expanded')).toHaveLength(0);
  page.all('.turn-work-header')[0]?.click();
  await frames();
  expect(page.all('.turn-work.expanded .status-command')).toHaveLength(70);
  // Row 69 is the last of the 70. A height above zero shows that it is laid out and not merely
  // present.
  expect(page.all('.turn-work .status-command')[69]?.getBoundingClientRect().height).toBeGreaterThan(0);
});

// The last value is the number of folds still open directly after the end. Forty paragraphs push
// the command out of the 400px view, `heightInView` gives 0 for it, and `foldDrawnWork` skips the
// closing animation, hence 0 instead of 1.
test.each([
  ['slides shut below the eyes of the reader', 'Done', 1],
  ['is folded at once above a long answer, where nobody sees it', 'Done\n\n'.repeat(40), 0],
])('the work of a turn %s', async (_, answer, sliding) => {
  page.startTurn(page.a);
  page.hub.messageRenderer.render();
  hint('Running Studio command', '', 'print(1)');
  say(answer);
  await frames();
  page.receive(page.a, 'done');
  expect(page.all('.turn-work.expanded')).toHaveLength(sliding);
  expect(page.all('.turn-work .status-command')).toHaveLength(1);
});

test('long work that is drawn only when it is opened shows its beginning at once and then the rest', async () => {
  const commands = Array.from({ length: 150 }, (_, step) => `print(${step})`);
  page.startTurn(page.a);
  for (const command of commands) hint('Running Studio command', '', command);
  say('Done');
  page.receive(page.a, 'done');
  // A full render drops the rows already drawn, so the fold has to build its work from the items
  // instead of moving elements into itself.
  page.hub.messageRenderer.render();
  page.all('.turn-work-header')[0]?.click();
  const shown = () => page.all('.turn-work .status-command').map(({ textContent }) => textContent);
  expect(shown().length).toBeLessThan(commands.length);
  // Compares texts in order, so rows that are added later must follow the first ones without gaps
  // or repeats.
  await expect.poll(shown).toEqual(commands);
});

test('whoever reads the work of a turn when it ends goes on reading there', async () => {
  page.startTurn(page.a);
  page.hub.messageRenderer.render();
  work();
  await frames();
  const card = page.all('.inline-diff')[0];
  await readFrom(() => card?.scrollIntoView({ block: 'start' }));
  // New rows still slide into their place.
  for (const animation of document.getAnimations())
    if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish();
  // Measured once the rows are at rest. Endless animations are left running above, because
  // `finish()` throws on them.
  const place = card?.getBoundingClientRect().top;
  page.receive(page.a, 'done');
  // A precision of -1 allows a difference of less than 5 pixels.
  expect(card?.getBoundingClientRect().top).toBeCloseTo(place ?? 0, -1);
  await frames();
  expect(card?.getBoundingClientRect().top).toBeCloseTo(place ?? 0, -1);
  // The reader isn't at the end and the work is in view, so `foldDrawnWork` keeps the fold open.
  expect(page.all('.turn-work.expanded')).toHaveLength(1);
  expect(scroller.scrollTop).toBeGreaterThan(0);
});

test('a turn that is stopped between two thoughts leaves who reads further up where they are', async () => {
  const think = (item_id: string, text: string) =>
    page.receive(page.a, 'thinking', { content: { item_id, text, completed: true } });
  page.startTurn(page.a);
  for (let line = 0; line < 40; line += 1) say(`Line ${line}`);
  page.receive(page.a, 'done');
  page.startTurn(page.a);
  page.hub.messageRenderer.render();
  think('one', '**Weighing it**');
  // The row of the first thought goes on to this one, so `findNewFolds` has to make a block for
  // the first, which has no place on the page yet.
  think('two', '**Choosing**');
  await readFromTop();
  page.receive(page.a, 'stopped');
  await frames();
  expect(scroller.scrollTop).toBe(0);
});

test('a waiting prompt that starts by itself leaves a reader further up where they are', async () => {
  page.hub.messageSender.sendContentToChat('one', page.a);
  say('Take this word');
  for (let line = 0; line < 40; line += 1) say(`Line ${line}`);
  page.hub.messageSender.queueMessageForChat('a', { content: 'two', images: [] });
  await frames();
  await readFromTop();
  const answer = page.all('.message-content.md')[0];
  if (answer) getSelection()?.selectAllChildren(answer);
  page.receive(page.a, 'done');
  await frames();
  expect(page.texts('.user .message-text')).toEqual(['one', 'two']);
  // Only messages of the user count towards the index, so the replies between the two prompts
  // don't raise it.
  expect(page.all('.user').map(({ dataset }) => dataset.messageIndex)).toEqual(['0', '1']);
  expect(scroller.scrollTop).toBe(0);
  expect(getSelection()?.toString().trim()).toBe('Take this word');
});

test('while a message that came too late runs as a turn of its own, the turn before it stays folded and its reader in place', async () => {
  page.startTurn(page.a);
  work();
  for (let line = 0; line < 40; line += 1) say(`Line ${line}`);
  page.receive(page.a, 'done');
  await readFromTop();
  page.hub.addToTimeline({ type: 'user', content: 'And red', bubbleVariant: 'steer' }, page.a);
  page.hub.messageSender.sendContentToChat('And red', page.a, true);
  await frames();
  expect(scroller.scrollTop).toBe(0);
  page.hub.messageRenderer.render();
  // The late message begins the running turn. If that turn reached back past it, the earlier work
  // would count as live and have no fold after a full render.
  expect(page.all('.turn-work')).toHaveLength(1);
});

test('a typed prompt leaves what is opened and selected as it is', () => {
  page.startTurn(page.a);
  say('Take this word');
  edit('game.Pads');
  page.receive(page.a, 'done');
  const before = [...page.list.children];
  page.hub.messageSender.sendContentToChat('And now?', page.a);
  expect(before.filter((element) => !element.isConnected)).toHaveLength(0);
  // The first element after the old ones must be the new prompt: it is added below them, and
  // nothing is put in between.
  expect(page.list.children[before.length]?.textContent).toContain('And now?');
});
