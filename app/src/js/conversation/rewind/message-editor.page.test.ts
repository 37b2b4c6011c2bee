/** The editor with the real sender, handler and list, on a game that is a map of texts. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { commands } from 'vitest/browser';
import { endPlanning, isPlanning, setPlanning } from '../../cards/plan/plan-state.ts';
import { normalizeChatForRuntime } from '../../chats/storage/chat-records.ts';
import type { Chat, Project } from '../../core/records.ts';
import type { InboundFrame } from '../../protocol/frames.ts';
import { press } from '../../testing/press.ts';
import { createTestChat, createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { DiffPreview } from '../../timeline/diffs/diff-preview.ts';
import { MessageRenderer } from '../../timeline/list/message-renderer.ts';
import { ignoreHastyClicks } from '../../ui/clicks.ts';
import { el } from '../../ui/dom.ts';
import { RouteRetryAutopilot } from '../errors/route-retry-autopilot.ts';
import { MessageHandler } from '../receiving/message-handler.ts';
import { MessageSender } from '../sending/message-sender.ts';
import { MessageEditor } from './message-editor.ts';

// Vitest hoists this above the imports, so the modules loaded there already see the stub. Here no
// key ever counts as refused.
vi.mock('../../setup/sign-in/api-validation.ts', () => ({
  isKeyRefused: () => false,
  resolveEdgeUrlForApiKey: () => '',
}));

let hub: TestHub;
let a: Chat;
let b: Chat;
/**
 * Path to current text. The stubs below look this variable up at each call, so a test may replace
 * the whole object and they still work on the new one.
 */
let game: Record<string, string>;
let alerts: string[];
/**
 * Paths whose write fails: the stub of restoreScriptViaEdge leaves their text as it is and returns
 * false.
 */
let locked: string[];
let keys: unknown[];
/**
 * Chat a as the last flushLocalSave left it. A test that plays a crash restarts from this, because
 * the live object may hold more than was saved.
 */
let onDisk: Record<string, unknown>;
/** What each write waits for. */
let gate: Promise<void> | undefined;

/** The list of chats keeps who has written which script. */
function start(chats: Chat[], scriptAuthors?: Project['scriptAuthors']): void {
  // Called again within a test, this plays a restart. The new hub gets only the chats and authors
  // that are passed in, while `game`, `alerts`, `locked` and the page itself live on.
  hub = createTestHub({ chats });
  Object.assign(hub.projects[0] ?? {}, { scriptAuthors });
  hub.messageRenderer = new MessageRenderer(hub);
  hub.messageHandler = new MessageHandler(hub);
  hub.messageSender = new MessageSender(hub);
  hub.messageEditor = new MessageEditor(hub);
  hub.diffPreview = new DiffPreview(hub);
  hub.routeRetryAutopilot = new RouteRetryAutopilot(hub);
  hub.modals.showAppAlertModal = (_title, text) => void alerts.push(text);
  hub.projectManager.syncManager.flushLocalSave = async () => {
    onDisk = stored(a);
  };
  // The key is noted before the wait and `locked` is looked up after it. A held write therefore
  // shows at once which key it was given, and its text lands only once the gate opens.
  hub.diffPreview.restoreScriptViaEdge = async (path, content, apiKey) => {
    keys.push(apiKey);
    await gate;
    if (!locked.includes(path)) game[path] = content;
    return !locked.includes(path);
  };
  // Tests switch chats by setActiveChat alone and count on this to draw the other chat, including
  // an edit that is open in it.
  hub.store.subscribe('activeChatId', () => hub.renderMessages());
  hub.renderMessages();
}

beforeEach(async () => {
  localStorage.clear();
  // Only Date is faked, so promises and real timeouts run on. The helpers move the clock by 10 ms
  // a step, which gives frames and prompts distinct, rising times.
  vi.useFakeTimers({ now: 1_000_000, toFake: ['Date'] });
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  document.body.innerHTML = await commands.readFile('app/src/markup/rewind/rewind-dialog.html');
  document.body.append(el('div', { id: 'messages' }), el('textarea', { id: 'input-message' }));
  [game, alerts, locked, keys, gate] = [{ 'game.A': 'a0', 'game.B': 'b0' }, [], [], [], undefined];
  [a, b] = [createTestChat({ id: 'a' }), createTestChat({ id: 'b' })];
  start([a, b]);
});

