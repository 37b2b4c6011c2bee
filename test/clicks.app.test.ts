/** A user who clicks twice where once would do. */
import { expect, test } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';
import { openMcp, pasteServers } from './mcp-steps.ts';
import { say } from './turn-steps.ts';

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

let run: AppRun;

shareRun(
  {
    switches: { turns: [{ prompt: 'for ever', steps: [say('I am at it.'), { until: 'stop' }] }] },
  },
  (fresh) => {
    run = fresh;
  },
);

const draft = () => run.page.$eval('#input-message', (input) => (input as HTMLTextAreaElement).value);

/** Slower ones are two clicks. */
const GAPS_MS = [50, 200, 400];

/** Clicks once the element stands still, and again after `gapMs`, whatever is there by then. */
async function clickTwice(selector: string, gapMs = 50): Promise<void> {
  // Waits until the element is still and uncovered, so the point taken next is where it stays.
  await run.hover(selector);
  // Taken once: the second click goes to the same point even if the first has put something else
  // there or removed the element.
  const place = await (await run.page.$(selector))?.clickablePoint();
  if (!place) throw new Error(`${selector} has no place`);
  // Raw protocol events, since both the click count and the time of each event have to be set
  // here.
  const input = await run.page.createCDPSession();
  const begun = Date.now();
  for (const [clickCount, afterMs] of [
    [1, 0],
    [2, gapMs],
  ] as const) {
    // Both waits count from `begun`, not from each other. With a gap of 200 ms and a first click
    // that took 30, the second waits 170; a time already past gives no wait.
    await new Promise((resolve) => setTimeout(resolve, begun + afterMs - Date.now()));
    // With times of its own, so that a busy machine clicks no slower.
    const timestamp = (begun + afterMs) / 1000;
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await input.send('Input.dispatchMouseEvent', { type, ...place, button: 'left', clickCount, timestamp });
  }
  await input.detach();
}

test.each(GAPS_MS)(
  'a double click of %i ms on Send sends, one on Stop stops and leaves the next prompt alone',
  async (gapMs) => {
    await run.newChat();
    await run.page.type('#input-message', 'run for ever');
    // The first click turns Send into Stop under the pointer. If the second counted as Stop, the
    // turn would not be found running below.
    await clickTwice('#btn-send', gapMs);
    await run.waitForText('I am at it.');
    await run.waitForTurn('running');

    await run.page.type('#input-message', 'half a sen');
    // Now the second click may meet Send again, with a draft in the composer that it must not
    // send.
    await clickTwice('#btn-send', gapMs);
    // Straight on, while the button waits for the turn's end.
    await run.page.keyboard.type('tence');
    await run.waitForTurn('over');
    expect(await draft()).toBe('half a sentence');
    // Nothing runs in any chat, so the second click has not begun another turn either.
    expect(await run.page.evaluate('app.store.get("processingChatIds").size')).toBe(0);
  },
);

test('a double click on the × of a picture removes one', async () => {
  await run.newChat();
  // Three pictures, so that after the first removal another × can slide under the pointer; 3 − 1
  // leaves the 2 expected below.
  await run.page.evaluate(`
    app.composerImageStash.set(app.activeChat.id, Array(3).fill({ mime_type: 'image/png', data: '${PIXEL}' }));
    app.renderComposerImagePreview();
  `);
  await clickTwice('.composer-image-remove');
  expect(await run.page.$$eval('.composer-image-remove', (buttons) => buttons.length)).toBe(2);
});

test('a double click on “New chat” makes one chat, ready for its first prompt', async () => {
  const chats = () => run.page.evaluate('app.projects.flatMap(({ chats }) => chats).length');
  // The start button shows only while no chat is open.
  await run.page.evaluate('app.chatManager.closeActive()');
  await run.page.waitForSelector('#btn-start-chat', { visible: true });
  const before = await chats();
  await clickTwice('#btn-start-chat');
  // Typed without focusing anything: the new chat must take the focus by itself, and before the
  // first letter, or the draft would lack its beginning.
  await run.page.keyboard.type('A whole first prompt');
  expect(await draft()).toBe('A whole first prompt');
  expect(await chats()).toBe(Number(before) + 1);
});

