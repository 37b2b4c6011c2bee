/**
 * One user's way through everything, from an empty profile and by the controls alone. Each feature has tests of its
 * own; this one is for what goes wrong between them.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ensureStudioGame } from '../peers/shared/studio-game.ts';
import { asRecord, asText, type Fields } from '../peers/shared/values.ts';
import { type AppRun, shareRun } from './app-kit.ts';
import { newUser, signInByBrowser } from './first-run-steps.ts';
import { openMcp, pasteServers } from './mcp-steps.ts';
import { bytesOf, COUNTER, EDIT_BOX, revertTo } from './rewind-steps.ts';
import { FRAME_LOG, readFrameLog } from './sent-frames.ts';
import { openSkills, writeSkill } from './skills-steps.ts';

const ROAD_TIMEOUT_MS = 600_000;

const MODEL = 'gpt-6-astra';
const SKILL_TEXT = 'Remotes end in Event.';
const SERVER = { command: 'npx', args: ['-y', 'notion'] };
const SERVER_SECRETS = { env: { NOTION_TOKEN: 'ntn_for_the_helper_alone' } };
const PROMPTS = {
  counter: 'Add a coin counter',
  model: 'Model a coin',
  failing: 'play error route 4',
  takenBack: 'Players respawn at the start, fix it',
  instead: 'Make sprinting faster',
  draft: 'How does it all work?',
};
const KEPT_PROMPTS = [PROMPTS.counter, PROMPTS.model, PROMPTS.failing, PROMPTS.instead];

let run: AppRun;

shareRun(newUser({ pace: 1, frameLog: FRAME_LOG }), (fresh) => {
  run = fresh;
});

/** Since the last start. */
const frames = () => readFrameLog(run);

const readGame = async () => bytesOf(await ensureStudioGame(run.userData));
const turnsOf = (prompt: string) => frames().filter((frame) => frame.prompt === prompt);
const sentServers = () => frames().findLast(({ type }) => type === 'set_mcp_servers')?.mcp_servers;
const textsOf = (selector: string) =>
  run.page.$$eval(selector, (all) => all.map((one) => one.textContent.trim()));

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
  await run.click('#composer-auto-playtest-control[aria-pressed="false"]');
  expect(await takeTurn(PROMPTS.counter, 'I played it once')).toMatchObject({
    api_key: expect.stringMatching(/^qvx_/),
    provider: 'codex',
    use_quorvex_credits: false,
    auto_playtest: true,
    has_history: false,
    message_index: 1,
  });
  expect(await changedSince(before)).toEqual(
    expect.arrayContaining([COUNTER, expect.stringContaining('Leaderstats')]),
  );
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
  // The button waits for the user only once the countdowns are used up.
  await run.waitForText('Automatic retries paused');
  await run.waitForTurn('over');
  await run.click('.retry-route-economy-btn');
  await waitForAnswer('Try 5 went through.');
  await run.page.waitForSelector('.route-failure-note', { hidden: true });
  const turn = { model: MODEL, use_quorvex_credits: true, message_index: 3, ...withSkill };
  expect(turnsOf(PROMPTS.failing)).toMatchObject(Array(5).fill(turn));
}

async function rewindAndRevert(): Promise<void> {
  const before = await readGame();
  await takeTurn(PROMPTS.takenBack, 'Players now come back');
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
  const committed = (file: string) =>
    asText(asRecord(run.peers.commitOf(run.peers.accountKey, chatId)?.[file]).content);
  await expect.poll(() => committed('quorvex_chat_file')).toContain(lastAnswer);
  await expect.poll(() => committed('agent_chat_file')).toContain(lastAnswer);
  for (const prompt of KEPT_PROMPTS) expect(committed('quorvex_chat_file')).toContain(prompt);
  expect(committed('quorvex_chat_file')).not.toContain(PROMPTS.takenBack);
}

/** All that the chat shows, with its older parts loaded and its folds open. */
async function readChat() {
  await run.page.waitForFunction(() => {
    const closed = document.querySelector<HTMLElement>(
      '.timeline-chunk-loader, .turn-work-header[aria-expanded="false"]',
    );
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

async function closeAndStartAgain(): Promise<void> {
  await run.quit();
  expect(await run.application.ended).toBe(0);
  expect(run.uncaughtErrors()).toEqual([]);
  rmSync(join(run.userData, FRAME_LOG));
  await run.start();
  await run.page.waitForSelector('#input-message:focus');
}

async function goOnWithDraft(chatId: string): Promise<void> {
  await run.click('#btn-send');
  await waitForAnswer('This is how the game is put together');
  expect(turnsOf(PROMPTS.draft)).toMatchObject([
    {
      session_id: chatId,
      model: MODEL,
      use_quorvex_credits: true,
      codex_thread_id: expect.any(String),
      has_history: true,
      message_index: 5,
      ...withSkill,
    },
  ]);
  // The MCP server's token has outlasted the restart too.
  expect(sentServers()).toEqual([
    { name: 'notion', enabled: true, type: 'stdio', ...SERVER, ...SERVER_SECRETS },
  ]);
}

test('from the first run to the second start', { timeout: ROAD_TIMEOUT_MS }, async () => {
  // Software draws slowly: a model at rest is drawn once.
  await run.page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);

  await goThroughFirstRun();
  await editAndPlaytest();
  await buildModelWithAnotherModel();
  await changeToCredits();
  await addSkillAndServer();
  await failAndRetry();
  await rewindAndRevert();
  const chatId = asText(turnsOf(PROMPTS.counter)[0]?.session_id);
  await expectCommit(chatId, 'Sprinting is faster now');

  await run.page.type('#input-message', PROMPTS.draft);
  const [chat, game] = [await readChat(), await readGame()];
  expect(chat).toMatchObject({
    titles: [PROMPTS.counter],
    tabs: [PROMPTS.counter],
    prompts: KEPT_PROMPTS,
    rows: expect.arrayContaining([expect.stringContaining('Playtest complete')]),
    models: ['Coin', 'Coin, hopping'],
  });
  await closeAndStartAgain();
  await expect.poll(readChat).toEqual(chat);
  expect(await readGame()).toEqual(game);
  await goOnWithDraft(chatId);
  await expectCommit(chatId, 'This is how the game is put together');
  expect(run.uncaughtErrors()).toEqual([]);
});
