/*
 * Shows the sidebar, the tabs and the dialogs of projects and chats. Plain functions share one
 * application and profile, so a folder that one of them opens is still there for the next; states
 * that depend on an exact set of chats or projects, on a prepared profile or on changed answers
 * have a `start` of their own, even an empty one. Many states call the application directly
 * through code given as a string, with `JSON.stringify` turning values into literals; the others
 * use the mouse and keyboard.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppRun, RunOptions } from '../../test/app-kit.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * `chat-rows` needs enough of these for the folder to offer its show-more button, and looks up
 * 'Daily chest rewards' by that exact title.
 */
const TITLES = [
  'Save bases on leave',
  'Dropper income curve',
  'Double jump feels floaty',
  'Stage 12 lighting pass',
  'Lanterns flicker on phones',
  'Daily chest rewards',
  'Why does the lantern bridge in the third world sway when nobody is on it?',
  'Release checklist',
];

/**
 * Matches any project but the default. A click takes the first match, so a state that makes a
 * second such project needs a profile of its own.
 */
const OWN_FOLDER = '.project-folder:not([data-project-id="default"]) .project-header';

/** The default project has no directory and can't be deleted. */
async function openFolder({ page, userData }: AppRun): Promise<void> {
  const folder = join(userData, 'Lanternfall');
  // A recursive `mkdir` gives the first path it created, or undefined when the folder was already
  // there. The profile outlives a reload, so only the first call in it meets the name field;
  // waiting for that field again would run into the time limit.
  const isNew = (await mkdir(folder, { recursive: true })) !== undefined;
  await page.evaluate(`app.dragDrop.handleDroppedFolder(${JSON.stringify(folder)})`);
  if (!isNew) return;
  await page.waitForSelector('.name-input:focus');
  await page.keyboard.press('Enter');
}

async function addChats(run: AppRun, titles: readonly string[]): Promise<void> {
  for (const title of titles) {
    // `void` makes the expression undefined, so `evaluate` doesn't wait for the chat to be
    // created; the wait for its tab does that. Adding them one by one leaves the last title
    // active.
    await run.page.evaluate(`void app.chatManager.createInProject('default', ${JSON.stringify({ title })})`);
    // A chat gets its tab once it has been on screen.
    await run.waitForText(title, '.tab.active');
  }
}

/** Takes the first element and holds it over the second. */
async function holdOver({ page }: AppRun, taken: string, target: string): Promise<void> {
  await page.hover(taken);
  await page.mouse.down();
  // `toJSON` turns the rectangle into a plain object that can leave the page. The pointer goes a
  // third of the way across and halfway down: for a box at x 300 that is 150 wide, to x 350. It
  // gets there in four moves, and the button is never released, so the drag is still going on when
  // the picture is taken.
  const box = await page.$eval(target, (element) => element.getBoundingClientRect().toJSON());
  await page.mouse.move(box.x + box.width / 3, box.y + box.height / 2, { steps: 4 });
  await page.waitForSelector('.is-dragging');
}

/** An account on its own subscription, with so many of its 500 actions left. */
const withActions = (left: number): RunOptions => ({
  // Answers the request for the settings with this balance. 100 left of 500 is 20 percent, and 20
  // left is 4 percent.
  prepare({ peers }) {
    const balance = { balance_type: 'quorvex_actions', credits_remaining: left, monthly_allocation: 500 };
    const json = { use_managed_ai_credits: false, action_balance: balance };
    peers.faults.site.push({ route: 'GET /edge/settings', effect: 'answer', status: 200, json });
  },
});

