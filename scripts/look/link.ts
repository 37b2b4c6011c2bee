/*
 * Shows dialogs and notices about the link to the helper: a lost connection, a retry, the advice
 * to restart and a pending update, along with an alert and a key reminder. Most are called up by
 * evaluating an app method in the page. What happens after a retry is steered by replacing either
 * the socket's address or the reconnect method beforehand.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { AppRun } from '../../test/app-kit.ts';
import { reloadWithAnswers } from '../../test/host-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/** The helper's socket is at an address where nobody listens, and the user tries again. */
async function retryInVain(run: AppRun): Promise<void> {
  // The address is changed before the dialog opens, so the retry is a real attempt that fails. The
  // restart step appears only after that failure, which is why it is awaited below.
  await run.page.evaluate(`app.wsUrl = 'ws://localhost:1/ws'; app.wsManager.showErrorModal()`);
  await run.click('#btn-connection-retry');
  await run.page.waitForSelector('#connection-restart-step', { visible: true });
}

export const look: FeatureLook = {
  states: {
    'connection-error': ({ page }) => page.evaluate('app.wsManager.showErrorModal()'),
    alert: ({ page }) =>
      page.evaluate(`app.showAppAlertModal('Out of credits', 'Add credits to go on with this model.', null, {
        noteTitle: 'Slow answers today',
        noteMessage: 'The provider reports delays. Your chats and scripts are not affected.',
      })`),
    async 'key-reminder'(run) {
      await run.newChat();
      await run.page.evaluate('app.showApiKeyReminder()');
    },
    async 'connection-retrying'(run) {
      // An attempt that doesn't end.
      await run.page.evaluate('app.wsManager.forceReconnect = () => {}; app.wsManager.showErrorModal()');
      // Nothing is awaited after the click: reconnecting has been replaced by a function that does
      // nothing, so the dialog stays at the attempt.
      await run.click('#btn-connection-retry');
    },
    'connection-restart': retryInVain,
    async 'connection-restart-mac'(run) {
      // The reload comes first, since it would undo the address that retryInVain sets in the page.
      await reloadWithAnswers(run, { getPlatform: 'darwin' });
      await retryInVain(run);
    },
    /** Only a page from the app origin looks at the helper's file. */
    'helper-update-toast': {
      start: {
        pageFolder: resolve('build', 'app', 'src'),
        switches: { faults: [{ route: 'GET /health', effect: 'fields', remove: ['executable_md5'] }] },
      },
      async show(run) {
        // writeFile doesn't create folders, so bin has to be there first; with recursive it may
        // also exist already.
        await mkdir(join(run.userData, 'bin'), { recursive: true });
        // The file has to be written before the page is opened below, so that the page finds it on
        // its first look.
        await writeFile(join(run.userData, 'bin', 'quorvex-infra.etag'), 'newer');
        await run.page.goto(run.peers.services.prod.app);
        await run.waitForText('Restart Quorvex Studio', '.toast.visible');
      },
    },
  },
};
