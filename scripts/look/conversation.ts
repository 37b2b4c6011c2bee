import type { AppRun } from '../../test/app-kit.ts';
import type { FeatureLook } from '../look-feature.ts';

async function showConversation(run: AppRun): Promise<void> {
  await run.ask('Add a coin counter above the lanterns');
  await run.waitForTurn('running');
  await run.waitForTurn('over');
}

export const look: FeatureLook = {
  states: {
    conversation: showConversation,
    async compacting(run) {
      await showConversation(run);
      await run.setSwitches({ pace: 60_000 });
      await run.send('/compact ');
      await run.page.waitForSelector('.message-compaction');
      await run.setSwitches({});
    },
    /** A window that lets a colourful desktop through. */
    async backdrop(run) {
      await showConversation(run);
      await run.page.evaluate(`
        document.documentElement.style.background = 'linear-gradient(160deg, #3a6ab5, #b5523a 55%, #3d6a2a)';
        document.body.classList.add('has-backdrop');
      `);
    },
  },
};
