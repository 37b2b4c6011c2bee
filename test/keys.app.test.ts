/** Account keys over restarts, on machines with protected storage, with a locked one and without any. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AppRun, startRun } from './app-kit.ts';
import { FRAME_LOG, waitForPrompt } from './sent-frames.ts';

/**
 * Part of the reply to the first prompt. After a restart it also tells that the stored chat is on
 * the page again.
 */
const ANSWER = 'This is how the game is put together';

let run: AppRun;
/**
 * Belongs to a second account, so a turn or a commit under it can be told from one under
 * `peers.accountKey`.
 */
let teamKey: string;

// What a start finds in the protected storage is the matter here, so no test shares one.
beforeEach(async () => {
  // Without the frame log, `waitForPrompt` would have nothing to read the sent keys from.
  run = await startRun({ switches: { frameLog: FRAME_LOG } });
  teamKey = await run.peers.createAccount();
  await run.ask('What is there?');
  await run.waitForText(ANSWER);
  await run.waitForTurn('over');
});

afterEach(() => run.close());

/**
 * The variable is set before the restart because a process gets its environment when it starts.
 * The tests pass `open` for storage that can be read and an empty value for none.
 */
async function restartWith(keychain: string): Promise<void> {
  run.env.QUORVEX_KEYCHAIN = keychain;
  await run.restart();
  await run.waitForText(ANSWER);
}

async function chooseInMenu(action: string): Promise<void> {
  await run.hover('.project-header');
  await run.click('.project-menu-btn');
  await run.click(`[data-action="${action}"]`);
}

/**
 * Typed text goes to whatever has the focus, hence the first wait. The second holds the click back
 * until the field has accepted the key.
 */
async function enterKey(key: string): Promise<void> {
  await run.page.waitForSelector('#input-folder-api-key:focus');
  await run.page.keyboard.type(key);
  await run.page.waitForSelector('#input-folder-api-key.input-valid');
  await run.click('#btn-save-folder-api-key');
}

/** The key that the prompt's turn begins with, once that turn is over. */
async function keyOf(prompt: string): Promise<unknown> {
  const { api_key: key } = await waitForPrompt(run, prompt);
  await run.waitForTurn('over');
  return key;
}

/**
 * The turn is found by its prompt, so the prompts of one test have to differ from each other.
 */
async function sendAndRead(prompt: string): Promise<unknown> {
  await run.send(prompt);
  return keyOf(prompt);
}

test('a project’s own key outlasts a restart, and while it can’t be read nothing goes to the other account', async () => {
  const { peers, page } = run;
  const chatId = String(await page.evaluate('app.activeChat.id'));
  // The first chat must have reached the default account before its state can serve as the mark
  // for the comparison at the end.
  await vi.waitFor(() => expect(peers.commitOf(peers.accountKey, chatId)).toBeDefined());
  // Kept as text, so that later commits can't change what is compared.
  const committed = JSON.stringify(peers.commitOf(peers.accountKey, chatId));

  await chooseInMenu('set-api-key');
  await enterKey(teamKey);
  await restartWith('open');
  expect(await sendAndRead('And what else?')).toBe(teamKey);

  await restartWith('');
  // No turn is awaited here: without a readable key the prompt stays unsent and a reminder
  // appears.
  await run.send('What is missing?');
  await run.waitForText('Default', '.api-key-reminder');
  // A change made while the key is missing. It has to turn up under the team's key later, and not
  // under the default account.
  await run.page.evaluate(`app.chatManager.renameById('${chatId}', 'Renamed')`);
  await run.click('.api-key-reminder button');
  await enterKey(teamKey);
  await run.page.waitForFunction('!document.querySelector(".api-key-reminder")');
  // The prompt isn't typed again, as the composer still holds it.
  await run.click('#btn-send');
  expect(await keyOf('What is missing?')).toBe(teamKey);
  await vi.waitFor(() =>
    expect(JSON.stringify(peers.commitOf(teamKey, chatId))).toMatch(/Renamed.*What is missing/),
  );
  // Neither the new name nor the later prompts have reached the default account: its commit is the
  // same text as before the key was set.
  expect(JSON.stringify(peers.commitOf(peers.accountKey, chatId))).toBe(committed);
});

test('“Use Studio Key” holds, also when the project’s key can be read again, and so does the next key, past a kill', async () => {
  await chooseInMenu('set-api-key');
  await enterKey(teamKey);
  await restartWith('');
  await chooseInMenu('use-studio-key');
  expect(await sendAndRead('Who plays it?')).toBe(run.peers.accountKey);
  // The project's key could be read again from here on, but the choice made without it still
  // decides.
  await restartWith('open');
  expect(await sendAndRead('Who else?')).toBe(run.peers.accountKey);

  // The kill comes before the projects are saved.
  await run.setSwitches({
    frameLog: FRAME_LOG,
    faults: [{ route: 'POST /storage/v1/commit', effect: 'hang' }],
  });
  await chooseInMenu('set-api-key');
  await enterKey(teamKey);
  // The closed dialog is the only sign that the key was taken. A kill before it could come too
  // early for the key to be kept.
  await run.page.waitForSelector('#folder-api-key-modal', { hidden: true });
  await run.kill();
  // The switches are replaced as a whole: this drops the hanging commit for the next start, and
  // the frame log has to be named again.
  await run.setSwitches({ frameLog: FRAME_LOG });
  await run.start();
  await run.waitForText(ANSWER);
  expect(await sendAndRead('Who pays now?')).toBe(teamKey);
});

test('a start asks for balance and validity under the key of the open chat', async () => {
  await chooseInMenu('set-api-key');
  await enterKey(teamKey);
  await restartWith('open');
  // With a valid key the balance arrives, which shows that the refusal further down comes from the
  // fault and not from the key itself.
  await run.page.waitForFunction('app.actionsRemaining !== null');
  const { site } = run.peers.faults;
  // Added after the first start, so only the second one has its key refused.
  site.push({ route: 'GET /edge/settings', effect: 'answer', status: 401 });
  await restartWith('open');
  await vi.waitFor(() => expect(run.application.log()).toContain('[API Key Validation] 401'));
  await run.send('May I?');
  await run.waitForText('Your API key is invalid', '.api-key-reminder');
});
