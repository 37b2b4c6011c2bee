/** How much the page's processor has to do, which decides on a school laptop whether the application feels quick. */
import { expect, test } from 'vitest';
import { waitUntilStill } from './accessibility.ts';
import { type AppRun, shareRun } from './app-kit.ts';
import { watchWork } from './page-work.ts';

const EXCHANGES = 40;

let run: AppRun;

async function openChat(exchanges = EXCHANGES, end = ''): Promise<void> {
  await run.newChat();
  await run.page.evaluate(`{
    const exchange = (_, index) => ['user', 'assistant'].map((type) => ({
      id: type + index, type, timestamp: 1000000 + index, content: 'The stage is **saved** ' + index,
    }));
    app.activeChat.timeline = Array.from({ length: ${exchanges} }, exchange).flat();
    app.activeChat.timeline.at(-1).content += ${JSON.stringify(end)};
    app.messageRenderer.render();
  }`);
  await run.waitForText(`saved ${exchanges - 1}`);
}

shareRun({}, (fresh) => {
  run = fresh;
});

test.each([
  ['a new row', 'app.showApiKeyReminder()'],
  [
    'a draft that gets higher',
    `document.querySelector('#input-message').focus(); document.execCommand('insertText', false, '\\n\\n')`,
  ],
])('%s leaves the styles of the chat alone', async (_, script) => {
  await openChat();
  await waitUntilStill(run.page);
  const { restyled } = await watchWork(run.page, script);
  expect(restyled).toBeLessThan(EXCHANGES);
});

test('the pointer leaves the styles of a text alone that it passes', async () => {
  const LINES = 500;
  await run.newChat();
  await run.page.evaluate(`{
    const content = '- one **line**\\n'.repeat(${LINES});
    app.activeChat.timeline = [{ id: 'long', type: 'assistant', timestamp: 1000000, content }];
    app.messageRenderer.render();
  }`);
  await run.waitForText('one line');
  await run.hover('#btn-settings');
  const { restyled } = await watchWork(run.page, () => run.page.hover('#chat-messages-scroll'));
  expect(await run.page.$('.message:hover')).not.toBeNull();
  expect(restyled).toBeLessThan(LINES);
});

test('a step of a running turn leaves the styles of the earlier ones alone', async () => {
  const STEPS = 100;
  await run.newChat();
  const step = (name: number) =>
    `app.messageHandler.handle({ type: 'working_hint', session_id: app.activeChat.id,
      content: { label: 'Running command ${name}', detail: '', command: 'print()' } });`;
  await run.page.evaluate(`app.addToTimeline({ type: 'user', content: 'Work' }, app.activeChat);
    app.startProcessingChat(app.activeChat.id);
    app.messageRenderer.render();
    ${Array.from({ length: STEPS }, (_, index) => step(index)).join('')}`);
  await run.waitForText(`command ${STEPS - 1}`);
  await waitUntilStill(run.page);
  const { restyled } = await watchWork(run.page, step(STEPS));
  await run.page.evaluate(`app.messageHandler.handle({ type: 'done', session_id: app.activeChat.id })`);
  expect(restyled).toBeLessThan(STEPS);
});

test('a new reply has no earlier message painted anew', async () => {
  await openChat();
  await waitUntilStill(run.page);
  const { painted } = await watchWork(run.page, `app.addAgentTextMessage('Done.', app.activeChat)`);
  expect(painted).toBeLessThan(EXCHANGES / 2);
});

test('the ring slides only as far as anybody sees: each frame of it draws the page', async () => {
  await run.newChat();
  const slides = (tokens: number) =>
    run.page.evaluate(`{
      app.updateChatContextUsage(app.activeChat, { provider: 'claude', used_tokens: ${tokens}, max_tokens: 200000 });
      document.querySelector('#composer-context-ring-progress').getAnimations().length;
    }`);
  expect(await slides(1000)).toBe(0);
  expect(await slides(1500)).toBe(0);
  expect(await slides(50_000)).toBe(1);
});

