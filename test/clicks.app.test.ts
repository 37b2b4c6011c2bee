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

const clickTwice = (selector: string) => run.click(selector, { count: 2 });

test('a double click on Send sends, one on Stop stops and leaves the next prompt alone', async () => {
  await run.newChat();
  await run.page.type('#input-message', 'run for ever');
  await clickTwice('#btn-send');
  await run.waitForText('I am at it.');
  await run.waitForTurn('running');

  await run.page.type('#input-message', 'half a sen');
  await clickTwice('#btn-send');
  // Straight on, while the button waits for the turn's end.
  await run.page.keyboard.type('tence');
  await run.waitForTurn('over');
  expect(await draft()).toBe('half a sentence');
  expect(await run.page.evaluate('app.store.get("processingChatIds").size')).toBe(0);
});

test('a double click on the × of a picture removes one', async () => {
  await run.newChat();
  await run.page.evaluate(`
    app.composerImageStash.set(app.activeChat.id, Array(3).fill({ mime_type: 'image/png', data: '${PIXEL}' }));
    app.renderComposerImagePreview();
  `);
  await clickTwice('.composer-image-remove');
  expect(await run.page.$$eval('.composer-image-remove', (buttons) => buttons.length)).toBe(2);
});

test('a double click on “New chat” makes one chat, ready for its first prompt', async () => {
  const chats = () => run.page.evaluate('app.projects.flatMap(({ chats }) => chats).length');
  await run.page.evaluate('app.chatManager.closeActive()');
  await run.page.waitForSelector('#btn-start-chat', { visible: true });
  const before = await chats();
  await clickTwice('#btn-start-chat');
  await run.page.keyboard.type('A whole first prompt');
  expect(await draft()).toBe('A whole first prompt');
  expect(await chats()).toBe(Number(before) + 1);
});

test('a chat that is opened by its tab shows in place of the settings, also by keyboard', async () => {
  await run.newChat();
  await run.click('#btn-settings');
  await run.page.focus('.tab.active');
  await run.page.keyboard.press('Enter');
  await run.page.waitForSelector('#settings-modal', { hidden: true });
});

test('a press that began on a button counts for it, though its row is drawn anew before the release', async () => {
  const { page } = run;
  await openMcp(run);
  await run.setSwitches({ faults: [{ route: 'POST /setup/mcp/test', effect: 'hang', times: 1 }] });
  await pasteServers(run, { pressed: { command: 'npx' } });
  await run.waitForText('Checking…', '[data-server="pressed"]');
  await page.hover('[data-control="edit:pressed"]');
  await page.mouse.down();
  const row = await page.$('[data-server="pressed"]');
  await page.evaluate(`document.querySelector('[data-control="switch:pressed"]').click()`);
  await page.waitForFunction((before) => !before?.isConnected, {}, row);
  await page.mouse.up();
  await page.waitForSelector('#mcp-server-name-input');
});

test('a press that meets a dialog in the moment in which it opens by itself goes to what lies below', async () => {
  const { page } = run;
  await page.evaluate(`
    app.showAppAlertModal('Out of credits', 'Add credits to go on with this model.');
    globalThis.opening = document.querySelector('#app-alert-modal').getAnimations()[0];
    opening.pause();
  `);
  await page.click('#btn-settings');
  await page.waitForSelector('#settings-modal', { visible: true });
  expect(await page.$('#app-alert-modal.hidden')).toBeNull();
  await page.evaluate('opening.finish()');
  await page.mouse.click(5, 5);
  await page.waitForSelector('#app-alert-modal', { hidden: true });
});

test('a quick press beside a dialog that the user has asked for closes it, and goes no further', async () => {
  const { page } = run;
  const settings = await (await page.waitForSelector('#btn-settings'))?.clickablePoint();
  await page.evaluate('app.showNewProjectModal()');
  await page.mouse.click(settings?.x ?? 0, settings?.y ?? 0);
  await page.waitForSelector('#new-project-modal', { hidden: true });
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
  [['#composer-model-trigger', '[data-ai-mode="subscription"]'], ['[data-ai-mode="credits"]']],
  [[], ['#composer-model-trigger', '#composer-extras-trigger', '#btn-new-chat', '.message-edit-btn']],
];

test('a double click leaves the user where a single one does, with the focus in the same place', async () => {
  const { page } = run;
  await page.setViewport({ width: 800, height: 600 });
  await page.evaluate(
    `app.skillsManager.upsertSkill({ name: 'Layout', description: 'Ours', files: { 'SKILL.md': 'Use grids.' } })`,
  );
  await run.ask('a prompt to edit');
  await run.waitForTurn('over');
  const chatId = await page.evaluate('app.activeChat.id');
  await openMcp(run);
  await pasteServers(run, { docs: { url: 'https://docs.example/mcp' }, tools: { command: 'npx' } });

  async function clickIn(steps: string[], control: string, count: number): Promise<unknown> {
    await page.keyboard.press('Escape');
    await page.evaluate(`app.closeSettings(); app.setActiveChat('${chatId}')`);
    await page.evaluate(STILL_STATE);
    for (const step of steps) {
      await page.waitForSelector(step);
      await page.evaluate(`document.querySelector('${step}').click()`);
    }
    await page.evaluate(STILL_STATE);
    await page.waitForSelector(control, { visible: true });
    await page.click(control, { count });
    return page.evaluate(STILL_STATE);
  }

  for (const [steps, controls] of PLACES) {
    for (const control of controls) {
      const single = await clickIn(steps, control, 1);
      expect(await clickIn(steps, control, 2), control).toBe(single);
    }
  }
});
