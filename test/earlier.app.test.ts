/** A profile that an earlier version has left, at its first start, while the site doesn't answer. */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { type AppRun, prepareRun } from './app-kit.ts';

/** The own subscription runs it, the managed route doesn't. */
const OWN_MODEL = 'claude-fable-5-1[1m]';

let run: AppRun;

// The run is still undefined when its preparation fails, and the clean-up must not hide that error
// behind its own.
afterEach(() => run?.close());

/**
 * Puts JSON at a path within the profile and makes the folders on the way. It needs the folder of
 * a prepared run, and has to be called before the start, since the application is to find these
 * files there.
 */
async function write(name: string, content: object): Promise<void> {
  const path = join(run.userData, name);
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, JSON.stringify(content));
}

test('the route of a project whose key lies among the projects changes no model of the general account', async () => {
  // Preparing and starting are separate steps here: the profile and the fault have to be in place
  // before the application first looks.
  run = await prepareRun();
  const chat = (id: string, provider: string, model: string) => ({ id, title: id, provider, model });
  const general = chat('general', 'claude', OWN_MODEL);
  const team = chat('team', 'codex', 'gpt-6.1-sol');
  // The same chat objects go into the manifest and into the chat files below, so the two can't
  // disagree about a model. The key lies in the "game" project itself, which is the case under
  // test.
  await write('projects/manifest.json', {
    version: 2,
    projects: [
      { id: 'default', chatRefs: [general] },
      { id: 'game', name: 'Game', apiKey: await run.peers.createAccount(), chatRefs: [team] },
    ],
  });
  await write('projects/default/chats/general.json', general);
  await write('projects/game/chats/team.json', team);
  await write('quorvex-page-storage.json', {
    changedAt: 1,
    entries: {
      quorvex_active_project: 'game',
      quorvex_active_chat: 'team',
      quorvex_use_quorvex_credits: 'true',
    },
  });
  // Set before the start, so that the first request for the settings already fails.
  run.peers.faults.site.push({ route: 'GET /edge/settings', effect: 'bad-gateway' });

  await run.start();
  await run.page.waitForFunction('app.activeChat?.id === "team"');
  // The team's chat opens on the managed route. The general chat is opened only after that, when
  // the route could have replaced its model with another.
  expect(await run.page.evaluate('app.useQuorvexCredits')).toBe(true);
  await run.click('.chat-item[data-chat-id="general"]');
  await run.page.waitForFunction('app.activeChat.id === "general"');
  expect(await run.page.evaluate('app.activeChat.model')).toBe(OWN_MODEL);
});
