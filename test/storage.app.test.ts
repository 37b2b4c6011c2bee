/*
 * Changes chats, drafts and projects through the page, ends the application in some way, starts it
 * again and checks that nothing was lost. Besides the page, the tests read the files behind it:
 * the manifest, the chat files and unlisted.json in the projects folder, and the page's own
 * storage next to it. A test that kills first waits until the change has reached one of these
 * files, since a kill leaves no time to write. One run serves the whole file, so chats and
 * projects of earlier tests are still there.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import { type AppRun, shareRun } from './app-kit.ts';
import { findProcesses } from './processes.ts';
import { say } from './turn-steps.ts';

/**
 * Prompts such as "a gem" or "a last gem" hold this word and get the reply.
 */
const SWITCHES: HelperSwitches = { turns: [{ prompt: 'gem', steps: [say('Gems too.')] }] };

let run: AppRun;

shareRun({ switches: SWITCHES }, (fresh) => {
  run = fresh;
});

/**
 * Rejects as long as the file doesn't exist, which a surrounding waitFor takes as a reason to try
 * again.
 */
const stored = (name: string) => readFile(join(run.userData, 'projects', name), 'utf8');
const openChatId = async () => String(await run.page.evaluate('app.activeChat.id'));
/**
 * Relative to the projects folder, as stored() takes it: a chat "c1" of the project "default"
 * gives "default/chats/c1.json".
 */
const openChatFile = async () =>
  `${await run.page.evaluate('app.activeProjectId')}/chats/${await openChatId()}.json`;
const countChats = () => run.page.evaluate('app.projects.flatMap(({ chats }) => chats).length');

test('what is made during a slow start joins the stored chats, and costs none of them', async () => {
  await run.ask('a gem');
  await run.waitForText('Gems too.');
  // Read before the reload, because a different chat is active afterwards and the count has to be
  // compared with the old one.
  const [chatId, file, before] = [await openChatId(), await openChatFile(), Number(await countChats())];
  await run.page.type('#input-message', 'an old draft');
  await vi.waitFor(async () => expect(await stored(file)).toContain('Gems too.'));
  await run.page.waitForFunction('localStorage.quorvex_prompt_stash?.includes("an old draft")');

  // The list of chats is read, and start-up waits for the settings until the test lets it.
  const { identifier } = await run.page.evaluateOnNewDocument(`{
    const send = fetch;
    const gate = new Promise((resolve) => { globalThis.goOn = resolve; });
    globalThis.fetch = async (url, init) => {
      if (init?.body === '{"kind":"settings"}') { globalThis.isHeld = true; await gate; }
      return send(url, init);
    };
  }`);
  await run.page.reload();
  // The reloaded page has already run the script. Left in place, it would also hold up the start
  // of every later page of this shared run.
  await run.page.removeScriptToEvaluateOnNewDocument(identifier);
  // From here until goOn() start-up stands still, so the project, its chat and the draft are made
  // before the stored state is fully in place.
  await run.page.waitForFunction('globalThis.isHeld');
  await run.click('#btn-new-project');
  await run.page.waitForSelector('.project-name-input');
  await run.page.keyboard.type('Early\n');
  await run.hover('.project-header');
  await run.click('.project-add-chat-btn');
  await run.page.type('#input-message', 'a new draft');
  await run.page.waitForFunction('localStorage.quorvex_prompt_stash.includes("a new draft")');
  await run.page.evaluate('goOn()');

  await vi.waitFor(async () => expect(await stored('manifest.json')).toContain('Early'));
  expect(await stored('manifest.json')).toContain(chatId);
  // Just the chat added during the start is new: with 3 chats before, 4 are expected. Fewer would
  // mean that a stored one was lost, more that one was doubled.
  expect(await countChats()).toBe(before + 1);
  await run.click(`.chat-item[data-chat-id="${chatId}"]`);
  await run.waitForText('Gems too.');
  // Drafts belong to their chats, so the one typed during the start must not have replaced this
  // one.
  expect(await run.page.evaluate('document.querySelector("#input-message").value')).toBe('an old draft');
});

