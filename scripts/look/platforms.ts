/** What Windows and macOS show otherwise. The desktop and the system's own buttons are painted in. */
import type { AppRun } from '../../test/app-kit.ts';
import { reloadWithAnswers } from '../../test/host-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * Reloads the page with host answers as on Windows with transparency on, and lets the page set its
 * backdrop class itself. The background is painted afterwards, as the reload would have dropped
 * it.
 */
async function onWindows(run: AppRun): Promise<void> {
  await reloadWithAnswers(run, {
    getPlatform: 'win32',
    getTransparencySetting: true,
    setTransparencySetting: false,
  });
  await run.page.waitForSelector('.has-backdrop');
  // The function runs in the page, so it can use only what is there and none of this module's
  // variables.
  await run.page.evaluate(() => {
    document.documentElement.style.background = 'linear-gradient(160deg, #3a6ab5, #b5523a 55%, #3d6a2a)';
  });
}

/**
 * Reloads as on macOS, waits until the page has taken on the platform's class, and then adds the
 * window buttons, which would not survive a reload. Callers therefore run this before anything
 * else they do in the page.
 */
async function onMac(run: AppRun): Promise<void> {
  await reloadWithAnswers(run, { getPlatform: 'darwin' });
  await run.page.waitForSelector('.platform-darwin');
  await run.page.evaluate(() => {
    const buttons = document.body.appendChild(document.createElement('i'));
    // One round element makes all three buttons: it sits 18 pixels from the left and the top, and
    // its two shadows repeat it 20 and 40 pixels further on, at 38 and 58. The high z-index keeps
    // them above the sidebar.
    buttons.style.cssText = `position: fixed; z-index: 99; inset: 18px; width: 12px; height: 12px; border-radius: 6px;
      background: #ff5f57; box-shadow: 20px 0 #febc2e, 40px 0 #28c840`;
  });
}

export const look: FeatureLook = {
  states: {
    async 'windows-appearance'(run) {
      await onWindows(run);
      await run.click('#btn-settings');
      await run.click('[data-settings-section="appearance"]');
      await run.click('#transparency-checkbox');
      // The click changes the setting, but the page only says that a restart is needed; the
      // backdrop itself stays.
      await run.page.waitForSelector('#transparency-restart-msg', { visible: true });
    },
    async 'windows-dialog'(run) {
      await onWindows(run);
      await run.page.evaluate('app.showNewProjectModal()');
    },
    async mac(run) {
      await onMac(run);
      await run.newChat();
      await run.click('#composer-model-trigger');
    },
    'mac-sidebar-collapsed': {
      start: {},
      async show(run) {
        await onMac(run);
        await run.newChat();
        await run.click('#btn-collapse-sidebar');
      },
    },
    'mac-setup-restart': {
      start: { firstRun: true },
      async show(run) {
        await onMac(run);
        // On a first run the splash comes up, so it is left by way of the key button before the
        // restart step is shown.
        await run.click('#btn-splash-use-key');
        await run.page.evaluate('app.setupFlow.showStudioRestartSetup()');
      },
    },
  },
};
