/**
 * One user's way through everything, from an empty profile and by the controls alone. Each feature has tests of its
 * own; this one is for what goes wrong between them.
 */
import { expect, onTestFinished, test } from 'vitest';
import { ensureStudioGame } from '../peers/shared/studio-game.ts';
import { asRecord, asText, type Fields } from '../peers/shared/values.ts';
import type { AppRun } from './app-kit.ts';
import { signInByBrowser, startAsNewUser } from './first-run-steps.ts';
import { openMcp, pasteServers } from './mcp-steps.ts';
import { bytesOf, COUNTER, EDIT_BOX, revertTo } from './rewind-steps.ts';
import { watchFrames } from './sent-frames.ts';
import { openSkills, writeSkill } from './skills-steps.ts';

const ROAD_TIMEOUT_MS = 300_000;

const MODEL = 'gpt-6-astra';
const SKILL_TEXT = 'Remotes end in Event.';
const SERVER = { command: 'npx', args: ['-y', 'notion'] };
const SERVER_SECRETS = { env: { NOTION_TOKEN: 'ntn_for_the_helper_alone' } };
const DRAFT = 'Half a thought';
const PROMPTS = {
  counter: 'Add a coin counter',
  model: 'Model a coin',
  failing: 'play error route',
  takenBack: 'Players respawn at the start, fix it',
  instead: 'Make sprinting faster',
};
const KEPT_PROMPTS = [PROMPTS.counter, PROMPTS.model, PROMPTS.failing, PROMPTS.instead];

let run: AppRun;
/** What the page has sent to the helper since the last start. */
let frames: Fields[];

const readGame = async () => bytesOf(await ensureStudioGame(run.userData));
const turnsOf = (prompt: string) => frames.filter((frame) => frame.prompt === prompt);
const sentServers = () => frames.findLast(({ type }) => type === 'set_mcp_servers')?.mcp_servers;
const textsOf = (selector: string) => run.page.$$eval(selector, (all) => all.map((one) => one.textContent));

const withSkill = {
  skills: expect.arrayContaining([
    expect.objectContaining({ slug: 'naming', files: { 'SKILL.md': expect.stringContaining(SKILL_TEXT) } }),
  ]),
};

async function changedSince(before: Record<string, string>): Promise<string[]> {
  const now = await readGame();
  return Object.keys(now).filter((file) => now[file] !== before[file]);
}

async function waitForAnswer(text: string): Promise<void> {
  await run.waitForText(text);
  await run.waitForTurn('over');
}

/** Gives the frame that the turn began with. */
async function takeTurn(prompt: string, answer: string): Promise<Fields | undefined> {
  await run.send(prompt);
  await waitForAnswer(answer);
  return turnsOf(prompt).at(-1);
}

async function goThroughFirstRun(): Promise<void> {
  await signInByBrowser(run);
  await run.click('#btn-install-claude');
  await run.click('#btn-auth-provider-codex');
  await run.click('#btn-install-plugin-setup');
  await run.click('#btn-close-roblox-studio-setup');
  await run.click('#btn-start-chat');
}

async function editAndPlaytest(): Promise<void> {
  const before = await readGame();
  if (await run.page.$('#composer-auto-playtest-control[aria-pressed="false"]')) {
    await run.click('#composer-auto-playtest-control');
  }
  expect(await takeTurn(PROMPTS.counter, 'I played it once')).toMatchObject({
    api_key: expect.stringMatching(/^qvx_/),
    provider: 'codex',
    use_quorvex_credits: false,
    auto_playtest: true,
    has_history: false,
    message_index: 1,
  });
  expect(await changedSince(before)).toEqual(expect.arrayContaining([COUNTER, expect.stringContaining('Leaderstats')]));
}

async function buildModelWithAnotherModel(): Promise<void> {
  await run.click('#composer-model-trigger');
  await run.click(`.composer-model-row[data-value="${MODEL}"]`);
  await run.page.keyboard.press('Escape');
  expect(await takeTurn(PROMPTS.model, 'with a hop')).toMatchObject({
    model: MODEL,
    use_quorvex_credits: false,
    // A thread belongs to its model, so the new one is told what was said.
    has_history: false,
    messages: expect.arrayContaining([expect.objectContaining({ role: 'user', content: PROMPTS.counter })]),
    message_index: 2,
  });
  await run.page.waitForSelector('[aria-label="3D preview: Coin, hopping"] canvas');
}

async function changeToCredits(): Promise<void> {
  await run.click('#composer-model-trigger');
  await run.click('[data-ai-mode="credits"]');
  await run.page.keyboard.press('Escape');
  await expect.poll(() => run.askSite('/edge/settings')).toMatchObject({ ai_provider_mode: 'managed' });
}

async function addSkillAndServer(): Promise<void> {
  await openSkills(run);
  await writeSkill(run, 'Naming', 'For every new script.', SKILL_TEXT);
  await openMcp(run);
  await pasteServers(run, { notion: { ...SERVER, ...SERVER_SECRETS } });
  await run.waitForText('2 tools', '[data-server="notion"]');
  await run.click('#btn-save-settings');
  await run.page.waitForSelector('#settings-modal', { hidden: true });
  await expect.poll(sentServers).toMatchObject([{ name: 'notion', ...SERVER, ...SERVER_SECRETS }]);
  await expect.poll(async () => JSON.stringify(await run.askSite('/api/skills'))).toContain(SKILL_TEXT);
}

