/*
 * Fills a chat with error cards by playing mishaps against a chosen provider, then presses the
 * buttons on some of the cards. Most states are just a list for playAll, which opens the chat and
 * plays the list in order. The states about mending share tryToMend and differ in what the peers
 * answer. Since the clicks return before the repairs are over, each state waits for the text or
 * element that marks the moment it wants.
 */
import type { Mishap } from '../../peers/helper/agent/mishaps.ts';
import type { AppRun } from '../../test/app-kit.ts';
import { CLAUDE, CODEX, MANAGED, playError } from '../../test/error-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * Opens one new chat for the whole list, so the cards stand below each other in the order given.
 */
async function playAll(run: AppRun, selection: typeof CLAUDE, mishaps: Mishap[]): Promise<void> {
  await run.newChat();
  for (const mishap of mishaps) await playError(run, selection, mishap, 9);
}

async function tryToMend(run: AppRun): Promise<void> {
  await playAll(run, CLAUDE, ['claude-crash']);
  // Played with playError and not playAll, which would open another chat and leave the first card
  // behind.
  await playError(run, CODEX, 'codex-login');
  // Neither click waits for its result. Callers do, because one wants both repairs done and the
  // other wants one hanging and one failed.
  await run.click('.reinstall-claude-btn');
  await run.click('.sign-in-btn');
}

export const look: FeatureLook = {
  states: {
    'errors-claude': (run) => playAll(run, CLAUDE, ['claude-crash', 'claude-login']),
    'errors-limits': (run) => playAll(run, CLAUDE, ['connection', 'credits', 'claude-rate']),
    'errors-codex': (run) => playAll(run, CODEX, ['codex-plan', 'codex-login']),
    'errors-missing': (run) => playAll(run, CODEX, ['codex-missing']),
    async 'errors-fresh-session'(run) {
      await playAll(run, CLAUDE, ['claude-session']);
      // The selector matches an entry that has another before it under the same parent, so the
      // wait ends only when a second one is there.
      await run.page.waitForSelector('.error-entry ~ .error-entry');
    },
    async 'errors-signing-in'(run) {
      await playAll(run, CODEX, ['codex-login']);
      await run.click('.sign-in-btn');
      await run.waitForText('Waiting for ChatGPT sign-in...');
    },
    async 'errors-mended'(run) {
      await tryToMend(run);
      // The two repairs run side by side, so both texts are awaited; whichever comes first doesn't
      // matter.
      await run.waitForText('Reinstalled and verified');
      await run.waitForText('Signed in to ChatGPT.');
    },
    /** A reinstall that is under way, and a sign-in that could not be opened. */
    'errors-not-mended': {
      start: {
        switches: {
          faults: [
            { route: 'POST /setup/reinstall-claude', effect: 'hang' },
            {
              route: 'POST /setup/start-codex-login',
              effect: 'answer',
              status: 500,
              json: { error: 'No browser was found.' },
            },
          ],
        },
      },
      async show(run) {
        await tryToMend(run);
        // Only the sign-in can reach the error tone, as its route answers with status 500. The
        // reinstall request hangs, so its card is still under way at this point.
        await run.page.waitForSelector('.error-status[data-tone="error"]');
      },
    },
    async 'errors-retries'(run) {
      await playAll(run, MANAGED, ['loop', 'route']);
      await run.click('.retry-route-economy-btn');
      // The text shows that the retry has begun, so the click has taken effect.
      await run.waitForText('attempt 2');
    },
  },
};