test('the settings show before they ask anybody for what their later sections hold', async () => {
  const asked = (await run.page.evaluate(`(async () => {
    const { fetch } = window;
    const asked = [];
    window.fetch = (...request) => {
      asked.push(String(request[0]));
      return fetch(...request);
    };
    document.querySelector('#btn-settings').click();
    await new Promise(requestAnimationFrame);
    window.fetch = fetch;
    return asked;
  })()`)) as string[];
  // A chat may be saved at the same moment.
  expect(asked.filter((address) => /\/(setup|api)\//.test(address))).toEqual([]);
  await run.click('#btn-cancel-settings');
});

test('what follows above the view of a long reply is laid out once for each picture', async () => {
  await openChat();
  const { forcedLayouts } = await watchWork(
    run.page,
    `const code = '\`\`\`lua\\n' + 'local stage = 1 -- of all stages\\n'.repeat(20) + '\`\`\`\\n\\n';
    app.addAgentTextMessage(('The stage is saved.\\n\\n' + code).repeat(150), app.activeChat);
    while (document.querySelector('.message-content > .hidden')) await new Promise(requestAnimationFrame)`,
  );
  expect(forcedLayouts).toContain('scrollToEnd');
  expect(forcedLayouts).not.toContain('changeAboveEnd');
});

test('another tab opens with one layout for its chat, coloured code included, and one for the strip of tabs', async () => {
  // Of a longer chat, what stands above the view would follow within the time that is watched.
  await openChat(4, '\n\n```lua\nlocal stage = 1\n```');
  const chatId = await run.page.evaluate('app.activeChat.id');
  await openChat();
  await waitUntilStill(run.page);
  const tab = `.tab[data-chat-id="${chatId}"]`;
  const { forcedLayouts } = await watchWork(run.page, `document.querySelector('${tab}').click()`);
  expect(forcedLayouts).toEqual(['scrollToEnd', 'render']);
});

test.each(['.tab', '.chat-item'])(
  '%s opens without taking the keyboard from the composer',
  async (control) => {
    const { page } = run;
    await openChat();
    const id = await page.evaluate('app.activeChat.id');
    await openChat();
    await run.click('#input-message');
    const counter = await page.evaluateHandle(() => {
      const counted = { moves: 0 };
      document.addEventListener('focusin', () => counted.moves++);
      return counted;
    });
    await run.click(`${control}[data-chat-id="${id}"]`);
    expect(await page.evaluate('app.activeChat.id')).toBe(id);
    expect(await counter.evaluate(({ moves }) => moves)).toBe(0);
    expect(await page.evaluate('document.activeElement.id')).toBe('input-message');
  },
);

/** Listeners that the page's scripts have added and nobody has removed, rubbish aside. */
async function countListeners(): Promise<number> {
  const session = await run.page.createCDPSession();
  await session.send('HeapProfiler.collectGarbage');
  const { jsEventListeners } = await session.send('Memory.getDOMCounters');
  await session.detach();
  return jsEventListeners;
}

test.each([
  ['a deleted chat', 'await app.chatManager.delete(app.chatManager.create().id, "default")'],
  ['the closed settings', 'app.openSettings(); app.closeSettings()'],
  [
    'the menu of a project',
    'app.projectManager.showMenu("default", { left: 9, bottom: 9 }); document.body.click()',
  ],
])('%s: no listener is left behind', async (_, act) => {
  const ROUNDS = 20;
  // The chat that comes up in place of a deleted one.
  await openChat(4);
  const repeat = () =>
    run.page.evaluate(`(async () => {
      for (let round = 0; round < ${ROUNDS}; round++) {
        ${act};
        await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      }
    })()`);
  await repeat();
  const before = await countListeners();
  await repeat();
  expect((await countListeners()) - before).toBeLessThan(ROUNDS);
});
