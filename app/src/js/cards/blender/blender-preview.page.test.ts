/** From the helper's frames to the previews on the page. The 3D library is stood in for: software draws it slowly. */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { onBlenderImportProgress, onBlenderPreview } from '../../conversation/receiving/blender.ts';
import { createContext } from '../../conversation/receiving/frame-context.ts';
import type { Chat } from '../../core/records.ts';
import { loadStyles } from '../../testing/load-styles.ts';
import { createTestChat, createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { StatusManager } from '../../timeline/activity/status-manager.ts';
import { MessageRenderer } from '../../timeline/list/message-renderer.ts';
import { el } from '../../ui/dom.ts';
import { showsStill } from './preview-stage.ts';
import type { ModelSceneOptions } from './scene/model-scene.ts';

/** A model is its path, and one such as "hop-2" has a clip of so many seconds. */
class FakeScene {
  readonly canvas = el('canvas');
  frames = 0;

  /**
   * Throws before it joins `scenes`, so a scene that could not be made is never counted as a live
   * one.
   */
  constructor(private readonly options: ModelSceneOptions) {
    if (!hasWebGl) throw new Error('Error creating WebGL context.');
    scenes.add(this);
  }
  showModel(model: string): void {
    this.canvas.dataset.model = model;
    this.options.onChange();
  }
  /**
   * Reporting a change from within a drawing makes the viewer ask for the next frame, so a scene
   * on screen never comes to rest. A count that stays at 0 therefore means that its viewer is
   * resting.
   */
  drawFrame(): void {
    this.frames += 1;
    this.options.onChange();
  }
  dispose(): void {
    scenes.delete(this);
  }
  /**
   * Any text that isn't empty counts as a picture, so a viewer that gives way leaves a still and
   * not the message about reloading.
   */
  toImage = () => 'data:,';
  pose(): void {}
  resize(): void {}
}

/**
 * The scenes that were built and not yet disposed; its size tells whether a viewer has let go of
 * its WebGL context.
 */
const scenes = new Set<FakeScene>();
let hasWebGl: boolean;
let drawsInSoftware: boolean;
let loaded: string[];
let freed: string[];
let filesArrive: Promise<void>;
let helperIsAway: boolean;
let hub: TestHub;
let chat: Chat;
let other: Chat;
let scroller: HTMLElement;

beforeAll(async () => {
  vi.stubGlobal('quorvexViewerLibrary', {
    ModelScene: FakeScene,
    // A getter, because this object is made once for all tests, while each test sets its own value
    // later.
    get drawsInSoftware() {
      return drawsInSoftware;
    },
    async loadModel(url: string) {
      const path = new URL(url, location.href).searchParams.get('path') ?? '';
      // Noted before the wait, so that a test can see that a load has begun while its file is
      // still held back.
      loaded.push(path);
      await filesArrive;
      if (helperIsAway || path === 'gone') throw new Error('403');
      return {
        scene: path,
        animations: path.startsWith('hop-') ? [{ duration: Number(path.slice(4)) }] : [],
      };
    },
    async shrinkTextures() {},
    disposeObject: (model: string) => freed.push(model),
  });
  await loadStyles();
});

beforeEach(() => {
  [hasWebGl, loaded, freed, filesArrive] = [true, [], [], Promise.resolve()];
  helperIsAway = false;
  drawsInSoftware = false;
  const list = el('div', { id: 'messages', class: 'messages' });
  // The fixed height limits how many stages are in view at once, which decides which previews get
  // a viewer and which viewers draw.
  scroller = el(
    'div',
    { id: 'chat-messages-scroll', class: 'chat-scroll', style: { height: '500px' } },
    list,
  );
  document.body.append(scroller, el('section', { id: 'chat-welcome' }));
  [chat, other] = [createTestChat({ id: 'a' }), createTestChat({ id: 'b' })];
  hub = createTestHub({ chats: [chat, other] });
  hub.statusManager = new StatusManager(hub);
  hub.messageRenderer = new MessageRenderer(hub);
  // Both turns are running from the start, so a scene goes to the dock. A test about a finished
  // turn has to stop it first.
  for (const { id } of [chat, other]) hub.startProcessingChat(id);
});

// The ids "a" and "b" return in every test while the preview module keeps its state by chat id, so
// both chats are ended before the page is emptied.
afterEach(() => {
  for (const { id } of [chat, other]) {
    hub.stopProcessingChat(id);
    hub.store.endChatLifetime(id);
  }
  document.body.replaceChildren();
  vi.useRealTimers();
});

/**
 * With the tool "import" the frame becomes an item of the timeline at once; without it, it is a
 * scene of the running turn.
 */
function receive(path: unknown, fields: object = {}, { id } = chat): void {
  onBlenderPreview(hub, createContext(hub, { type: 'blender_preview', path, ...fields }, id));
}

/**
 * Also called for the chat that is already open, to have its list drawn anew.
 */
function open(next: Chat | null): void {
  hub.store.setActiveChat(next?.id ?? null);
  hub.messageRenderer.render();
}

/**
 * Loads begun from now on wait until the returned function is called. A promise runs its callback
 * at once, so `release` is already the real one when it is returned.
 */
function holdFiles(): () => void {
  let release = () => {};
  filesArrive = new Promise((resolve) => {
    release = resolve;
  });
  return release;
}

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
/**
 * In page order. A stage that shows a still or a message has no canvas and is left out.
 */
const models = (within = '') => all(`${within} canvas`).map(({ dataset }) => dataset.model);
const docked = () => models('.blender-live-dock');
const stages = () => all('.blender-preview-stage');
const frames = async (count = 3) => {
  for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
};

test('an import joins the chat at once and drops the scene; the last scene joins it when the turn ends', async () => {
  receive('');
  receive('first');
  await expect.poll(docked).toEqual(['first']);
  receive('coin', { tool: 'import', name: ' <b>Coin</b> ', objects: '12' });
  expect(docked()).toEqual([]);
  // The import has dropped "first", so this adds nothing: in the timeline "coin" is followed
  // directly by "third", which replaced "second" before the next flush.
  hub.statusManager.flushBlenderPreview(chat.id);
  receive('second', { tool: 'unknown', name: ' ' });
  receive('third');
  hub.statusManager.flushBlenderPreview(chat.id);
  expect(chat.timeline).toMatchObject([
    { path: 'coin', tool: 'import', name: '<b>Coin</b>', objects: 12 },
    { path: 'third', tool: 'run_python', objects: 0 },
  ]);
  expect(all('.blender-preview-caption').map(({ textContent }) => textContent)).toEqual(['<b>Coin</b>']);
  expect(all('.blender-live-dock')[0]?.checkVisibility()).toBe(false);
});

test('the scene of a turn that an exit cuts off stays with the chat, once', () => {
  receive('first');
  receive('last');
  hub.statusManager.flushBlenderPreviews();
  hub.statusManager.flushBlenderPreviews();
  expect(chat.timeline).toMatchObject([{ type: 'blender_preview', path: 'last' }]);
});

test("a scene that comes after its turn is that turn's last, and doesn't wait for the next", async () => {
  hub.stopProcessingChat(chat.id);
  // With no turn running, "later" takes the place of "late" in the timeline, and its repetition
  // adds no second item.
  for (const path of ['late', 'later', 'later']) receive(path);
  expect(chat.timeline).toMatchObject([{ type: 'blender_preview', path: 'later' }]);
  await expect.poll(() => models('#messages')).toEqual(['later']);
  expect(stages()).toHaveLength(1);
});

test('the dock shows the scene of the open chat alone', async () => {
  receive('ours');
  receive('theirs', {}, other);
  await expect.poll(docked).toEqual(['ours']);
  open(other);
  await expect.poll(docked).toEqual(['theirs']);
  open(null);
  // Checked without polling: clearing the dock disposes its viewer in the same call.
  expect(scenes.size).toBe(0);
  open(chat);
  await expect.poll(docked).toEqual(['ours']);
  other._storageError = 'Unreadable';
  open(other);
  expect(stages()).toEqual([]);
});

test('of the scenes that come during a load only the newest is loaded, and one that fails leaves the former', async () => {
  const release = holdFiles();
  receive('1');
  await expect.poll(() => loaded).toEqual(['1']);
  // While "1" loads, each of these overwrites the one pending path, so "2" and "3" are never asked
  // for.
  for (const path of ['2', '3', '4']) receive(path);
  release();
  await expect.poll(docked).toEqual(['4']);
  // The dock already has this path, so nothing is loaded. "gone" is tried and fails, but a viewer
  // with a scene keeps what it shows.
  receive('4');
  receive('gone');
  await frames();
  expect([loaded, docked(), scenes.size]).toEqual([['1', '4', 'gone'], ['4'], 1]);
});

test('a model that arrives after its chat was left is freed', async () => {
  const release = holdFiles();
  receive('late');
  await expect.poll(() => loaded).toEqual(['late']);
  // Leaving the chat disposes the viewer in the middle of its load. When the model arrives it is
  // handed back to the library, and no scene is built for it.
  open(other);
  release();
  await expect.poll(() => freed).toEqual(['late']);
  expect(scenes.size).toBe(0);
});

test('a viewer outlives a new drawing of its chat, and comes back after a switch', async () => {
  receive('coin', { tool: 'import' });
  await expect.poll(models).toEqual(['coin']);
  open(chat);
  await frames();
  // The item's element is kept and put back into the new list, so its viewer lives on and "coin"
  // is loaded once only.
  expect([loaded, models()]).toEqual([['coin'], ['coin']]);
  open(other);
  expect(scenes.size).toBe(0);
  open(chat);
  await expect.poll(models).toEqual(['coin']);
});

test('four viewers live, the unseen ones rest, and the others leave a still that a press wakes', async () => {
  for (const path of '123456') {
    receive(path, { tool: 'import' });
    // Waiting for each model fixes the order in which the viewers open, and so which ones give
    // way.
    await expect.poll(models).toContain(path);
  }
  expect(models()).toEqual(['3', '4', '5', '6']);
  expect(stages().slice(0, 2).map(showsStill)).toEqual([true, true]);
  await frames();
  for (const scene of scenes) scene.frames = 0;
  // This stage, of "4", has a viewer that is out of view. A key must not wake it, so only "5" and
  // "6" draw.
  stages()[3]?.dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown' }));
  await frames();
  const drawing = [...scenes].filter((scene) => scene.frames > 0);
  expect(drawing.map(({ canvas }) => canvas.dataset.model)).toEqual(['5', '6']);
  // The still of "1" becomes a viewer again, and "3" gives up its place to keep the number at
  // four.
  stages()[0]?.dispatchEvent(new PointerEvent('pointerdown'));
  await expect.poll(models).toEqual(['1', '4', '5', '6']);
  expect(scenes.size).toBe(4);
});

test('an animation plays on while another window has the focus', async () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  receive('hop-4');
  const time = () => all('.blender-preview-controls')[0]?.textContent;
  // There is no bar until the model has loaded, so this waits for its first text.
  await vi.waitUntil(time);
  const shownAt = time();
  await vi.waitUntil(() => time() !== shownAt);
});

