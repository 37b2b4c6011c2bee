import type { FeatureLook } from '../look-feature.ts';

export const look: FeatureLook = {
  states: {
    settings: (run) => run.click('#btn-settings'),
    async 'settings-notifications'(run) {
      await run.click('#btn-settings');
      await run.click('[data-settings-section="notifications"]');
    },
    async 'settings-appearance'(run) {
      await run.click('#btn-settings');
      await run.click('[data-settings-section="appearance"]');
    },
  },
};
