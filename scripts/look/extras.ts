/*
 * Shows the composer's extras panel, the Rojo controls with their menu, logs and errors, and two
 * announcements. Rojo is installed once by the prepare step, and openPanel and openRojoMenu build
 * on each other to get from a stopped server to its open menu. The states change shared things,
 * such as the running server and the flags in local storage, so they clear what they need
 * beforehand, and the announcements set their flags again afterwards.
 */
import { rm } from 'node:fs/promises';
import type { AppRun } from '../../test/app-kit.ts';
import { installRojo, openChatInRojoProject, rojoProjectFile } from '../../test/rojo-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * Rojo is stopped first, as an earlier state may have left it running. The evaluated promise is
 * awaited, so the chat opens only after the stop is done.
 */
async function openPanel(run: AppRun): Promise<void> {
  await run.page.evaluate('shellBridge.stopRojo()');
  await openChatInRojoProject(run);
  await run.click('#composer-extras-trigger');
}

async function openRojoMenu(run: AppRun): Promise<void> {
  await openPanel(run);
  await run.click('#btn-rojo');
  // The menu is for a running server, so the start has to be complete before the right click.
  await run.page.waitForSelector('#btn-rojo.running');
  await run.click('#composer-extras-trigger');
  // The left button starts Rojo and the right one opens its menu, so this goes to the page
  // directly with the button named.
  await run.page.click('#btn-rojo', { button: 'right' });
}

export const look: FeatureLook = {
  start: { prepare: installRojo },
  states: {
    extras: openPanel,
    async 'extras-tooltip'(run) {
      await run.newChat();
      await run.click('#composer-model-trigger');
      await run.page.hover('[data-ai-mode="credits"]');
      await run.page.waitForSelector('#composer-tooltip.is-visible');
    },
    async 'extras-slash'(run) {
      await run.newChat();
      // Typed key by key, so the input reacts to the slash as it does for a user.
      await run.page.type('#input-message', '/co');
    },
    async 'rojo-starting'(run) {
      await openPanel(run);
      // Only the flag is set and the button redrawn; no server is started. The state therefore
      // holds still, where a real start would soon pass on to running.
      await run.page.evaluate('app.rojoManager.starting = true; app.rojoManager.updateButton()');
    },
    'rojo-menu': openRojoMenu,
    async 'rojo-logs'(run) {
      await openRojoMenu(run);
      await run.click('#rojo-menu-logs');
    },
    async 'rojo-logs-cleared'(run) {
      await openRojoMenu(run);
      await run.click('#rojo-menu-logs');
      await run.click('#btn-clear-rojo-logs');
    },
    'rojo-setup': (run) =>
      run.page.evaluate(
        'shellBridge.stopRojo().then(() => app.rojoManager.checkStatus()).then(() => { app.projectDir = null; return app.rojoManager.toggle(); })',
      ),
    async 'rojo-error'(run) {
      await openPanel(run);
      // The file is deleted after the project has been opened and before Rojo is started, so it is
      // the start that finds it missing.
      await rm(rojoProjectFile(run));
      await run.click('#btn-rojo');
      await run.waitForText('No Rojo project file found', '#rojo-error-modal');
    },
    async 'announcement-astra'(run) {
      // The announcement shows only while its flag is absent, and it is looked for when the page
      // loads, hence the reload.
      await run.page.evaluate('localStorage.removeItem("quorvex_astra_announcement_shown")');
      await run.reload();
      await run.page.waitForSelector('#btn-astra-try', { visible: true });
      // Set again so that later loads of the page don't bring the announcement up over other
      // states.
      await run.page.evaluate('localStorage.setItem("quorvex_astra_announcement_shown", "true")');
    },
    async 'announcement-fable'(run) {
      // No reload here: the announcement is asked for directly. The flag is written once its
      // promise resolves, and evaluate waits for that too.
      await run.page.evaluate(`
        app.composerDropdowns.setUseQuorvexCredits(false);
        localStorage.removeItem("quorvex_fable51_announcement_shown");
        app.maybeShowFable51Announcement().then(() => localStorage.setItem("quorvex_fable51_announcement_shown", "true"))`);
    },
  },
};
