import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FeatureLook } from '../look-feature.ts';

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
    'delete-folder': ({ page }) => page.evaluate('app.showDeleteProjectModal("p", "Lanternfall")'),
  },
};