export const look: FeatureLook = {
  states: {
    start: { start: {} },
    'chats-damaged': {
      start: {
        // The manifest breaks off inside a key, so it can't be parsed. `mkdir` isn't recursive
        // here and would fail on an existing folder, which a new profile doesn't have. There is no
        // `show`: the loaded page is the picture.
        async prepare({ userData }) {
          await mkdir(join(userData, 'projects'));
          await writeFile(join(userData, 'projects', 'manifest.json'), '{"version":2,"proj');
        },
      },
    },
    'folder-key': ({ page }) => page.evaluate('app.projectManager.showFolderApiKeyModal("default")'),
    async 'folder-key-valid'({ page, peers }) {
      await page.evaluate('app.projectManager.showFolderApiKeyModal("default")');
      await page.type('#input-folder-api-key', peers.accountKey);
      await page.waitForSelector('.input-valid');
    },
    'new-project': ({ page }) => page.evaluate('app.showNewProjectModal()'),
    'new-chat': (run) => run.newChat(),
    async 'project-menu'(run) {
      await run.newChat();
      await run.page.click('.project-header', { button: 'right' });
    },
    'hover-card': ({ page }) => page.hover('.project-header'),
    'folder-prompt': ({ page }) => page.evaluate('app.projectManager.showCustomPromptModal("default")'),
    'folder-drop': ({ page }) =>
      page.evaluate(() => {
        // Only the entering of a drag is sent, with an empty file as its load. No drop follows, so
        // no project comes of it.
        const dataTransfer = new DataTransfer();
        dataTransfer.items.add(new File([], 'Lanternfall'));
        document.dispatchEvent(new DragEvent('dragenter', { dataTransfer }));
      }),
    'delete-chat': ({ page }) => page.evaluate('app.showDeleteChatModal("c", "p", "Daily chest rewards")'),
    /** A pinned chat, more than the folder shows, a name being edited and the card of a chat. */
    'many-chats': {
      start: {},
      async show(run) {
        await addChats(run, TITLES);
        // Sets the fields on the chat that `addChats` left active, the last of the titles.
        await run.page.evaluate(`Object.assign(app.activeChat, { reasoningLevel: 'high', fastMode: true })`);
        await run.page.hover('.chat-item');
        await run.click('.chat-item-pin');
        await run.page.evaluate('app.projectManager.startEditingName("default")');
        // The pointer comes to rest on the pinned chat last, as the card belongs to the row under
        // it.
        await run.page.hover('.chat-item--pinned');
      },
    },
    'sidebar-collapsed': {
      start: {},
      async show(run) {
        await run.newChat();
        await run.click('#btn-collapse-sidebar');
      },
    },
    'chats-unsaved': {
      start: {
        switches: {
          faults: [
            { route: 'POST /storage/v1/commit', effect: 'answer', status: 500, json: { code: 'STORAGE_IO' } },
          ],
        },
      },
      async show(run) {
        await run.ask('Add a coin counter above the lanterns');
        // The commit is answered with status 500, and asking gives the application something to
        // save. `visible` matters: without it an element that is present but hidden would end the
        // wait.
        await run.page.waitForSelector('#storage-save-status', { visible: true });
      },
    },
    async 'folder-menu'(run) {
      await openFolder(run);
      await run.page.click(OWN_FOLDER, { button: 'right' });
      // The entry for deleting, which tells this menu from that of the default project.
      await run.page.waitForSelector('.menu-item-danger');
    },
    async 'folder-directory'(run) {
      await openFolder(run);
      // Relies on the dropped folder being the active project, whether it was just created or
      // opened again.
      await run.page.evaluate('app.projectManager.showConfigureDirModal(app.projectManager.getActive().id)');
      await run.waitForText('Current Directory', '#configure-dir-modal');
    },
    'folder-no-directory': {
      start: {},
      async show(run) {
        // A project made with the button gets no directory, unlike one made by a drop. In a new
        // profile it is the only one besides the default, so `OWN_FOLDER` can't find another.
        await run.click('#btn-new-project');
        await run.page.waitForSelector('.name-input:focus');
        await run.page.keyboard.press('Enter');
        await run.page.click(OWN_FOLDER, { button: 'right' });
        await run.click('[data-action="configure-dir"]');
      },
    },
    /** The menu of a project with a key and a prompt of its own, above a closed folder. */
    'folder-menu-full': {
      start: {},
      async show(run) {
        // Closes the default project while its header is still the only one.
        await run.click('.project-header');
        await openFolder(run);
        for (const [action, name, text] of [
          ['set-api-key', 'folder-api-key', run.peers.accountKey],
          ['set-custom-prompt', 'folder-custom-prompt', 'Use strict types.'],
        ] as const) {
          // One name gives all the ids: 'folder-api-key' leads to `#input-folder-api-key`,
          // `#btn-save-folder-api-key` and `#folder-api-key-modal`. The modal has to be gone
          // before the next round, or it would lie over the header that is clicked next.
          await run.page.click(OWN_FOLDER, { button: 'right' });
          await run.click(`[data-action="${action}"]`);
          await run.page.type(`#input-${name}`, text);
          await run.click(`#btn-save-${name}`);
          await run.page.waitForSelector(`#${name}-modal`, { hidden: true });
        }
        await run.page.hover(OWN_FOLDER);
        await run.click(`${OWN_FOLDER} .project-menu-btn`);
      },
    },
    async 'new-project-invalid-key'(run) {
      await run.page.evaluate('app.showNewProjectModal()');
      await run.page.type('#input-project-api-key', 'qvx_4f8a');
      // Nothing is saved here; typing alone brings up the error.
      await run.page.waitForSelector('#project-api-key-error', { visible: true });
    },
    async 'folder-card'(run) {
      await openFolder(run);
      await run.page.hover(OWN_FOLDER);
      await run.page.waitForSelector('.hover-card.is-open');
    },
    /** A branch, a name being edited, a folder opened to its end, and a chat at work with its card. */
    'chat-rows': {
      start: { switches: { turns: [{ steps: [{ until: 'stop' }] }] } },
      async show(run) {
        await addChats(run, TITLES);
        await run.page.evaluate(
          `app.chatManager.createInProject('default', { title: 'Old checkpoint idea', branchedFrom: 'c' })`,
        );
        // This turn never ends by itself, which keeps its row at work until the picture is taken.
        await run.ask('Add a coin counter above the lanterns');
        await run.waitForTurn('running');
        // The folder is opened to its end before an older chat is double-clicked for its name,
        // since that row may be beyond those shown at first.
        await run.click('.chat-show-more');
        await run.page.click('[aria-label="Open Daily chest rewards"] .chat-item-title', { count: 2 });
        await run.page.waitForSelector('.chat-name-input');
        await run.page.hover('.chat-item.processing');
        // Looks for the word in the open card only, as it may stand elsewhere on the page.
        await run.waitForText('Working', '.hover-card.is-open');
      },
    },
    'tab-dragged': {
      start: withActions(100),
      async show(run) {
        // Two titles that run left to right and one that runs right to left, so that the tabs hold
        // both directions.
        await addChats(run, [...TITLES.slice(0, 2), 'لماذا يتأرجح جسر الفوانيس في العالم الثالث؟']);
        await holdOver(run, '.tab:nth-child(1)', '.tab:nth-child(2)');
      },
    },
    'folder-dragged': {
      start: withActions(20),
      async show(run) {
        await addChats(run, TITLES.slice(0, 3));
        await openFolder(run);
        await holdOver(run, OWN_FOLDER, '.chat-item');
      },
    },
    'delete-folder': ({ page }) => page.evaluate('app.showDeleteProjectModal("p", "Lanternfall")'),
  },
};