test('without a graphics card an animation waits for the user', async () => {
  drawsInSoftware = true;
  receive('hop-4');
  await expect.poll(() => all('[aria-label="Play animation"]')).toHaveLength(1);
});

test('a model that the helper could not serve while it was away is loaded once it is back', async () => {
  const said = () => stages().map(({ textContent }) => textContent);
  helperIsAway = true;
  // Room for both at once.
  scroller.style.height = '1500px';
  receive('coin', { tool: 'import' });
  receive('scene');
  const gone = 'Preview no longer available.';
  await expect.poll(said).toEqual([gone, gone]);
  helperIsAway = false;
  hub.messageRenderer.onHelperConnected();
  await expect.poll(models).toEqual(['coin', 'scene']);
  // Both previews have a scene by now, so a second connection loads nothing: two failed loads and
  // two repeated ones make four.
  hub.messageRenderer.onHelperConnected();
  await frames();
  expect(loaded).toHaveLength(4);
});

test('a preview that gives way before it has drawn says how to get it back', async () => {
  const release = holdFiles();
  for (const path of ['gone', '2', '3', '4', '5', '6']) {
    receive(path, { tool: 'import' });
    await expect.poll(() => loaded).toContain(path);
  }
  const said = () => stages().map(({ textContent }) => textContent);
  const [waiting, loading] = ['Click to reload the 3D preview.', 'Loading model…'];
  // The first two lost their places before they had a scene to take a still from, so their stages
  // ask for a click.
  expect(said()).toEqual([waiting, waiting, loading, loading, loading, loading]);
  release();
  await expect.poll(models).toEqual(['3', '4', '5', '6']);
  stages()[0]?.dispatchEvent(new PointerEvent('pointerdown'));
  await expect.poll(() => said()[0]).toBe('Preview no longer available.');
  // If the failed viewer gives way to these presses, its stage must keep the reason: a viewer that
  // failed without a scene leaves its message alone when disposed.
  for (const index of [1, 2, 3, 4]) stages()[index]?.dispatchEvent(new PointerEvent('pointerdown'));
  await expect.poll(() => models().includes('2')).toBe(true);
  expect(said()[0]).toBe('Preview no longer available.');
});

