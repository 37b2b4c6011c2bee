import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppRun } from '../../test/app-kit.ts';
import type { FeatureLook } from '../look-feature.ts';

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

/** The default project has no directory and can't be deleted. */
async function openFolder({ page, userData }: AppRun): Promise<void> {
  const folder = join(userData, 'Lanternfall');
  const isNew = (await mkdir(folder, { recursive: true })) !== undefined;
  await page.evaluate(`app.dragDrop.handleDroppedFolder(${JSON.stringify(folder)})`);
  if (!isNew) return;
  await page.waitForSelector('.name-input:focus');
  await page.keyboard.press('Enter');
}

export const look: FeatureLook = {
  states: {
    start: { start: {} },
    'chats-damaged': {
      start: {
        async prepare({ userData }) {
          await mkdir(join(userData, 'projects'));
          await writeFile(join(userData, 'projects', 'manifest.json'), '{"version":2,"proj');
        },
      },
    },
    'folder-key': ({ page }) => page.evaluate('app.projectManager.showFolderApiKeyModal("default")'),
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
        const dataTransfer = new DataTransfer();
        dataTransfer.items.add(new File([], 'Lanternfall'));
        document.dispatchEvent(new DragEvent('dragenter', { dataTransfer }));
      }),
    'delete-chat': ({ page }) => page.evaluate('app.showDeleteChatModal("c", "p", "Daily chest rewards")'),
    /** A pinned chat, more than the folder shows, a name being edited and the card of a chat. */
    'many-chats': {
      start: {},
      async show(run) {
        await run.page.evaluate(
          `for (const title of ${JSON.stringify(TITLES)}) app.chatManager.createInProject('default', { title })`,
        );
        await run.page.hover('.chat-item');
        await run.click('.chat-item-pin');
        await run.page.evaluate('app.projectManager.startEditingName("default")');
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
        await run.page.waitForSelector('#storage-save-status', { visible: true });
      },
    },
    async 'folder-menu'(run) {
      await openFolder(run);
      await run.page.click('.project-folder:not([data-project-id="default"]) .project-header', {
        button: 'right',
      });
      await run.page.waitForSelector('.menu-item-danger');
    },
    async 'folder-directory'(run) {
      await openFolder(run);
      await run.page.evaluate('app.projectManager.showConfigureDirModal(app.projectManager.getActive().id)');
      await run.waitForText('Current Directory', '#configure-dir-modal');
    },
    'delete-folder': ({ page }) => page.evaluate('app.showDeleteProjectModal("p", "Lanternfall")'),
  },
};
