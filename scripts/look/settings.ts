/*
 * Shows the settings by section, by search and in the midst of updates and errors. Most states
 * only open a section; the others first arrange what the host or the helper will answer, then open
 * the section and click. That order matters, since a reload with new answers closes whatever is
 * open. Requests made to hang keep a state still, and waits pick out the moment to show.
 */
import type { AppRun } from '../../test/app-kit.ts';
import { reloadWithAnswers } from '../../test/host-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

async function openSection(run: AppRun, section: string): Promise<void> {
  await run.click('#btn-settings');
  await run.click(`[data-settings-section="${section}"]`);
}

async function search(run: AppRun, words: string): Promise<void> {
  await run.click('#btn-settings');
  await run.page.type('#settings-search-input', words);
}

/**
 * The two hashes differ, so the plugin counts as installed but not as the latest.
 */
const PLUGIN = { installed: true, localHash: '9f2c41d07be35a68', latestHash: '4b7e90c2d1a6f385' };

export const look: FeatureLook = {
  states: {
    settings: (run) => openSection(run, 'general'),
    'settings-alone': {
      start: {},
      async show(run) {
        await openSection(run, 'general');
        await run.click('#btn-collapse-sidebar');
      },
    },
    'settings-chat': (run) => openSection(run, 'chat'),
    'settings-notifications': (run) => openSection(run, 'notifications'),
    'settings-appearance': (run) => openSection(run, 'appearance'),
    'settings-studio': (run) => openSection(run, 'studio'),
    'settings-discord': (run) => openSection(run, 'discord'),
    async 'settings-system'(run) {
      await openSection(run, 'system');
      await run.click('#btn-upgrade-codex');
      // The status is awaited before the button, because the button could still be enabled from
      // before the click. Both together mean that the update has run and ended.
      await run.page.waitForSelector('#upgrade-codex-status:not(.hidden)');
      await run.page.waitForSelector('#btn-upgrade-codex:enabled');
    },
    'settings-search': (run) => search(run, 'server'),
    'settings-no-match': (run) => search(run, 'zeppelin'),
    async 'settings-invalid-key'(run) {
      await openSection(run, 'general');
      await run.page.type('#input-api-key', 'x');
      // Tab takes the focus out of the field, so the key is judged as finished and the error
      // appears.
      await run.page.keyboard.press('Tab');
      await run.page.waitForSelector('#api-key-error', { visible: true });
    },
    async 'settings-subagent'(run) {
      await run.newChat();
      await openSection(run, 'chat');
      await run.click('#codex-playtest-subagent-trigger');
    },
    async 'settings-plugin-update'(run) {
      await reloadWithAnswers(run, { getPluginStatus: { ...PLUGIN, updateAvailable: true } });
      await openSection(run, 'studio');
      await run.waitForText('Update Plugin', '#btn-install-plugin');
    },
    async 'settings-plugin-installing'(run) {
      // The host's own install fails and the helper's request never answers, so the plugin stays
      // in the midst of being installed.
      await run.setSwitches({ faults: [{ route: 'POST /setup/install-plugin', effect: 'hang' }] });
      await reloadWithAnswers(run, {
        getPluginStatus: PLUGIN,
        installPlugin: { success: false, error: 'EPERM' },
      });
      await openSection(run, 'studio');
      await run.click('#btn-install-plugin');
    },
    /** One update has failed, the other runs. */
    async 'settings-system-busy'(run) {
      await run.setSwitches({
        faults: [
          { route: 'POST /upgrade-claude', effect: 'bad-gateway' },
          { route: 'POST /setup/install-codex', effect: 'hang' },
        ],
      });
      await openSection(run, 'system');
      await run.click('#btn-upgrade-claude');
      await run.click('#btn-upgrade-codex');
      // Only the failure is awaited, as the other request hangs and its button stays busy.
      await run.page.waitForSelector('.upgrade-status.error');
    },
    /** Save with an editor still open, and with a new key that the host can't store. */
    'settings-toasts': {
      start: {},
      async show(run) {
        await reloadWithAnswers(run, { writeSecret: { success: false, error: 'The keychain is locked' } });
        await openSection(run, 'mcp');
        await run.click('#mcp-panel [data-control="add"]');
        await run.page.keyboard.type('notion');
        // Leaves the section with the new server's editor still open and unsaved, which the first
        // of the two notices is about.
        await run.click('[data-settings-section="general"]');
        // Three clicks select the whole line, so the new key replaces the old one instead of being
        // added to it.
        await run.page.click('#input-api-key', { count: 3 });
        await run.page.keyboard.sendCharacter(await run.peers.createAccount());
        // Saving has to wait until the key has been accepted, as the attempt to store it is what
        // brings the second notice.
        await run.page.waitForSelector('#input-api-key.input-valid');
        await run.click('#btn-save-settings');
        await run.page.waitForSelector('.unsaved-edit.visible');
        await run.page.waitForSelector('.secret-not-stored.visible');
      },
    },
  },
};