async function failAndRetry(): Promise<void> {
  await run.send(PROMPTS.failing);
  await run.click('.retry-route-economy-btn');
  await waitForAnswer('Try 2 went through.');
  await run.page.waitForSelector('.route-failure-note', { hidden: true });
  const turn = { model: MODEL, use_quorvex_credits: true, message_index: 3, ...withSkill };
  expect(turnsOf(PROMPTS.failing)).toMatchObject([turn, turn]);
}

async function rewindAndRevert(): Promise<void> {
  const before = await readGame();
  await run.send(PROMPTS.takenBack);
  await waitForAnswer('Players now come back');
  expect(await changedSince(before)).toEqual([expect.stringContaining('Checkpoints')]);

  await revertTo(run, 3);
  expect(await readGame()).toEqual(before);
  await run.page.click(EDIT_BOX, { count: 3 });
  await run.page.keyboard.type(PROMPTS.instead);
  await run.click('.btn-edit-save');
  await waitForAnswer('Sprinting is faster now');
  expect(turnsOf(PROMPTS.instead)).toMatchObject([{ rewind: true, message_index: 4, ...withSkill }]);
  expect(await changedSince(before)).toEqual([expect.stringContaining('GameConfig')]);
}

async function expectCommit(chatId: string, lastAnswer: string): Promise<void> {
  const committed = (file: string) => asText(asRecord(run.peers.commitOf(run.peers.accountKey, chatId)?.[file]).content);
  await expect.poll(() => committed('quorvex_chat_file')).toContain(lastAnswer);
  await expect.poll(() => committed('agent_chat_file')).toContain(lastAnswer);
  for (const prompt of KEPT_PROMPTS) expect(committed('quorvex_chat_file')).toContain(prompt);
  expect(committed('quorvex_chat_file')).not.toContain(PROMPTS.takenBack);
}

/** All that the chat shows, with its older parts loaded and its folds open. */
async function readChat() {
  await run.page.waitForFunction(() => {
    const closed = document.querySelector<HTMLElement>('.timeline-chunk-loader, .turn-work-header[aria-expanded="false"]');
    closed?.click();
    return !closed;
  });
  return {
    titles: await textsOf('#chat-list .chat-item-title'),
    tabs: await textsOf('#titlebar-tab-strip .tab'),
    prompts: await textsOf('#messages .message.user .message-content'),
    // A model gets its controls only while it is in sight.
    rows: await textsOf('#messages .message.assistant:not(:has(.blender-preview-caption))'),
    models: await textsOf('#messages .blender-preview-caption'),
    selection: await textsOf('#composer-model-label, #composer-model-effort'),
    draft: await run.page.$eval('textarea#input-message', ({ value }) => value),
  };
}

async function closeAndSignInAgain(): Promise<void> {
  await run.quit();
  expect(await run.application.ended).toBe(0);
  expect(run.uncaughtErrors()).toEqual([]);
  await run.start();
  frames = await watchFrames(run);
  // Without protected storage no key outlasts the application.
  await signInByBrowser(run);
  await run.page.waitForSelector('#input-message:focus');
}

test('from the first run to the second start', { timeout: ROAD_TIMEOUT_MS }, async () => {
  run = await startAsNewUser({ pace: 1 });
  onTestFinished(() => run.close());
  // Software draws slowly: a model at rest is drawn once.
  await run.page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
  frames = await watchFrames(run);
try {
  await goThroughFirstRun();
  await editAndPlaytest();
  await buildModelWithAnotherModel();
  await changeToCredits();
  await addSkillAndServer();
  await failAndRetry();
  await rewindAndRevert();
  const chatId = asText(turnsOf(PROMPTS.counter)[0]?.session_id);
  await expectCommit(chatId, 'Sprinting is faster now');

  await run.page.type('#input-message', DRAFT);
  const [chat, game] = [await readChat(), await readGame()];
  console.log({...chat,rows:chat.rows.length});await run.page.screenshot({path:'/tmp/road-1.png'});
  await closeAndSignInAgain();
  await expect.poll(readChat).toEqual(chat);
  await run.page.screenshot({path:'/tmp/road-2.png'});
  expect(await readGame()).toEqual(game);
  console.log(frames.map(f=>JSON.stringify(f).slice(0,300)));
  await run.page.click('#input-message', { count: 3 });
  console.log(JSON.stringify({...await takeTurn('How does it work?', 'This is how'), skills:0,messages:0}));
  console.log(JSON.stringify(sentServers()));
  await openMcp(run);await new Promise(r=>setTimeout(r,1500));await run.page.screenshot({path:'/tmp/road-3.png'});
  console.log(run.application.log().match(/.*(error|warn|fail).*/gi));
  expect(run.uncaughtErrors()).toEqual([]);
} catch (e) { await run.page.screenshot({path:'/tmp/road-fail.png'}); console.log(run.application.log().match(/.*COMMIT.*/g)); throw e }
});
