import type { FeatureLook } from '../look-feature.ts';

export const look: FeatureLook = {
  states: {
    settings: (run) => run.click('#btn-settings'),
    async 'settings-notifications'(run) {
      await run.click('#btn-settings');
      await run.click('[data-settings-section="notifications"]');
    },
    async 'settings-studio'(run) {
      await run.click('#btn-settings');
      await run.click('[data-settings-section="studio"]');
    },
    async 'settings-search'(run) {
      await run.click('#btn-settings');
      await run.page.type('#settings-search-input', 'server');
    },
    async 'settings-appearance'(run) {
      await run.click('#btn-settings');
      await run.click('[data-settings-section="appearance"]');
    },
  },
};
