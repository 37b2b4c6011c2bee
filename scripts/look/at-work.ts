/*
 * Brings about one crowded picture: two chats are asked and finished, then a third turn runs with
 * a playtest and its work is opened at the diff.
 */
import type { FeatureLook } from '../look-feature.ts';

export const look: FeatureLook = {
  states: {
    /** The README's picture: a mend and its playtest, with earlier chats beside it. */
    'at-work': {
      start: { switches: { pace: 0 } },
      async show(run) {
        const earlier = {
          'Add a coin counter': 'The coin counter is in.',
          'Make the sprint faster': 'SprintSpeed',
        };
        for (const [prompt, answer] of Object.entries(earlier)) {
          await run.ask(prompt);
          await run.waitForText(answer);
          await run.waitForTurn('over');
        }
        await run.newChat();
        await run.click('#composer-auto-playtest-control');
        await run.send('Players respawn at the start. Fix it');
        await run.waitForText('I played it once');
        await run.waitForTurn('over');
        await run.click('.turn-work-header');
        await run.page.$eval('.inline-diff', (card) => card.scrollIntoView({ block: 'start' }));
        // An image is complete when its loading has ended, whether well or not, so a missing shot
        // doesn't hold up the picture; an empty list passes at once.
        await run.page.waitForFunction(() =>
          [...document.querySelectorAll<HTMLImageElement>('.playtest-shot img')].every(
            ({ complete }) => complete,
          ),
        );
      },
    },
  },
};