test('the snapshot on a folded row of an old chat is drawn at the end of its turn', async () => {
  // The end of the timeline counts as the end of a turn only when none is running. The snapshot at
  // index 1 is then planned to follow index 2, the last item.
  hub.stopProcessingChat(chat.id);
  chat.timeline = [
    { type: 'user', id: 'u', timestamp: 1, content: 'A coin' },
    {
      type: 'status',
      id: 's',
      timestamp: 2,
      text: 'Ran Python',
      finalized: true,
      blenderPreview: { path: 'old' },
    },
    { type: 'assistant', id: 'r', timestamp: 3, content: 'Done' },
  ];
  open(chat);
  await expect.poll(() => models('#messages > :last-child')).toEqual(['old']);
});

test('what keeps a model from showing is said on its stage', async () => {
  const said = () => stages()[0]?.textContent;
  receive('gone');
  await expect.poll(said).toBe('Preview no longer available.');
  hasWebGl = false;
  receive('coin');
  await expect.poll(said).toBe('3D viewer unavailable');
  // The file did arrive, so the model has to be freed although no scene could take it.
  expect(freed).toEqual(['coin']);
  hasWebGl = true;
  receive('gem');
  await expect.poll(docked).toEqual(['gem']);
  // No picture can be taken from a lost context, so the stage gets a message. A key then opens a
  // new viewer, which loads "gem" again from the container's path.
  all('canvas')[0]?.dispatchEvent(new Event('webglcontextlost'));
  expect([said(), scenes.size]).toEqual(['Click to reload the 3D preview.', 0]);
  stages()[0]?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  await expect.poll(docked).toEqual(['gem']);
});

