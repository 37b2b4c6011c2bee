/**
 * Two accounts of opposite settings in three projects: whatever is clicked, sent, queued, steered, switched or restarted,
 * each frame and each request carries key, route and Auto Playtest of one and the same account.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { randomFrom } from '../app/src/js/testing/random.ts';
import { asRecord, asText } from '../peers/shared/values.ts';
import { type AppRun, startRun } from './app-kit.ts';
import { FRAME_LOG, readFrameLog, waitForPrompt } from './sent-frames.ts';
import { say } from './turn-steps.ts';

const STEPS = 24;

/** The own subscription runs it, the managed route doesn't. */
const OWN_MODEL = 'claude-fable-5-1[1m]';
const SHARED_MODEL = 'gpt-6.1-sol';

interface Payer {
  key: string;
  managed: boolean;
  autoPlaytest: boolean;
}

let run: AppRun;

afterEach(() => run?.close());

async function saveSettings({ key, managed, autoPlaytest }: Payer): Promise<void> {
  await fetch(`${run.peers.services.prod.site}/edge/settings`, {
    method: 'PUT',
    headers: { Authorization: `Bearer ${key}` },
    body: JSON.stringify({ use_quorvex_credits: managed, autoPlaytest }),
  });
}

test.each([
  ['with protected storage', 'open', 1],
  ['without protected storage', '', 2],
])('no request mixes two accounts, %s', async (_storage, keychain, seed) => {
  run = await startRun({
    env: { QUORVEX_KEYCHAIN: keychain },
    switches: {
      frameLog: FRAME_LOG,
      turns: [{ prompt: 'long', steps: [say('I am at it.'), { until: 'stop' }] }, { steps: [say('Done.')] }],
    },
  });
  const dice = randomFrom(seed);
  const own: Payer = { key: run.peers.accountKey, managed: false, autoPlaytest: true };
  const team: Payer = { key: await run.peers.createAccount(), managed: true, autoPlaytest: false };
  await saveSettings(own);
  await saveSettings(team);
  await run.page.evaluate('app.settings.loadFromEdge()');

  // ---- three projects, the second with the team's key
  const evaluate = (code: string) => run.page.evaluate(code);
  const giveKey = () =>
    evaluate(`{
    app.projectManager.showFolderApiKeyModal(app.projects[1].id);
    document.querySelector('#input-folder-api-key').value = '${team.key}';
    app.saveFolderApiKey();
  }`);
  for (const name of ['Team', 'Third']) {
    await evaluate(`app.projectManager.createWithoutDirectory()`);
    await run.page.waitForSelector('.project-name-input');
    await run.page.keyboard.type(`${name}\n`);
  }
  await giveKey();
  const payers = [own, team, own];
  const chats: { id: string; payer: Payer; project: number; model: string }[] = [];
  for (const [project, payer] of payers.entries()) {
    const model = payer === own ? OWN_MODEL : SHARED_MODEL;
    const id = await evaluate(`{
      const chat = app.chatManager.createInProject(app.projects[${project}].id, { title: 'Chat ${project}' });
      chat.id;
    }`);
    await run.page.waitForFunction(`app.accounts.choicesOf('${payer.key}')`);
    await evaluate(`{
      const provider = app.getProviderForModel('${model}');
      app.selectModel(provider, '${model}');
      Object.assign(app.activeChat, { provider, model: '${model}' });
      app.saveProjects();
    }`);
    chats.push({ id: asText(id), payer, project, model });
  }
  const chatOf = (id: unknown) => {
    const chat = chats.find((known) => known.id === id);
    if (!chat) throw new Error(`No chat ${id}`);
    return chat;
  };

  // ---- what left, against what its account had chosen
  let read = 0;
  const checked: string[] = [];
  function checkFrames(): void {
    const frames = readFrameLog(run);
    for (const frame of frames.slice(read)) {
      if (frame.use_quorvex_credits === undefined) continue;
      const { key, managed, autoPlaytest } = chatOf(frame.session_id).payer;
      expect(frame, checked.join(' ')).toMatchObject({
        use_quorvex_credits: managed,
        bring_your_own_ai_subscription: !managed,
        ...('api_key' in frame && { api_key: key }),
        ...('auto_playtest' in frame && { auto_playtest: autoPlaytest }),
      });
    }
    read = frames.length;
  }

  const foreignReports: string[] = [];
  const openedWith: unknown[] = [];
  function watchRequests(): void {
    run.page.on('request', (request) => {
      if (request.url().endsWith('/open-script') && request.method() === 'POST')
        openedWith.push(asRecord(JSON.parse(request.postData() ?? '{}')).api_key);
      if (!request.url().includes('/api/analytics/') || request.method() !== 'POST') return;
      const { chat_id: id } = asRecord(JSON.parse(request.postData() ?? '{}'));
      const isOfChat = chats.some((chat) => chat.id === id);
      if (isOfChat && request.headers().authorization !== `Bearer ${chatOf(id).payer.key}`)
        foreignReports.push(asText(id));
    });
  }
  watchRequests();

  // ---- the user's steps
  let prompts = 0;
  const openChat = () => evaluate('app.activeChat.id').then(chatOf);
  const isIdle = () => run.page.waitForFunction('app.store.get("processingChatIds").size === 0');
  async function open(chat = chats[dice(chats.length)]): Promise<void> {
    await evaluate(`app.chatManager.setActive('${chat?.id}')`);
  }
  async function send(text: string, key?: 'Alt+Enter'): Promise<string> {
    prompts += 1;
    const prompt = `${text} number ${prompts} of all`;
    await run.send(prompt, key);
    return prompt;
  }
  const steps: Record<string, () => Promise<void>> = {
    async click() {
      await evaluate(`app.projectManager.setActive(app.projects[${dice(3)}].id)`);
    },
    open: () => open(),
    async prompt() {
      await waitForPrompt(run, await send('short'));
      await isIdle();
    },
    /** What waits leaves while another account's chat is open, on the route that its account has by then. */
    async queue() {
      const { id } = await openChat();
      await send('long');
      await run.waitForText('I am at it.');
      await waitForPrompt(run, await send('steer'));
      const waiting = await send('queued', 'Alt+Enter');
      await evaluate(`app.projectManager.setActive(app.projects[${dice(3)}].id)`);
      await run.page.waitForFunction(`app.messageQueues.has('${id}')`);
      await evaluate('app.messageSender.stopInference()');
      await open();
      await waitForPrompt(run, waiting);
      await isIdle();
    },
    async route() {
      const { payer } = await openChat();
      // A chat on the own subscription would rightly change its model.
      if (payer === own) return;
      Object.assign(payer, { managed: !payer.managed, autoPlaytest: false });
      await evaluate(`app.setUseQuorvexCredits(${payer.managed})`);
    },
    async playtest() {
      const { payer } = await openChat();
      payer.autoPlaytest = !payer.autoPlaytest;
      await evaluate('app.toggleAutoPlaytest()');
      expect(await evaluate('app.autoPlaytest')).toBe(payer.autoPlaytest);
    },
    async script() {
      const { payer } = await openChat();
      await evaluate("app.diffPreview.openScriptInStudio('ServerScriptService/Main')");
      expect(openedWith.at(-1), checked.join(' ')).toBe(payer.key);
    },
    /** A switch of the route that the account never hears of before the next start. */
    async cutOff() {
      const { site } = run.peers.faults;
      site.push({ route: 'PUT /edge/settings', effect: 'hang' });
      await steps.route?.();
      await steps.restart?.();
      site.length = 0;
    },
    async edge() {
      const { site } = run.peers.faults;
      if (site.length > 0) site.length = 0;
      else
        site.push(
          dice(2)
            ? { route: 'GET /edge/settings', effect: 'delay', ms: 500 }
            : { route: 'GET /edge/settings', effect: 'bad-gateway' },
        );
    },
    async restart() {
      await run.restart();
      await run.page.waitForFunction('app.activeChat');
      watchRequests();
      if (!keychain) await giveKey();
    },
  };
  const names = [...Object.keys(steps), 'click', 'open', 'prompt', 'open', 'prompt'];
  for (let step = 0; step < STEPS; step += 1) {
    const name = names[dice(names.length)] ?? '';
    checked.push(name);
    checkFrames();
    await steps[name]?.();
    checkFrames();
    const { payer } = await openChat();
    expect(await evaluate('app.useQuorvexCredits'), checked.join(' ')).toBe(payer.managed);
  }

  for (const { id, payer } of chats) {
    const other = payer === own ? team : own;
    expect(run.peers.commitOf(other.key, id), checked.join(' ')).toBeUndefined();
  }
  for (const { id, model } of chats) {
    await open(chatOf(id));
    expect(await evaluate('app.activeChat.model'), checked.join(' ')).toBe(model);
  }
  expect(foreignReports).toEqual([]);
  run.peers.faults.site.length = 0;
  for (const payer of [own, team]) {
    const { managed: useQuorvexCredits, autoPlaytest, key } = payer;
    await open(chats.find((chat) => chat.payer === payer));
    await evaluate('app.settings.loadFromEdge()');
    await vi.waitFor(async () => {
      const address = `${run.peers.services.prod.site}/edge/settings`;
      const answer = await fetch(address, { headers: { Authorization: `Bearer ${key}` } });
      expect(asRecord(await answer.json()).settingsValues, checked.join(' ')).toEqual({
        use_quorvex_credits: useQuorvexCredits,
        autoPlaytest,
      });
    });
    expect(await evaluate(`app.accounts.choicesOf('${key}')`)).toMatchObject({
      useQuorvexCredits,
      autoPlaytest,
    });
  }
});