test('a chat that is opened by its tab shows in place of the settings, also by keyboard', async () => {
  await run.newChat();
  await run.click('#btn-settings');
  // The tab is that of the chat already open, so the settings must close even though the active
  // chat doesn't change.
  await run.page.focus('.tab.active');
  await run.page.keyboard.press('Enter');
  await run.page.waitForSelector('#settings-modal', { hidden: true });
});

test('the chat does not scroll under a pressed mouse button', async () => {
  const { page } = run;
  await run.newChat();
  // Three messages of twenty paragraphs each make the chat long enough to scroll.
  await page.evaluate(`{
    const content = 'A line.\\n\\n'.repeat(20);
    app.activeChat.timeline = ['a', 'b', 'c'].map((id) => ({ id, type: 'assistant', timestamp: 1, content }));
    app.messageRenderer.render();
  }`);
  // Adds 200 px at the end of the chat and tells how far the scroll position followed within three
  // frames.
  const grow = () =>
    page.evaluate(async () => {
      const scroller = document.querySelector('#chat-messages-scroll');
      const more = document.createElement('p');
      more.style.height = '200px';
      const before = scroller?.scrollTop ?? 0;
      document.querySelector('#messages')?.append(more);
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      return Math.round((scroller?.scrollTop ?? 0) - before);
    });
  // Shows first that the chat does follow its end; without this the zero below would prove
  // nothing.
  expect(await grow()).toBeGreaterThan(100);
  await page.hover('#messages');
  await page.mouse.down();
  expect(await grow()).toBe(0);
  // The page is shared, so the button must not stay pressed for the next test.
  await page.mouse.up();
});

test('a press that meets a dialog in the moment in which it opens by itself goes to what lies below', async () => {
  const { page } = run;
  // Pausing the opening animation holds the dialog in its first moment for as long as the test
  // needs.
  await page.evaluate(`
    app.showAppAlertModal('Out of credits', 'Add credits to go on with this model.');
    globalThis.opening = document.querySelector('#app-alert-modal').getAnimations()[0];
    opening.pause();
  `);
  // Puppeteer's own click, since `run.click` would first wait for the button to be still and
  // uncovered.
  await page.click('#btn-settings');
  await page.waitForSelector('#settings-modal', { visible: true });
  // The dialog must not have been dismissed by the press that passed through it.
  expect(await page.$('#app-alert-modal.hidden')).toBeNull();
  // Once it is fully open, a press beside the dialog closes it as usual.
  await page.evaluate('opening.finish()');
  await page.mouse.click(5, 5);
  await page.waitForSelector('#app-alert-modal', { hidden: true });
});

test('a quick press beside a dialog that the user has asked for closes it, and goes no further', async () => {
  const { page } = run;
  // The place is taken before the dialog opens, so the press lands right where the settings button
  // lies beneath it.
  const settings = await (await page.waitForSelector('#btn-settings'))?.clickablePoint();
  await page.evaluate('app.showNewProjectModal()');
  await page.mouse.click(settings?.x ?? 0, settings?.y ?? 0);
  await page.waitForSelector('#new-project-modal', { hidden: true });
  // The settings are still hidden: the press closed the dialog and did not reach the button below.
  expect(await page.$('#settings-modal.hidden')).not.toBeNull();
});

