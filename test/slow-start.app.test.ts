/** Whatever is down or slow around the application, a returning user gets to the last chat and goes on. */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Fault } from '../peers/shared/faults.ts';
import { type AppRun, shareRun } from './app-kit.ts';
import { say } from './turn-steps.ts';

const turns = [{ steps: [say('An answer.')] }];
let run: AppRun;

shareRun({ switches: { turns } }, async (fresh) => {
  run = fresh;
  await run.ask('hello');
  await run.waitForText('An answer.');
  await run.waitForTurn('over');
  // What hangs in these tests does so for ever, also on a machine on which everything else takes seconds.
  await run.page.evaluateOnNewDocument('AbortSignal.timeout = () => new AbortController().signal');
});

function breakSite(fault: Fault): void {
  for (const name of ['site', 'siteFallback'] as const) run.peers.faults[name] = [fault];
}

const CIRCUMSTANCES = {
  'a site that never answers': () => breakSite({ route: '*', effect: 'hang' }),
  'an edge that answers 502': () => breakSite({ route: '*', effect: 'bad-gateway' }),
  'a helper that is slow to report': () =>
    run.setSwitches({ turns, faults: [{ route: 'GET /health', effect: 'delay', ms: 900 }] }),
  async 'agent CLIs that hang'() {
    for (const cli of ['claude', 'codex']) {
      await writeFile(join(run.userData, cli, cli), '#!/bin/sh\nexec sleep 60\n', { mode: 0o755 });
    }
  },
};

test.each(Object.entries(CIRCUMSTANCES))('with %s', async (name, bringAbout) => {
  await bringAbout();
  const logged = run.application.log().length;
  await run.page.reload();
  await run.page.waitForSelector('#messages .user', { visible: true });
  await run.send(`Go on with ${name}`);
  await run.page.waitForFunction(
    (prompt) => document.querySelector('#messages')?.textContent.split(prompt)[1]?.includes('An answer.'),
    {},
    `Go on with ${name}`,
  );
  // The host tells the state of the CLIs unless they hang, and nobody has waited for that.
  const isCliKnown = run.application.log().slice(logged).includes('[setup] codex: installed');
  if (bringAbout === CIRCUMSTANCES['agent CLIs that hang']) expect(isCliKnown).toBe(false);
});

test('a prompt that is sent in a new chat before the helper has given the old ones', async () => {
  await run.setSwitches({ turns, faults: [{ route: 'POST /storage/v1/load', effect: 'delay', ms: 1500 }] });
  await run.page.reload({ waitUntil: 'domcontentloaded' });
  await run.ask('Make a door');
  await run.waitForText('Make a door', '#messages .user');
  await run.waitForText('An answer.');
});
