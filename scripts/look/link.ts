import type { FeatureLook } from '../look-feature.ts';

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
  },
};
