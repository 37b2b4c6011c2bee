// How long a slow laptop takes from a press to the next picture, beside a press on an empty page.
import { setTimeout as delay } from 'node:timers/promises';
import { compare, launchBrowser, median, startRun } from '../bench-kit.mjs';

/** The page's processor is slowed to a quarter. */
const SLOWDOWN = 4;
/**
 * In empty pages, so that they hold on any machine: where one takes 24 ms, people feel 100 after a press, and 200 in a
 * frame that they didn't ask for. The same press may take a quarter longer in the next run, so there is room for that.
 */
const LIMITS = { press: (1.3 * 100) / 24, frame: 200 / 24 };
/** The pointer rests before it presses, as a hand does: what opens below it in the meantime is part of the page. */
const REST_MS = 700;

/** Runs in the page: until the next picture is shown. */
const PAINTED = '() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))';

/**
 * Runs in the page: chats as they are stored, and what arrives while one is open. A moment is a click on its `target` or
 * a press of its `key`, and what `happens` at the same time or without either.
 */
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
  const painted = ${PAINTED};
  // What stands in the page has long been saved, as a rule.
  const settled = async () => {
    await app.projectManager.syncManager.flushLocalSave();
    for (let frame = 0; frame < 8; frame++) await painted();
  };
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
  const row = (id) => '.chat-item[data-chat-id="' + id + '"]';
  const diff = (length) => item({ type: 'diff', v: 2, sig: 'bench' + items, fileName: 'A.lua', path: 'game.A', scriptType: 'Script',
    content: JSON.stringify({ path: 'game.A', diff: Array.from({ length }, (_, line) =>
      ({ type: line % 3 ? 'context' : 'added', lineNum: line + 1, content: 'local best = math.max(stage, 1)' })) }) });
  const exchanges = (count, length = 200) => Array.from({ length: count }, (_, n) => exchange('Answer ' + n + ' is **saved**. '.repeat(length / 14))).flat();
  let round = 0;
  globalThis.bench = { painted, settled, moments: {
    'a reply of 30 KB arrives': { async before() { await open([]); startTurn(); }, happens: () => receive('agent_text', { content: { text: reply(++round) } }), after: endTurn },
    'open a chat with such a reply': { async before() { this.id = await open(exchange(reply('a'))); await open([]); }, get target() { return row(this.id); } },
    'a turn of 300 steps ends': { async before() {
      await open(exchanges(3)); startTurn();
      for (let step = 0; step < 300; step++) {
        receive('working_hint', { content: { label: 'Running command ' + step, detail: '', command: 'print(' + step + ')' } });
        if (step % 20 === 0) await painted();
      }
      receive('agent_text', { content: { text: 'Done.' } });
    }, happens: () => receive('done') },
    'expand a diff of 2,000 lines': { async before() { await open([...exchanges(1), diff(2000), diff(3), diff(3), diff(3)]); }, target: '.inline-diff.collapsed .inline-diff-toggle' },
    'open the settings over a long reply': { async before() { await open(exchange(reply('b'))); }, target: '#btn-settings', after: () => click('#btn-cancel-settings') },
    'close the settings over a long reply': { async before() { await open(exchange(reply('b'))); click('#btn-settings'); }, target: '#btn-cancel-settings' },
    'open a short chat': { async before() { this.id = await open(exchanges(12)); await open([]); }, get target() { return row(this.id); } },
    'switch tabs': { async before() { await open(exchanges(12)); await open(exchanges(12)); }, target: '.tab:has(+ .active)' },
    'load earlier messages': { async before() { await open(exchanges(200)); }, happens: () => { document.querySelector('#chat-messages-scroll').scrollTop = 0; } },
    'type while a turn streams': { async before() { await open(exchanges(12)); startTurn(); document.querySelector('#input-message').focus(); }, key: 'a', happens() {
      receive('working_hint', { content: { label: 'Running command', detail: '', command: 'print(1)' } });
      receive('agent_text', { content: { text: 'A note on **this**.' } });
    }, after: endTurn },
  } };
})()`;

/** For comparison, a press on a page that holds nothing else. */
const PREPARE_EMPTY_PAGE = `globalThis.bench = { painted: ${PAINTED}, moments: {
  'a press': { before() { document.body.onclick = () => document.body.append('A word. '); }, target: 'body' },
} }`;

/** Runs in the page: times a moment from the press, which may still have to come, to the picture after it. */
const WATCH = `(moment) => {
  const next = (type) => new Promise((resolve) => addEventListener(type, resolve, { capture: true, once: true }));
  const [pressed, released] = moment.target ? [next('pointerdown'), next('click')]
    : moment.key ? [next('keydown')] : [{ timeStamp: performance.now() }];
  const time = async () => {
    await (released ?? pressed);
    const shown = bench.painted();
    moment.happens?.();
    await shown;
    return performance.now() - (await pressed).timeStamp;
  };
  bench.time = time();
}`;

/**
 * Gives a function that plays a moment and says for how long the user waits.
 * @param {import('puppeteer-core').Page} page
 * @param {string} preparation
 */
async function prepareMoments(page, preparation) {
  const session = await page.createCDPSession();
  const slowDown = (/** @type {number} */ rate) => session.send('Emulation.setCPUThrottlingRate', { rate });
  await page.evaluate(preparation);
  return async (/** @type {string} */ name) => {
    const moment = `bench.moments[${JSON.stringify(name)}]`;
    await page.evaluate(`(async () => { await ${moment}.before(); await bench.painted(); })()`);
    const { target, key } = /** @type {{ target?: string, key?: import('puppeteer-core').KeyInput }} */ (
      await page.evaluate(`({ target: ${moment}.target, key: ${moment}.key })`)
    );
    if (target) {
      await page.hover(target);
      await delay(REST_MS);
    }
    await slowDown(SLOWDOWN);
    await page.evaluate(`(${WATCH})(${moment})`);
    if (target) {
      await page.mouse.down();
      await page.mouse.up();
    } else if (key) {
      await page.keyboard.press(key);
    }
    const time = Number(await page.evaluate('bench.time'));
    await slowDown(1);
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
    const moments = /** @type {[name: string, isPress: boolean][]} */ (
      await run.page.evaluate(
        'Object.entries(bench.moments).map(([name, { target, key }]) => [name, Boolean(target || key)])',
      )
    );
    const times = [];
    for (const [name, isPress] of moments) {
      const measurements = { ours: () => timeOurs(name), empty: () => timeEmptyPage('a press') };
      times.push({ name, isPress, ...(await compare(measurements)) });
    }
    // So short a time varies much, and it is the same press each time.
    const empty = median(times.map((time) => time.empty));
    return times.map(({ name, isPress, ours }) => {
      const limit = empty * (isPress ? LIMITS.press : LIMITS.frame);
      return { name, ours, other: 'empty page', theirs: empty, limit };
    });
  } finally {
    await browser.close();
    await run.close();
  }
}
