import type { FeatureLook } from '../look-feature.ts';

export const look: FeatureLook = {
  states: {
    'connection-error': ({ page }) => page.evaluate('app.wsManager.showErrorModal()'),
  },
};