test('a turn reaches the site with its transcript, in its own account, also past an outage and a restart', async () => {
  const { peers } = run;
  const teamKey = await peers.createAccount();
  await run.click('#btn-new-project');
  await run.page.waitForSelector('.project-name-input');
  await run.page.keyboard.press('Enter');
  const otherId = await run.page.evaluate('app.activeProjectId');
  // The new project became active when it was made. The chat has to belong to the default project,
  // whose account differs from the one the other project gets below.
  await run.page.evaluate('app.projectManager.setActive("default")');
  peers.faults.site.push({ route: 'POST /api/chat-sync/commit', effect: 'bad-gateway' });
  await run.ask('build a coin counter');
  const chatId = await openChatId();
  // Proves that the commit was tried and failed during the outage, so that its later arrival is a
  // repeated try.
  await vi.waitFor(() =>
    expect(run.application.log()).toContain(`${chatId}: Invalid endpoint JSON response`),
  );

  // The next start has another account's key in force.
  await run.page.evaluate(`(async () => {
    app.projectManager.showFolderApiKeyModal('${otherId}');
    document.querySelector('#input-folder-api-key').value = '${teamKey}';
    Object.defineProperty(navigator, 'onLine', { value: false });
    await app.saveFolderApiKey();
    app.chatManager.createInProject('${otherId}');
  })()`);
  // Emptying the array in place ends the outage, after the other account's key was saved and
  // before the restart.
  peers.faults.site.length = 0;
  await run.restart();
  await vi.waitFor(() =>
    expect(peers.commitOf(peers.accountKey, chatId)).toMatchObject({
      quorvex_chat_file: {
        path: `projects/default/chats/${chatId}.json`,
        content: expect.stringContaining('"content": "build a coin counter"'),
      },
      agent_chat_file: { content: expect.stringContaining('"text":"build a coin counter"') },
    }),
  );
  // The other key was in force at the restart, yet the chat must not have gone to that account.
  expect(peers.commitOf(teamKey, chatId)).toBeUndefined();
});

async function endAndStart(end: () => unknown): Promise<void> {
  // Taken before the end, so that the wait is for the application that goes and not for its
  // successor. Starting before it has ended would meet a running application.
  const { ended } = run.application;
  await end();
  await ended;
  await run.start();
}

test.each([
  ['its window is closed', () => run.restart()],
  ['it is told to end', () => endAndStart(() => run.application.host.kill('SIGTERM'))],
  ['the system closes its window', () => endAndStart(() => run.page.close({ runBeforeUnload: true }))],
  ['its page is reloaded', () => run.reload()],
])('the last change is saved when %s', async (how, end) => {
  await run.newChat();
  // Asked while the chat is still open, as the page can't be relied on for it once it has ended.
  // The name of the case serves as the title, so a title left by an earlier case can't satisfy the
  // checks.
  const [chatId, file] = [await openChatId(), await openChatFile()];
  // No save comes by itself any more.
  await run.page.evaluate(`(async () => {
    const saves = app.projectManager.syncManager.saves;
    clearTimeout(saves.localSaveTimer);
    saves.localSaveTimer = -1;
    await app.chatManager.renameById('${chatId}', '${how}');
  })()`);
  await end();
  await run.waitForText(how, '#chat-list');
  expect(await stored(file)).toContain(how);
});