/** What the user has before him, once nothing changes any more. */
const STILL_STATE = `(async () => {
  const name = (element) =>
    element === document.body ? 'nothing' : element.id || element.ariaLabel || element.dataset.control || element.textContent.trim();
  const read = () => JSON.stringify([
    name(document.activeElement),
    app.projects.map(({ chats }) => chats.length),
    [...document.querySelectorAll('button, input, textarea, [aria-modal], [role="menu"]')]
      .filter((element) => element.checkVisibility({ visibilityProperty: true }))
      .map((element) => name(element) + (element.value ?? '')),
  ]);
  for (let before = '', now = read(); ; before = now, now = read()) {
    if (before === now) return now;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
})()`;

const section = (name: string) => ['#btn-settings', `[data-settings-section="${name}"]`];
const MENU = ['.project-menu-btn'];

/** The steps to a place, and controls there that a click puts something else in the place of. */
const PLACES: [string[], string[]][] = [
  [MENU, ['rename', 'set-api-key', 'set-custom-prompt'].map((action) => `[data-action="${action}"]`)],
  [section('skills'), ['new', 'link', 'import', 'edit:layout'].map((name) => `[data-control="${name}"]`)],
  [section('mcp'), ['add', 'edit:docs', 'edit:tools'].map((name) => `#mcp-panel [data-control="${name}"]`)],
  [[...section('mcp'), '#mcp-panel [data-control="add"]'], ['.mcp-editor .link-btn']],
  [section('general'), ['#btn-close-settings', '#btn-cancel-settings', '#btn-settings']],
  [[...section('general'), '#btn-return-login-screen'], ['#btn-leave-setup']],
  [[], ['#composer-model-trigger', '#composer-extras-trigger', '#btn-new-chat', '.message-edit-btn']],
];

test('a double click leaves the user where a single one does, with the focus in the same place', async () => {
  const { page } = run;
  // `refresh` takes this size back before the next test.
  await page.setViewport({ width: 800, height: 600 });
  // The skill, the prompt and the two servers below are what the edit buttons in `PLACES` belong
  // to; without them those controls would not exist.
  await page.evaluate(
    `app.skillsManager.upsertSkill({ name: 'Layout', description: 'Ours', files: { 'SKILL.md': 'Use grids.' } })`,
  );
  await run.ask('a prompt to edit');
  await run.waitForTurn('over');
  // Some of the clicks open another chat, so each trial returns to this one by its id.
  const chatId = await page.evaluate('app.activeChat.id');
  await openMcp(run);
  await pasteServers(run, { docs: { url: 'https://docs.example/mcp' }, tools: { command: 'npx' } });

  // One trial: back to the chat with everything closed, through the steps to the place, then a
  // single click for a null gap or a double one, and the state once it has settled.
  async function clickIn(steps: string[], control: string, gapMs: number | null): Promise<unknown> {
    await page.keyboard.press('Escape');
    await page.evaluate(`app.closeSettings(); app.setActiveChat('${chatId}')`);
    await page.evaluate(STILL_STATE);
    for (const step of steps) {
      await page.waitForSelector(step);
      // A click from script leaves the mouse out of it, so that the steps can't count as part of
      // the double click being tried.
      await page.evaluate(`document.querySelector('${step}').click()`);
    }
    // Without this, something still opening could change the state after the click and pass for
    // its effect.
    await page.evaluate(STILL_STATE);
    await page.waitForSelector(control, { visible: true });
    if (gapMs === null) await page.click(control);
    else await clickTwice(control, gapMs);
    return page.evaluate(STILL_STATE);
  }

  // Collected rather than asserted one by one, so a failure names each control and gap that
  // differs, such as “#btn-new-chat, 50 ms”.
  const differing: string[] = [];
  for (const [steps, controls] of PLACES) {
    for (const control of controls) {
      // The single click is the measure; both double clicks at this control are compared with its
      // state.
      const single = await clickIn(steps, control, null);
      for (const gapMs of [50, 200])
        if ((await clickIn(steps, control, gapMs)) !== single) differing.push(`${control}, ${gapMs} ms`);
    }
  }
  expect(differing).toEqual([]);
});
