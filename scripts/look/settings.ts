import type { AppRun } from '../../test/app-kit.ts';
import type { FeatureLook } from '../look-feature.ts';

async function openSection(run: AppRun, section: string): Promise<void> {
  await run.click('#btn-settings');
  await run.click(`[data-settings-section="${section}"]`);
}

async function search(run: AppRun, words: string): Promise<void> {
  await run.click('#btn-settings');
  await run.page.type('#settings-search-input', words);
}

export const look: FeatureLook = {
  states: {
    settings: (run) => openSection(run, 'general'),
    'settings-chat': (run) => openSection(run, 'chat'),
    'settings-notifications': (run) => openSection(run, 'notifications'),
    'settings-appearance': (run) => openSection(run, 'appearance'),
    'settings-studio': (run) => openSection(run, 'studio'),
    'settings-discord': (run) => openSection(run, 'discord'),
    async 'settings-system'(run) {
      await openSection(run, 'system');
      await run.click('#btn-upgrade-codex');
      await run.page.waitForSelector('#upgrade-codex-status:not(.hidden)');
      await run.page.waitForSelector('#btn-upgrade-codex:enabled');
    },
    'settings-search': (run) => search(run, 'server'),
    'settings-no-match': (run) => search(run, 'zeppelin'),
    async 'settings-invalid-key'(run) {
      await openSection(run, 'general');
      await run.page.type('#input-api-key', 'x');
      await run.page.keyboard.press('Tab');
      await run.page.waitForSelector('#api-key-error', { visible: true });
    },
  },
};
