import type { FeatureLook } from '../look-feature.ts';

export const look: FeatureLook = {
  states: {
    start: { start: {} },
    'new-chat': (run) => run.newChat(),
    'delete-folder': ({ page }) => page.evaluate('app.showDeleteProjectModal("p", "Lanternfall")'),
  },
};
