// What a slow laptop's processor does between a press and the next picture, beside the same press on an empty page.
import { compare, launchBrowser, median, startRun } from '../bench-kit.mjs';

/** The page's processor is slowed to a quarter. */
const SLOWDOWN = 4;
/**
 * In empty pages, so that they hold on any machine: where one takes 16 ms, people feel 100 after a press, and 200 in a
 * frame that they didn't ask for.
 */
const LIMITS = { press: 6, frame: 12 };
const WITHOUT_A_PRESS = new Set([
  'a reply of 30 KB arrives',
  'a turn of 300 steps ends',
  'load earlier messages',
]);

/** Runs in the page: chats as they are stored, and what arrives while one is open. */
const PREPARE = `(() => {
  const code = '\`\`\`lua\\n' + 'local best = math.max(stage, Progress.get(player)) -- the **best**\\n'.repeat(12) + '\`\`\`';
  const section = ['## Step', 'The **stage** is \`saved\`, but _every_ join resets the spawn. '.repeat(6), '- one\\n- two\\n- three',
    '| pad | stage |\\n|---|---|\\n| \`a\` | 1 |', code].join('\\n\\n');
  const reply = (id) => (id + '\\n\\n' + section + '\\n\\n').repeat(Math.ceil(30000 / section.length));
  let items = 0;
  const item = (fields) => ({ id: 'bench-' + ++items, timestamp: 1000000 + items * 1000, ...fields });
  const exchange = (content) => [item({ type: 'user', content: 'Next' }), item({ type: 'assistant', content })];
  const receive = (type, fields = {}) =>
    app.messageHandler.handle({ type, session_id: app.activeChat.id, ...fields });
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  const settled = async () => { for (let frame = 0; frame < 8; frame++) await painted(); };
  const open = async (timeline) => {
    await app.createNewChat();
    const { id } = app.activeChat;
    app.activeChat.timeline = timeline;
    app.messageRenderer.render();
    await settled();
    return id;
  };
  const startTurn = () => {
    app.addToTimeline({ type: 'user', content: 'Work' }, app.activeChat);
    app.startProcessingChat(app.activeChat.id);
    app.messageRenderer.render();
  };
  const endTurn = () => { if (app.store.isChatProcessing(app.activeChat.id)) receive('done'); };
  const click = (selector) => document.querySelector(selector).click();
  const diff = (length) => item({ type: 'diff', v: 2, sig: 'bench' + items, fileName: 'A.lua', path: 'game.A', scriptType: 'Script',
    content: JSON.stringify({ path: 'game.A', diff: Array.from({ length }, (_, line) =>
      ({ type: line % 3 ? 'context' : 'added', lineNum: line + 1, content: 'local best = math.max(stage, 1)' })) }) });
  const exchanges = (count, length = 200) => Array.from({ length: count }, (_, n) => exchange('Answer ' + n + ' is **saved**. '.repeat(length / 14))).flat();
  let round = 0;
  globalThis.bench = { painted, settled, moments: {
    'a reply of 30 KB arrives': { async before() { await open([]); startTurn(); }, press: () => receive('agent_text', { content: { text: reply(++round) } }), after: endTurn },
    'open a chat with such a reply': { async before() { this.id = await open(exchange(reply('a'))); await open([]); }, press() { app.setActiveChat(this.id); } },
    'a turn of 300 steps ends': { async before() {
      await open(exchanges(3)); startTurn();
      for (let step = 0; step < 300; step++) {
        receive('working_hint', { content: { label: 'Running command ' + step, detail: '', command: 'print(' + step + ')' } });
        if (step % 20 === 0) await painted();
      }
      receive('agent_text', { content: { text: 'Done.' } });
    }, press: () => receive('done') },
    'expand a diff of 2,000 lines': { async before() { await open([...exchanges(1), diff(2000), diff(3), diff(3), diff(3)]); }, press: () => click('.inline-diff.collapsed .inline-diff-toggle') },
    'open the settings over a long reply': { async before() { await open(exchange(reply('b'))); }, press: () => click('#btn-settings'), after: () => click('#btn-cancel-settings') },
    'close the settings over a long reply': { async before() { await open(exchange(reply('b'))); click('#btn-settings'); }, press: () => click('#btn-cancel-settings') },
    'open a short chat': { async before() { this.id = await open(exchanges(12)); await open([]); }, press() { app.setActiveChat(this.id); } },
    'switch tabs': { async before() { await open(exchanges(12)); await open(exchanges(12)); }, press: () => click('.tab:has(+ .active)') },
    'load earlier messages': { async before() { await open(exchanges(200)); }, press: () => { document.querySelector('#chat-messages-scroll').scrollTop = 0; } },
    'type while a turn streams': { async before() { await open(exchanges(12)); startTurn(); }, press() {
      const input = document.querySelector('#input-message'); input.focus(); document.execCommand('insertText', false, 'a');
      receive('working_hint', { content: { label: 'Running command', detail: '', command: 'print(1)' } });
      receive('agent_text', { content: { text: 'A note on **this**.' } });
    }, after: endTurn },
  } };
})()`;

/** For comparison, a press on a page that holds nothing else. */
const PREPARE_EMPTY_PAGE = `globalThis.bench = {
  painted: () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))),
  moments: { 'a press': { before() {}, press: () => document.body.append('A word. ') } },
}`;

/**
 * Gives a function that plays a moment and says for how long the page's processor was busy with it. Only its own time
 * counts, not what else runs on the machine.
 * @param {import('puppeteer-core').Page} page
 * @param {string} preparation
 */
async function prepareMoments(page, preparation) {
  const session = await page.createCDPSession();
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const busyTime = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN);
  };
  await page.evaluate(preparation);
  return async (/** @type {string} */ name) => {
    const moment = `bench.moments[${JSON.stringify(name)}]`;
    await page.evaluate(`(async () => { await ${moment}.before(); await bench.painted(); })()`);
    await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
    const started = await busyTime();
    // The picture is awaited from before the press: what the page does once it is shown is no part of the wait.
    await page.evaluate(`(async () => { const shown = bench.painted(); ${moment}.press(); await shown; })()`);
    const time = (await busyTime()) - started;
    await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
    await page.evaluate(`(async () => { await bench.painted(); await ${moment}.after?.(); })()`);
    return time;
  };
}

/** @returns {Promise<import('../bench-kit.mjs').Row[]>} */
export async function bench() {
  const run = await startRun();
  const browser = await launchBrowser();
  try {
    const timeEmptyPage = await prepareMoments(await browser.newPage(), PREPARE_EMPTY_PAGE);
    const timeOurs = await prepareMoments(run.page, PREPARE);
    const names = /** @type {string[]} */ (await run.page.evaluate('Object.keys(bench.moments)'));
    const times = [];
    for (const name of names) {
      const measurements = { ours: () => timeOurs(name), empty: () => timeEmptyPage('a press') };
      times.push({ name, ...(await compare(measurements)) });
    }
    // So short a time varies much, and it is the same press each time.
    const empty = median(times.map((time) => time.empty));
    return times.map(({ name, ours }) => {
      const limit = empty * LIMITS[WITHOUT_A_PRESS.has(name) ? 'frame' : 'press'];
      return { name, ours, other: 'empty page', theirs: empty, limit };
    });
  } finally {
    await browser.close();
    await run.close();
  }
}