test('a reply on screen is still there after everything was killed in the middle of its turn', async () => {
  // The second step keeps the turn open, so the kill below hits it unfinished.
  await run.setSwitches({ turns: [{ steps: [say('I am at it.'), { until: 'stop' }] }] });
  await run.ask('many gems');
  await run.waitForText('I am at it.');
  // What the prompt has asked to be saved is saved, so that the reply has to ask for itself.
  await run.page.waitForFunction('!app.projectManager.syncManager.saves.isPending');
  const chatId = await openChatId();
  const reply = { type: 'agent_text', session_id: chatId, content: '{"text":"Half of them."}' };
  // Handing the reply straight to the page's handler leaves the page alone responsible for saving
  // it; no further prompt or end of turn helps.
  await run.page.evaluate(`app.messageHandler.handle(${JSON.stringify(reply)})`);
  const file = await openChatFile();
  await vi.waitFor(async () => expect(await stored(file)).toContain('Half of them.'));
  await run.kill();
  await run.start();
  await run.waitForText('Half of them.');
  await run.waitForText('Quorvex closed before this turn finished.');
});

/**
 * A case that adds "where" limits the refusal to commits of chats. The manifest still gets
 * through, and so the chat is listed although its own file was never stored.
 */
const REFUSED = { effect: 'answer', status: 500, json: { success: false, code: 'STORAGE_IO' } } as const;

test.each([
  ['the first prompt', '\n', { effect: 'hang' }],
  ['a draft of an unlisted chat', '', { effect: 'hang' }],
  ['a prompt of a listed chat', '\n', { ...REFUSED, where: { kind: 'chat' } }],
  ['a draft of a listed chat', '', { ...REFUSED, where: { kind: 'chat' } }],
] as const)('%s outlives a kill that comes before its new chat was stored', async (what, key, fault) => {
  await run.setSwitches({ ...SWITCHES, faults: [{ route: 'POST /storage/v1/commit', ...fault }] });
  await run.newChat();
  const chatId = await openChatId();
  // With "\n" the text is sent as a prompt, without it the text stays a draft.
  await run.page.type('#input-message', what + key);
  if ('where' in fault) await vi.waitFor(async () => expect(await stored('manifest.json')).toContain(chatId));
  // The kill may come only when the text is on disk, in the page's storage, as the chat's file
  // can't be written here.
  await vi.waitFor(async () =>
    expect(await readFile(join(run.userData, 'quorvex-page-storage.json'), 'utf8')).toContain(what),
  );
  await run.kill();
  await run.setSwitches(SWITCHES);
  await run.start();
  await run.page.waitForFunction(
    `document.querySelector("#input-message").value === ${JSON.stringify(what)}`,
  );
  expect(await openChatId()).toBe(chatId);
  // Even a prompt that was sent returns to the input field as a draft. Were it in the timeline as
  // well, the user would see it twice.
  expect(await run.page.evaluate('app.activeChat.timeline')).toEqual([]);
});

test('a project that was just made outlives a kill that comes before the next save, with its chat', async () => {
  // Stores what earlier tests left, so that the project and chat made below are the changes still
  // waiting for a save.
  await run.page.evaluate('app.projectManager.syncManager.flushLocalSave()');
  // No save comes by itself any more.
  await run.page.evaluate(`{
    const { saves } = app.projectManager.syncManager;
    clearTimeout(saves.localSaveTimer);
    saves.localSaveTimer = -1;
  }`);
  await run.click('#btn-new-project');
  await run.page.waitForSelector('.project-name-input');
  await run.page.keyboard.press('Enter');
  const projectId = String(await run.page.evaluate('app.activeProjectId'));
  await run.newChat();
  const chatId = await openChatId();
  await vi.waitFor(async () => {
    expect(await readFile(join(run.userData, 'quorvex-page-storage.json'), 'utf8')).toContain(chatId);
    expect(await stored('unlisted.json')).toContain(projectId);
  });
  // Shows that the regular save hasn't happened, so the next start has to find the project by way
  // of the other files.
  expect(await stored('manifest.json')).not.toContain(projectId);
  await run.kill();
  await run.start();
  await run.page.waitForFunction(`app.activeChat?.id === '${chatId}'`);
  expect(await run.page.evaluate('app.activeProjectId')).toBe(projectId);
});