test('a paused animation keeps its time for the next scene, and begins anew after one without', async () => {
  const bar = () => all('.blender-preview-controls').map((each) => each.textContent);
  receive('hop-4');
  await expect.poll(docked).toEqual(['hop-4']);
  all('[aria-label="Pause animation"]')[0]?.click();
  const scrubber = document.querySelector('input');
  if (scrubber) scrubber.value = '3';
  scrubber?.dispatchEvent(new Event('input'));
  expect(bar()).toEqual(['3.0 / 4.0s']);
  receive('hop-2');
  // The time of 3 seconds is cut to the new length of 2, and the animation stays paused.
  await expect.poll(bar).toEqual(['2.0 / 2.0s']);
  expect(all('[aria-label="Play animation"]')).toHaveLength(1);
  receive('coin');
  await expect.poll(bar).toEqual([]);
  // "coin" has no clip and removed the bar, so the new one starts at 0 and playing. A length of 0
  // is never advanced, as the remainder would not be a number.
  receive('hop-0');
  await expect.poll(bar).toEqual(['0.0 / 0.0s']);
  expect(all('[aria-label="Pause animation"]')).toHaveLength(1);
});

test('the row of an import counts its time and shows the reports of its own import, also after a switch', () => {
  vi.useFakeTimers();
  const report = (fields: object) => {
    const frame = { type: 'blender_import_progress', session_id: chat.id, ...fields } as const;
    onBlenderImportProgress(hub, createContext(hub, frame, chat.id));
  };
  const line = () => all('.status-import-progress').map((each) => each.textContent);
  const filled = () => all('.status-import-progress .progress:not(.hidden) > i')[0]?.style.width;
  hub.startProcessingChat(chat.id);
  report({ text: 'An earlier import', done: 1, total: 2 });
  // The report is now older than the row that is about to appear, so the row must not show it.
  vi.advanceTimersByTime(10);
  hub.statusManager.show('Importing from Blender');
  open(chat);
  report({ session_id: undefined, text: 'Of no chat' });
  vi.advanceTimersByTime(2000);
  expect([line(), filled()]).toEqual([['Sending to Studio…0:02'], undefined]);
  open(other);
  // Kept although another chat is open. 9 of 4 is held to a full bar, and the later report without
  // text or a usable total changes neither.
  report({ text: 'Uploading', done: 9, total: 4 });
  vi.advanceTimersByTime(60_000);
  open(chat);
  report({ total: 0 });
  expect([line(), filled()]).toEqual([['Uploading…1:02'], '100%']);
  hub.statusManager.hide();
  expect(line()).toEqual([]);
});