afterEach(() => {
  document.body.replaceChildren();
  vi.useRealTimers();
  // Takes away the shellBridge of syncFiles. A test without that call must find no synced files.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Each frame comes 10 ms after the one before it and bears the send time of the chat's running
 * turn, or undefined when none runs. `fields` is spread last and can override all of this.
 */
function receive(chat: Chat, type: string, fields: object = {}): void {
  vi.advanceTimersByTime(10);
  const client_sent_at_ms = hub.messageSender.getInFlightOp(chat.id)?.clientSentAtMs;
  hub.messageHandler.handle({ type, session_id: chat.id, client_sent_at_ms, ...fields } as InboundFrame);
}

/** A path that begins with a slash is a synced file's. */
function write(chat: Chat, path: string, editedContent: string, chatMessageIndex?: number): void {
  // For a path without a slash this is false, and spreading false adds nothing, so the frame has
  // no file fields.
  const file = path.startsWith('/') && { localPath: path, isFileSync: true };
  // The original text is whatever the game holds now, so it must be read before the game is
  // changed below. Writes in a row form a chain: a0 to a1, then a1 to a2.
  const texts = { originalContent: game[path] ?? '', editedContent };
  receive(chat, 'script_diff', { path, ...texts, ...file, chatMessageIndex });
  game[path] = editedContent;
}

/**
 * Puts synced files on the same map as the scripts. A change to `game` made directly in a test is
 * then a change to the file by hand, which no chat has heard of.
 */
function syncFiles(): void {
  vi.stubGlobal('shellBridge', {
    onCodexInstallProgress() {},
    readFile: async (path: string) => ({ success: true, content: game[path] }),
    writeFile: async (path: string, text: string) => {
      game[path] = text;
      return { success: true };
    },
  });
}

/**
 * Goes through the composer, as a user would. The default mode makes it a steer if a turn is
 * running; with 'queue' it waits for the turn to end.
 */
function type(text: string, mode: 'queue' | 'steer' = 'steer'): void {
  vi.advanceTimersByTime(10);
  find<HTMLTextAreaElement>('#input-message').value = text;
  hub.messageSender.send({ mode });
}

/** A whole turn in the open chat. */
function turn(chat: Chat, prompt: string, edits: Record<string, string> = {}): void {
  // Counted before the prompt is sent, so it is the new prompt's own index: after 'one' and 'two',
  // 'three' gets 2. The edits carry this number, and a rewind goes by it to find what to take
  // back.
  const index = prompts(chat).length;
  type(prompt);
  for (const [path, text] of Object.entries(edits)) write(chat, path, text, index);
  receive(chat, 'agent_text', { content: JSON.stringify({ text: `did ${prompt}` }) });
  receive(chat, 'done', { claude_session_id: 'session', has_history: true });
}

function find<E extends HTMLElement>(selector: string): E {
  const element = document.querySelector<E>(selector);
  if (!element) throw new Error(`No ${selector}`);
  return element;
}

/**
 * Steers count too, as they are user items. Indexes passed to requestEdit are positions in this
 * list, not in the timeline.
 */
const prompts = (chat: Chat) =>
  chat.timeline?.flatMap((item) => (item.type === 'user' ? [item.content] : [])) ?? [];
const box = () => find<HTMLTextAreaElement>('.message-edit-textarea');
/**
 * updatedAt is left out because it may differ after a rewind and its Cancel. The trip through JSON
 * drops undefined fields and cuts all ties to the live chat, so later changes can't reach the
 * copy.
 */
const stored = ({ updatedAt, ...chat }: Chat) => JSON.parse(JSON.stringify(chat));

/**
 * With scripts to take back, requestEdit only asks the question and confirmRewind answers it.
 * Without any, requestEdit alone opens the edit, which is why many tests stop there.
 */
async function rewind(messageIndex: number, withRevert: boolean): Promise<void> {
  await hub.messageEditor.requestEdit(messageIndex);
  await hub.messageEditor.confirmRewind(withRevert);
}

/**
 * The click returns at once, but Cancel may still have scripts to write. The edit is over only
 * when its marker has left the page.
 */
async function cancel(): Promise<void> {
  find('.btn-edit-cancel').click();
  await vi.waitFor(() => expect(document.querySelector('.editing')).toBeNull());
}

/**
 * Sets the value without an input event, so the words aren't noted as a draft first. Tests about
 * drafts dispatch that event themselves.
 */
function save(text: string): void {
  box().value = text;
  find('.btn-edit-save').click();
}

function holdWrites(): () => void {
  let release = () => {};
  // The executor runs during construction, so `release` is the real resolver by the time it is
  // returned. Once released, the gate stays open for later writes.
  gate = new Promise((resolve) => {
    release = resolve;
  });
  return release;
}

test('each chat has one rewind at a time, and Cancel undoes it after a restart', async () => {
  turn(a, 'one', { 'game.A': 'a1' });
  turn(a, 'two', { 'game.A': 'a2', 'game.B': 'b1' });
  turn(a, 'three', { 'game.B': 'b2' });
  const before = stored(a);
  // Takes back 'two' and 'three' together: game.A goes from a2 to a1, and game.B from b2 past b1
  // to b0. The edit of 'one' stays.
  await rewind(1, true);
  expect(game).toEqual({ 'game.A': 'a1', 'game.B': 'b0' });
  await rewind(0, true);
  // splice also empties the list, so the last check of `alerts` sees only what came after the
  // refusal.
  expect([game['game.A'], alerts.splice(0)]).toEqual(['a1', [expect.stringMatching(/^Save or cancel/)]]);
  box().value = 'half a thought';
  box().dispatchEvent(new Event('input'));

  hub.store.setActiveChat('b');
  turn(b, 'other');
  // The edit in chat a is still open. A rewind in another chat must neither be refused for it nor
  // end it.
  await hub.messageEditor.requestEdit(0);
  await cancel();
  expect(hub.frames.some((frame) => 'rewind' in frame)).toBe(false);

  const { chat } = normalizeChatForRuntime('a', { ...stored(a) }, a);
  // The authors are read from the old hub before start() replaces it.
  start([chat], hub.projects[0]?.scriptAuthors);
  expect([prompts(chat), box().value]).toEqual([['one', 'two'], 'half a thought']);
  await cancel();
  // The snapshot covers the whole stored chat, so any trace of the backup left behind after Cancel
  // would fail here.
  expect([stored(chat), game, alerts]).toEqual([before, { 'game.A': 'a2', 'game.B': 'b2' }, []]);
  type('four');
  expect(hub.frames).toMatchObject([{ claude_session_id: 'session' }]);
  expect(hub.frames[0]).not.toHaveProperty('rewind');
});

test('a running Codex chat is cut once its stop has ended, and its queue waits for the edit', async () => {
  hub.selectModel('codex', 'gpt-6.1-sol');
  type('one');
  type('later', 'queue');
  // Not awaited: the request waits for the running turn to stop, and the frame that stops it is
  // sent two lines further on. The write in between must still be caught by the revert.
  const request = hub.messageEditor.requestEdit(0);
  write(a, 'game.A', 'late', 0);
  receive(a, 'stopped', { codex_thread_id: 'thread', has_history: true });
  await request;
  expect(find('#btn-rewind-only-desc').textContent).toContain('Keep current files');
  await hub.messageEditor.confirmRewind(true);
  expect([game['game.A'], a.codexThreadId, a.hasHistory]).toEqual(['a0', null, false]);

  box().value = 'typed';
  // Drawing the list anew must not lose typed words or the keyboard.
  hub.renderMessages();
  expect([document.activeElement, box().value, prompts(a)]).toEqual([box(), 'typed', ['one']]);
  await cancel();
  expect(game['game.A']).toBe('late');
  expect(hub.frames.at(-1)).toMatchObject({ prompt: 'later', codex_thread_id: 'thread', has_history: true });
});

// The rewind is at 'two'. Save replaces that prompt, while another prompt leaves it and follows
// it; 'three' is gone either way, and so is the session that still remembers it.
test.each([
  ['Save', () => save('new'), ['one', 'new']],
  ['another prompt', () => type('new'), ['one', 'two', 'new']],
])('%s makes the rewind final', async (_how, send, kept) => {
  turn(a, 'one');
  turn(a, 'two');
  turn(a, 'three');
  await hub.messageEditor.requestEdit(1);
  send();
  expect(prompts(a)).toEqual(kept);
  expect(stored(a)).toMatchObject({ claudeSessionId: null, hasHistory: false });
  expect([a.editBackup, document.querySelector('.editing')]).toEqual([undefined, null]);
  expect(hub.frames.at(-1)).toMatchObject({ rewind: true, has_history: false });
});

test('words that were typed into an edit wait in the composer after another prompt', async () => {
  const composer = find<HTMLTextAreaElement>('#input-message');
  turn(a, 'one');
  turn(a, 'two');
  await hub.messageEditor.requestEdit(0);
  turn(a, 'three');
  // The edit was opened but its text wasn't changed, so there are no words to rescue and the
  // composer stays empty.
  expect(composer.value).toBe('');
  await hub.messageEditor.requestEdit(0);
  expect(box().ariaDescription).toMatch(/Cancel/);
  box().value = 'one, in red';
  type('four');
  expect([prompts(a), composer.value]).toEqual([['one', 'four'], 'one, in red']);
});

/**
 * Reflect.set isn't checked against the field's type, so a test can put the connection into either
 * state directly.
 */
const connect = (isOpen: boolean) => Reflect.set(hub.wsManager, 'state', isOpen ? 'open' : 'backoff');

const UNSENT = /^Not connected to server\n\n/;

test.each([
  ['Save', () => save('new'), []],
  ['another prompt', () => type('new'), ['new']],
])('%s leaves the edit open when nothing can be sent', async (_how, send, added) => {
  turn(a, 'one', { 'game.A': 'a1' });
  turn(a, 'two', { 'game.A': 'a2' });
  turn(a, 'three');
  const before = stored(a);
  await rewind(1, true);
  box().value = 'new';
  box().dispatchEvent(new Event('input'));
  connect(false);
  send();
  await vi.waitFor(() => expect(box().value).toBe('new'));
  expect([a.editBackup?.draft, prompts(a)]).toEqual(['new', ['one', 'two', ...added]]);
  // Only Save raises an alert. The other prompt stays in the timeline with an error item after it,
  // which already tells the user.
  expect(alerts).toEqual(added.length > 0 ? [] : [expect.stringMatching(UNSENT)]);

  await cancel();
  // Cancel puts the cut part back in its old place and what was added meanwhile behind it.
  // Splicing that tail off leaves a timeline that can be compared with the snapshot.
  const since = a.timeline?.splice(before.timeline.length);
  expect(since).toMatchObject(added.flatMap((content) => [{ content }, { type: 'error' }]));
  expect([stored(a), game['game.A']]).toEqual([before, 'a2']);
  connect(true);
  type('next');
  expect(hub.frames.at(-1)).toMatchObject({ prompt: 'next', claude_session_id: 'session' });
  expect(hub.frames.at(-1)).not.toHaveProperty('rewind');
});

test.each([
  ['that came from it', undefined, 'new'],
  ['that the user has given', 'Named', 'Named'],
])('a first prompt that is edited leaves the chat the name %s (%#)', async (_whose, given, name) => {
  turn(a, 'one');
  // Without `given` the chat still has the name it got from 'one', and the Save renames it.
  // 'Named' replaces that name first, and the Save must then leave it alone.
  if (given) a.title = given;
  await hub.messageEditor.requestEdit(0);
  save('new');
  expect(a.title).toBe(name);
});

test('an edit of the last message is still there after a Save that could not be sent', async () => {
  hub.addToTimeline({ type: 'user', content: 'one' }, a);
  await hub.messageEditor.requestEdit(0);
  connect(false);
  save('new');
  expect([box().value, document.activeElement, prompts(a)]).toEqual(['new', box(), ['one']]);
  connect(true);
  save('newer');
  // Nothing follows the message, so it is replaced in place: the timeline still has one item, not
  // two.
  expect([prompts(a), a.timeline?.length]).toEqual([['newer'], 1]);
});

test('what was made of the last message outlives a crash, until the edit ends or another prompt ends it', async () => {
  const change = (text: string) => {
    box().value = text;
    box().dispatchEvent(new Event('input'));
  };
  hub.addToTimeline({ type: 'user', content: 'one' }, a);
  await hub.messageEditor.requestEdit(0);
  change('one, in red');
  // Reads `a` at each call, so it follows the variable after a test has assigned the restarted
  // chat to it.
  const afterCrash = () => normalizeChatForRuntime('a', stored(a), a).chat;
  a = afterCrash();
  start([a]);
  expect(box().value).toBe('one, in red');
  await cancel();
  expect(afterCrash().editDraft).toBeUndefined();

  await hub.messageEditor.requestEdit(0);
  change('one, in blue');
  // Back to the message's own words: a draft that changes nothing isn't kept.
  change('one');
  expect(afterCrash().editDraft).toBeUndefined();
  change('one, in blue');
  // The chat hasn't been on screen yet when its next turn starts.
  a = afterCrash();
  start([b, a]);
  hub.messageSender.sendContentToChat('two', a);
  // The composer belongs to the chat on screen, here b, so the rescued words go into the stash
  // under a's id instead.
  expect([prompts(a), hub.promptStash.get('a'), a.editDraft]).toEqual([
    ['one', 'two'],
    'one, in blue',
    undefined,
  ]);
  expect(hub.frames.at(-1)).not.toHaveProperty('rewind');
});

test('while scripts are written, nothing cuts twice, cuts another chat, or starts a turn', async () => {
  hub.store.setActiveChat('b');
  turn(b, 'other');
  hub.store.setActiveChat('a');
  turn(a, 'one', { 'game.A': 'a1', 'game.B': 'b1' });
  const other = stored(b);
  await hub.messageEditor.requestEdit(0);
  let release = holdWrites();
  const first = hub.messageEditor.confirmRewind(true);
  // Awaited while the first revert is still held at the gate. It must return without writing; if
  // it queued behind the first one, the test would hang here.
  await hub.messageEditor.confirmRewind(true);
  hub.messageEditor.closeConfirmModal();
  expect(find('#edit-confirm-modal').matches('.hidden')).toBe(false);
  hub.store.setActiveChat('b');
  // The revert must keep the key it began with. A write that asked for the key again after this
  // line would show up in `keys` with the wrong one.
  hub.getEffectiveApiKey = () => 'key of another project';
  release();
  await first;
  expect([stored(b), keys, document.querySelector('.editing')]).toEqual([
    other,
    ['test-key', 'test-key'],
    null,
  ]);

  hub.store.setActiveChat('a');
  release = holdWrites();
  const cancelled = cancel();
  // Sent while Cancel is still writing. It must wait, because a turn started now would go out
  // without the replies that Cancel is about to bring back.
  type('impatient');
  expect(prompts(a)).toEqual(['one']);
  release();
  await cancelled;
  expect(hub.frames.at(-1)).toMatchObject({
    messages: expect.arrayContaining([{ role: 'assistant', content: 'did one' }]),
  });
});

test('scripts that fail are named, and the next rewind takes them back', async () => {
  turn(a, 'one', { 'game.A': 'a1' });
  turn(a, 'two', { 'game.B': 'b1' });
  // Without both texts there is nothing to go back to.
  receive(a, 'script_diff', { path: 'game.C', editedContent: 'c', chatMessageIndex: 1 });
  // The revert gets game.A to a0 but leaves game.B at b1, and game.C has no original text, so the
  // alert names B and C. Cancel writes A back to a1, and fails at B again.
  locked = ['game.B'];
  await rewind(0, true);
  await cancel();
  expect(alerts).toEqual([
    expect.stringMatching(/restored.*\n\ngame.B\ngame.C$/),
    expect.stringMatching(/again.*\n\ngame.B$/),
  ]);
  locked = [];
  await rewind(0, true);
  expect(game).toEqual({ 'game.A': 'a0', 'game.B': 'b0' });
});

test('an edit that was undone and made again, or has no number, is taken back and redone', async () => {
  type('one');
  for (const text of ['a1', 'a0', 'a1']) write(a, 'game.A', text, 0);
  // Repeats the last of the three edits above and must not be recorded twice. Five frames thus
  // leave four entries, three for game.A and one without a number for game.B.
  receive(a, 'script_diff', {
    path: 'game.A',
    originalContent: 'a0',
    editedContent: 'a1',
    chatMessageIndex: 0,
  });
  write(a, 'game.B', 'b1');
  receive(a, 'done');
  expect(a.diffs.map((entry) => entry.chatMessageIndex)).toEqual([0, 0, 0, undefined]);
  await rewind(0, true);
  expect(game).toEqual({ 'game.A': 'a0', 'game.B': 'b0' });
  await cancel();
  expect(game).toEqual({ 'game.A': 'a1', 'game.B': 'b1' });
});

test('an edited steer takes back what followed it, and goes out as a turn with its images', async () => {
  const images = [{ mime_type: 'image/png', data: 'AAAA' }];
  type('one');
  write(a, 'game.A', 'a1', 0);
  // The steer shares index 0 with its turn, so only time tells the edits before it from those
  // after it. Without this step it would bear the same time as the edit to a1.
  vi.advanceTimersByTime(10);
  hub.addToTimeline({ type: 'user', content: 'steer', images, bubbleVariant: 'steer' }, a);
  write(a, 'game.A', 'a2', 0);
  receive(a, 'done');
  await rewind(1, true);
  expect(game['game.A']).toBe('a1');
  save('better');
  expect(a.timeline?.at(-1)).toMatchObject({
    content: 'better',
    images,
    bubbleVariant: 'steer',
    startedTurn: true,
  });
  expect(hub.frames.at(-1)).toMatchObject({ prompt: 'better', images, rewind: true });
});

test('a waiting prompt that is edited goes out in its new words alone', async () => {
  type('/compact');
  type('old');
  const { request_id } = hub.frames.at(-1) as { request_id?: string };
  receive(a, 'steer_rejected', { request_id, queue_for_next_turn: true });
  const request = hub.messageEditor.requestEdit(0);
  receive(a, 'stopped');
  await request;
  save('new');
  receive(a, 'done');
  // Gives a waiting prompt its chance to go out. If 'old' were still queued, it would appear in
  // the list checked below.
  await Promise.resolve();
  expect([prompts(a), a.unsentPrompts]).toEqual([['new'], undefined]);
});

test('a steer of pictures alone is edited without the words that stand for them', async () => {
  const images = [{ mime_type: 'image/png', data: 'AAAA' }];
  type('one');
  hub.addToTimeline({ type: 'user', content: '[Image attached]', images, bubbleVariant: 'steer' }, a);
  receive(a, 'done');
  await rewind(1, false);
  expect(box().value).toBe('');
  // No words, but the images remain, so this is a real prompt. A blank save without images cancels
  // instead.
  save('');
  expect(hub.frames.at(-1)).toMatchObject({ prompt: '', images });
});

test('a save without a key keeps the edit, and a blank one cancels it', async () => {
  turn(a, 'one');
  const before = stored(a);
  await hub.messageEditor.requestEdit(0);
  hub.apiKey = '';
  save('new');
  expect([hub.calls.at(-1), box().value]).toEqual(['settings.open', 'new']);
  save(' \n');
  await vi.waitFor(() => expect(stored(a)).toEqual(before));
});

test.each([
  ['retry_quorvex_credits_route', '.retry-route-economy-btn'],
  ['retry_degeneration_recovery', '.retry-degeneration-btn'],
  ['switch_to_gpt56terra_codex_and_retry', '.retry-terra-btn'],
  ['return_to_login_screen', '.retry-message-btn'],
  ['return_to_login_screen', '.use-credits-btn'],
] as const)('an older card with %s retries nothing while a message is edited (%s)', async (cta, button) => {
  turn(a, 'one');
  hub.addErrorMessageToChat('Failed', a, true, { cta, ctaProvider: 'codex' });
  // The first round has nothing after the edited steer, so nothing is cut; in the second a reply
  // follows it and is set aside. The card's button must be dead in both cases.
  for (const reply of [[], ['reply']]) {
    // A prompt of its own would have turned the card's button off.
    hub.addToTimeline({ type: 'user', content: `two ${reply}`, bubbleVariant: 'steer' }, a);
    for (const content of reply) hub.addToTimeline({ type: 'assistant', content }, a);
    await hub.messageEditor.requestEdit(prompts(a).length - 1);
    box().value = 'typed';
    const before = [stored(a), hub.frames.length, hub.isUseQuorvexCreditsEnabled()];
    find(button).click();
    expect([stored(a), hub.frames.length, hub.isUseQuorvexCreditsEnabled()]).toEqual(before);
    expect(box().value).toBe('typed');
    await cancel();
  }
  expect(alerts).toEqual(Array(2).fill('Save or cancel the message that you are editing first.'));
});

test('a chat isn’t compacted while a message is edited', async () => {
  turn(a, 'one');
  await hub.messageEditor.requestEdit(0);
  const sent = hub.frames.length;
  type('/compact');
  expect([hub.frames.length, find<HTMLTextAreaElement>('#input-message').value]).toEqual([sent, '/compact']);
  expect([box().value, alerts.length]).toEqual(['one', 1]);
});

test('whoever goes on typing while a turn stops for an edit neither reverts by the next key nor loses a prompt', async () => {
  turn(a, 'one', { 'game.A': 'a1' });
  type('two');
  const request = hub.messageEditor.requestEdit(0);
  // Whoever is typing keeps the keyboard when the question appears. Otherwise the next key could
  // answer it with a revert.
  find('#input-message').focus();
  receive(a, 'stopped');
  await request;
  expect(document.activeElement).toBe(find('#input-message'));
  type('three');
  // 'three' has started a turn since the question was asked, so the answer comes too late and must
  // cut nothing.
  await hub.messageEditor.confirmRewind(true);
  expect([prompts(a), hub.isChatProcessing('a')]).toEqual([['one', 'two', 'three'], true]);
});

test('the question of a rewind goes with its chat', async () => {
  turn(a, 'one', { 'game.A': 'a1' });
  await hub.messageEditor.requestEdit(0);
  hub.store.setActiveChat('b');
  await hub.messageEditor.confirmRewind(true);
  expect([game['game.A'], a.editBackup]).toEqual(['a1', undefined]);
});

test('no edit opens while a prompt that was sent before waits for its pictures', async () => {
  turn(a, 'one');
  const picture = { id: '1', name: 'a.png', mime_type: 'image/png', data: 'AAAA', size: 3 };
  hub.getComposerImages = () => [picture];
  type('two');
  // The prompt is on its way but not in the timeline yet, so an edit opened now would have it land
  // in a cut chat.
  await hub.messageEditor.requestEdit(0);
  expect(a.editBackup).toBeUndefined();
  await vi.waitFor(() => expect(prompts(a)).toEqual(['one', 'two']));
});

test('Cancel brings back no Codex thread of a model that the chat has left', async () => {
  turn(a, 'one');
  Object.assign(a, { provider: 'codex', model: 'gpt-6.1-sol', codexThreadId: 'thread' });
  await hub.messageEditor.requestEdit(0);
  // Cancel normally restores the thread, as the Codex test above shows. Here the model has changed
  // during the edit, so only the timeline comes back.
  a.model = 'gpt-5.6-terra';
  await cancel();
  expect([a.codexThreadId, a.hasHistory, a.timeline?.length]).toEqual([null, false, 2]);
});

test('the second half of a double click or press neither saves an edit nor opens one', async () => {
  ignoreHastyClicks();
  press(document.body);
  const clickAgain = (selector: string) => press(find(selector), 2);
  const enter = () => box().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  turn(a, 'one');
  turn(a, 'two');
  await hub.messageEditor.requestEdit(0);
  clickAgain('.btn-edit-save');
  expect(a.editBackup).toBeDefined();
  enter();
  expect(a.editBackup).toBeDefined();
  // The faked clock has stood still since the edit opened, so Enter counted as part of the same
  // press. After a second it is a deliberate one and saves.
  vi.advanceTimersByTime(1000);
  enter();
  clickAgain('.message-edit-btn');
  expect(hub.frames.at(-1)).toMatchObject({ prompt: 'one', rewind: true });
});

test('a crash in the middle of a revert finds the edit, which tells that it is unfinished', async () => {
  turn(a, 'one', { 'game.A': 'a1', 'game.B': 'b1' });
  await hub.messageEditor.requestEdit(0);
  hub.diffPreview.restoreScriptViaEdge = (path, content) => {
    game[path] = content;
    return new Promise(() => {});
  };
  void hub.messageEditor.confirmRewind(true);
  // No write here ever reports back, so game.B is reached only because the revert doesn't wait for
  // one script before it starts the next.
  await vi.waitFor(() => expect(game['game.B']).toBe('b0'));
  start([normalizeChatForRuntime('a', onDisk, a).chat], hub.projects[0]?.scriptAuthors);
  expect(find('.message-edit-actions').textContent).toContain('2 scripts may not have been reverted.');
  await cancel();
  expect(game).toEqual({ 'game.A': 'a1', 'game.B': 'b1' });
});

test('a revert leaves and names what another chat has written in the background, and Cancel says no more of it', async () => {
  hub.store.setActiveChat('b');
  type('other');
  hub.store.setActiveChat('a');
  turn(a, 'one', { 'game.A': 'a1', 'game.B': 'b1' });
  // Chat b has built on a1, so going back to a0 would destroy its work. The revert therefore
  // leaves game.A at a2 and takes back only game.B.
  write(b, 'game.A', 'a2');
  await rewind(0, true);
  expect(game).toEqual({ 'game.A': 'a2', 'game.B': 'b0' });
  await cancel();
  expect([game, alerts]).toEqual([
    { 'game.A': 'a2', 'game.B': 'b1' },
    [expect.stringMatching(/elsewhere:\n\ngame.A$/)],
  ]);
});

test.each([
  ['b a', 'b a', 'game.A'],
  ['b a', 'a b', 'game.A'],
  ['a b', 'b a', 'game.A'],
  ['a b', 'a b', 'game.A'],
  ['b a', 'b a', '/A'],
  ['b a', 'a b', '/A'],
  ['a b', 'b a', '/A'],
  ['a b', 'a b', '/A'],
])(
  'reverted in the order %s and cancelled in the order %s, a script is as it was or named (%s)',
  async (reverts, cancels, path) => {
    syncFiles();
    game[path] = 'a0';
    const chats = { a, b };
    turn(a, 'one', { [path]: 'a1' });
    hub.store.setActiveChat('b');
    turn(b, 'other', { [path]: 'b1' });
    const inOrder = (order: string) => order.split(' ').map((id) => chats[id as 'a' | 'b']);
    for (const chat of inOrder(reverts)) {
      hub.store.setActiveChat(chat.id);
      await rewind(0, true);
    }
    for (const chat of inOrder(cancels)) {
      hub.store.setActiveChat(chat.id);
      await cancel();
    }
    // In the order 'b a' then 'a b' the steps nest: b1, a1, a0, a1, b1. Where they cross, the text
    // may end up different, but then exactly one alert must name the script.
    if (game[path] !== 'b1') expect(alerts).toEqual([expect.stringContaining(`:\n\n${path}`)]);
  },
);

test('Cancel loses nothing that was written into a synced file by hand, before the revert or after it', async () => {
  syncFiles();
  game = { '/before': 'old', '/after': 'old' };
  turn(a, 'one', { '/before': 'new', '/after': 'new' });
  // The revert replaces this text with 'old', and Cancel must bring back 'by hand', not the 'new'
  // that the chat had written.
  game['/before'] = 'by hand';
  await rewind(0, true);
  expect(game).toEqual({ '/before': 'old', '/after': 'old' });
  game['/after'] = 'by hand';
  // A restart between revert and Cancel: the text found by the revert must have been stored with
  // the chat, not just held in memory.
  start([normalizeChatForRuntime('a', stored(a), a).chat]);
  await cancel();
  expect(game).toEqual({ '/before': 'by hand', '/after': 'by hand' });
  expect(alerts).toEqual([expect.stringMatching(/:\n\n\/after$/)]);
});

test.each([
  ['takes the keyboard', '', true],
  ['leaves it to whoever has written on', 'And', false],
])('the alert of a Cancel that fails %s', async (_, written, takes) => {
  const show = vi.spyOn(hub.modals, 'showAppAlertModal');
  turn(a, 'one', { 'game.A': 'a1' });
  await rewind(0, true);
  // Locked only after the revert has succeeded, so the failure is Cancel's own.
  locked = ['game.A'];
  const cancelled = cancel();
  // Runs after the click but before Cancel has finished, like a user who goes on writing
  // meanwhile. Text in the composer then keeps the alert from taking the keyboard.
  find<HTMLTextAreaElement>('#input-message').value = written;
  await cancelled;
  expect(show.mock.lastCall?.[3]).toEqual({ isAsked: takes });
});

test('a steer that was turned away takes back the edits that are cut with it', async () => {
  type('one');
  // This steer began a turn of its own, yet the edit that follows bears index 0. It must still be
  // cut along with the steer.
  hub.addToTimeline({ type: 'user', content: 'steer', bubbleVariant: 'steer', startedTurn: true }, a);
  write(a, 'game.A', 'a1', 0);
  receive(a, 'done');
  await rewind(1, true);
  expect([game['game.A'], alerts]).toEqual(['a0', []]);
});

test('a prompt that moves up when the application starts keeps its edits', async () => {
  type('one');
  type('two', 'queue');
  type('steer');
  const { request_id } = hub.frames.at(-1) as { request_id?: string };
  receive(a, 'steer_rejected', { request_id, queue_for_next_turn: true });
  receive(a, 'done');
  await vi.waitFor(() => expect(prompts(a)).toEqual(['one', 'steer', 'two']));
  // 'two' stands at index 2 now, but after the restart 'steer' is no longer in the list and 'two'
  // moves to 1. The number on this edit has to move with it.
  write(a, 'game.A', 'a1', 2);
  a = normalizeChatForRuntime('a', stored(a), a).chat;
  start([a], hub.projects[0]?.scriptAuthors);
  expect(prompts(a)).toEqual(['one', 'two']);
  turn(a, 'three', { 'game.B': 'b1' });
  // 'three' now has index 2. If the edit of 'two' had kept its old number, game.A would wrongly go
  // back to a0 here.
  await rewind(2, true);
  expect(game).toEqual({ 'game.A': 'a1', 'game.B': 'b0' });
  await cancel();
  await rewind(1, true);
  expect(game).toEqual({ 'game.A': 'a0', 'game.B': 'b0' });
});

test('Cancel brings back the planning that the cut has ended', async () => {
  turn(a, 'one');
  setPlanning(a, true, 'Planning');
  await hub.messageEditor.requestEdit(0);
  // The planning ends after the edit has opened, so Cancel can't read it off the chat any more and
  // must have noted it beforehand.
  endPlanning(a);
  await cancel();
  expect(isPlanning(a)).toBe(true);
});

// message_index counts turns from 1, unlike chatMessageIndex, which starts at 0: 1 is the reply
// 'did one', 2 is 'did two'. Without a number the charge goes to the last reply. All of them are
// set aside when it arrives.
test.each([1, 2, undefined])(
  'a late charge for the cut turn %s is there after Cancel',
  async (message_index) => {
    turn(a, 'one');
    turn(a, 'two');
    await rewind(0, false);
    receive(a, 'quorvex_credits_cost', { credits_charged: 7, message_index });
    await cancel();
    const charged = a.timeline?.filter((item) => 'actionCost' in item && item.actionCost === 7);
    expect(charged).toMatchObject([{ content: message_index === 1 ? 'did one' : 'did two' }]);
  },
);
