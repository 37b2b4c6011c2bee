/*
 * Shows how a chat is taken back to an earlier message, with its dialog, a revert under way, the
 * edit that follows and a revert that fails. Every state is wrapped by afterWork, which opens a
 * chat, lets the agent build and mend, and only then runs the state's own steps.
 */
import type { AppRun } from '../../test/app-kit.ts';
import { CLAUDE, CODEX } from '../../test/error-steps.ts';
import { buildAndMend, editFrom, openChat, revertTo } from '../../test/rewind-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/** Each picture needs a game that is still to be mended. */
function afterWork(selection: typeof CLAUDE, show: (run: AppRun) => Promise<unknown>) {
  return {
    start: { switches: { pace: 0 } },
    async show(run: AppRun) {
      await openChat(run, selection);
      await buildAndMend(run);
      await show(run);
    },
  };
}

export const look: FeatureLook = {
  states: {
    'rewind-dialog': afterWork(CODEX, (run) => editFrom(run, 0)),
    'rewind-busy': afterWork(CLAUDE, async (run) => {
      // Added after the work is done, so only the revert meets it. The restore never answers,
      // which keeps the option in its loading look.
      run.peers.faults.site.push({ route: 'POST /edge/restore-script/:key', effect: 'hang' });
      await editFrom(run, 0);
      await run.click('#btn-rewind-and-revert');
      await run.page.waitForSelector('.rewind-option.loading');
    }),
    'rewind-edit': afterWork(CLAUDE, async (run) => {
      await revertTo(run, 1);
      // Inserted without key presses, so the line break at its start can't act as Enter and send
      // the edit.
      await run.page.keyboard.sendCharacter(
        `.\n${'They should come back at their last checkpoint. '.repeat(4)}`,
      );
    }),
    'rewind-failed': afterWork(CLAUDE, (run) => {
      run.peers.faults.site.push({ route: 'POST /edge/restore-script/:key', effect: 'bad-gateway' });
      return revertTo(run, 0);
    }),
  },
};