test('names, deletions and prompts of projects outlive a kill that comes while the helper hangs', async () => {
  const { page } = run;
  const chatIds: string[] = [];
  for (const prompt of ['a gem', 'a second gem']) {
    await run.ask(prompt);
    await run.waitForText('Gems too.');
    await run.waitForTurn('over');
    chatIds.push(await openChatId());
  }
  await page.evaluate('app.projectManager.syncManager.flushLocalSave()');
  const [kept, deleted] = chatIds;
  // An earlier test may have left another project than the first one active.
  const projectId = String(await page.evaluate('app.activeProjectId'));
  const helper = findProcesses(run.userData).find(({ command }) => command.includes('quorvex-infra'));
  // A stopped helper still exists but answers nothing. A killed one would be replaced, and the
  // changes could then be saved the usual way.
  process.kill(Number(helper?.pid), 'SIGSTOP');
  await page.evaluate(`{
    void app.chatManager.renameById('${kept}', 'Gems for all');
    void app.chatManager.delete('${deleted}', '${projectId}');
    app.projectManager.showCustomPromptModal('${projectId}');
    document.querySelector('#input-folder-custom-prompt').value = 'Be brief';
    app.projectManager.saveCustomPrompt();
  }`);
  await vi.waitFor(async () => {
    const note = await stored('unlisted.json');
    for (const change of ['Gems for all', 'Be brief']) expect(note).toContain(change);
    // Looks into the removals alone, since the id might also stand elsewhere in the note.
    expect(JSON.stringify(JSON.parse(note).removed)).toContain(deleted);
  });
  await run.kill();
  await run.start();
  await run.click(`.chat-item[data-chat-id="${kept}"]`);
  await run.waitForText('Gems too.');
  const title = `app.store.getChatById('${kept}').title`;
  expect(await run.page.evaluate(title)).toBe('Gems for all');
  expect(await run.page.evaluate(`app.store.getChatById('${deleted}')`)).toBeNull();
  const prompt = `app.projects.find(({ id }) => id === '${projectId}').customPrompt`;
  expect(await run.page.evaluate(prompt)).toBe('Be brief');
  // From now on everybody finds the new name.
  await vi.waitFor(async () => {
    // The title is kept twice, in the manifest and in the chat's own file, and both have to catch
    // up.
    for (const name of ['manifest.json', `${projectId}/chats/${kept}.json`])
      expect(await stored(name)).toContain('Gems for all');
  });
});

test('the new name of a chat that nobody has opened yet outlives a page that goes before its file is read', async () => {
  await run.ask('a gem');
  await run.waitForText('Gems too.');
  await run.waitForTurn('over');
  const chatId = await openChatId();
  // Makes another chat the active one, so that the restart doesn't open the first and read its
  // file.
  await run.newChat();
  await run.restart();
  const held = { route: 'POST /storage/v1/load', effect: 'hang', where: { kind: 'chat' } } as const;
  await run.setSwitches({ ...SWITCHES, faults: [held] });
  await run.page.evaluate(`void app.chatManager.renameById('${chatId}', 'Gems for ever')`);
  // The load hangs, so the renaming is still unfinished when its page goes.
  await run.reload();
  await run.setSwitches(SWITCHES);
  await run.click(`.chat-item[data-chat-id="${chatId}"]`);
  await run.waitForText('Gems too.');
  expect(await run.page.evaluate('app.activeChat.title')).toBe('Gems for ever');
});

test('a chat that a hanging helper hasn’t taken is kept when the application is told to end', async () => {
  await run.setSwitches({ ...SWITCHES, faults: [{ route: 'POST /storage/v1/commit', effect: 'hang' }] });
  await run.ask('a last gem');
  await run.waitForText('Gems too.');
  // The fault isn't lifted before the new start, so the chat can't owe its return to a commit that
  // went through late.
  await endAndStart(() => run.application.host.kill('SIGTERM'));
  await run.waitForText('a last gem', '#chat-list');
});
