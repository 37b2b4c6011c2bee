/*
 * Brings the app to states of a chat's timeline: an ordinary finished turn, compactions, a stop
 * that hangs, a download, a damaged file and a long history. Some states change the switches while
 * they run and set them back to empty before they return. Those that need lasting faults, or that
 * damage files of the profile, have a start of their own. The rest build on showConversation or
 * put items straight into the page's timeline.
 */
import { readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppRun } from '../../test/app-kit.ts';
import { MANAGED } from '../../test/error-steps.ts';
import { openChat } from '../../test/rewind-steps.ts';
import { hint, say } from '../../test/turn-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * Waits to see the turn running before it waits for the end, so that the end it sees belongs to
 * this message and not to the idle chat before it.
 */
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
      // The pace changes only now, so the conversation above still plays at its usual speed and
      // just the compaction is drawn out.
      await run.setSwitches({ pace: 60_000 });
      await run.send('/compact ');
      await run.page.waitForSelector('.message-compaction');
      // Set back once the compaction is on the page, so that the pace doesn't carry over to later
      // turns.
      await run.setSwitches({});
    },
    /** One compaction that ended, and one that did not. */
    async compacted(run) {
      const failure = { end: { type: 'error', error: 'Claude Code exited before it could answer.' } };
      // The steps play in order: the first compaction is followed by text and so has ended, while
      // the second runs into the error that ends the turn.
      const steps = [hint('Compacting'), say('The shop is next.'), hint('Compacting'), failure];
      await run.setSwitches({ turns: [{ steps }] });
      await run.ask('Go on with the shop');
      await run.waitForText('Compaction did not finish');
      await run.setSwitches({});
    },
    stopping: {
      start: { switches: { stop: 'never', turns: [{ steps: [hint('Searching'), { wait: 600_000 }] }] } },
      // The button that sends is also the one that stops a running turn. Because the stop is never
      // carried out and the step waits very long, the button stays disabled in stop mode instead
      // of turning back.
      async show(run) {
        await run.ask('Find every pad');
        await run.waitForText('Searching');
        await run.click('#btn-send');
        await run.page.waitForSelector('#btn-send.stop-mode:disabled');
      },
    },
    /** The first turn on Quorvex Credits waits for a download. */
    'runtime-setup': {
      start: {},
      async show(run) {
        // Without the folder the runtime has to be fetched again. There is no force option, so
        // this fails if the folder isn't there.
        await rm(join(run.userData, 'codex'), { recursive: true });
        // The fault has to be in place before the message is sent, since that is what sets off the
        // download. The download stalls partway, which keeps the percentage on the page.
        run.peers.faults.github.push({ route: 'GET /downloads/:name', effect: 'stall', bytes: 150 });
        await openChat(run, MANAGED);
        await run.page.evaluate('app.setModelProvider("codex")');
        await run.send('Add a coin counter');
        await run.waitForText('%', '.quorvex-runtime-setup');
      },
    },
    /** The chat's file is damaged, and no backup is left. */
    'chat-unreadable': {
      start: { switches: { pace: 0 } },
      async show(run) {
        await run.ask('Add a coin counter');
        await run.waitForText('The coin counter is in.');
        // The size is noted before the app quits, because the page that comes with the next start
        // has to be given it again.
        const viewport = run.page.viewport();
        // The app must be down before its files change; while it runs, it could still hold the
        // chat in memory or write it again.
        await run.quit();
        const chats = join(run.userData, 'projects', 'default', 'chats');
        // The names are read once before the loop, so the files written inside it are not visited
        // again.
        for (const name of await readdir(chats)) {
          // Every entry goes, folders too, and only the .json names come back, each with JSON that
          // breaks off after the first key and can't be parsed. Whatever else lay there, such as a
          // backup, stays gone.
          await rm(join(chats, name), { recursive: true });
          if (name.endsWith('.json')) await writeFile(join(chats, name), '{"id":');
        }
        await run.start();
        await run.page.setViewport(viewport);
        await run.click('.chat-item');
        await run.page.waitForSelector('.error-card');
      },
    },
    /** A window that lets a colourful desktop through. */
    async backdrop(run) {
      await showConversation(run);
      // Both the background and the class are set by hand, so this needs no particular platform or
      // host setting.
      await run.page.evaluate(`
        document.documentElement.style.background = 'linear-gradient(160deg, #3a6ab5, #b5523a 55%, #3d6a2a)';
        document.body.classList.add('has-backdrop');
      `);
    },
    /** The moment before older items load, which the scroll to the top would bring about. */
    async 'earlier-messages'(run) {
      await run.newChat();
      // Fifteen stages with two items each make 30 items, drawn from a fresh chunk. The listener
      // on the window captures scroll events before they get to elements further down, so a scroll
      // there no longer sets off loading. It must be in place before the hover below, which
      // scrolls the loader into view.
      await run.page.evaluate(`
        for (let stage = 1; stage <= 15; stage += 1) {
          app.addToTimeline({ type: 'user', content: 'Light stage ' + stage }, app.activeChat);
          app.addToTimeline({ type: 'assistant', content: 'The lanterns of stage ' + stage + ' burn.' }, app.activeChat);
        }
        app.messageRenderer.render({ resetChunk: true });
        window.addEventListener('scroll', (event) => event.stopPropagation(), { capture: true });
      `);
      await run.page.hover('.timeline-chunk-loader');
    },
  },
};
