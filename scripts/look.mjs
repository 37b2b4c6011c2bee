// `npm run look [state …]`: pictures of the main screens in `look/`, for whoever changes how things look.
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { LOOK_TURNS } from './look-turns.mjs';
import { setUpOrExit } from './setup.mjs';

const FOLDER = resolve(import.meta.dirname, '..', 'look');
const WINDOW = { width: 1200, height: 800 };
const SMALLEST_WINDOW = { width: 800, height: 600 };

/** @typedef {import('puppeteer-core').Page} Page */

/** Sends a prompt in a new chat. @param {Page} page @param {string} prompt */
async function ask(page, prompt) {
  await page.click('#btn-new-chat');
  await page.type('#input-message', prompt);
  await page.keyboard.press('Enter');
}

/** @param {Page} page @param {string} title the send button's, which tells whether a turn runs */
const waitForSendButton = (page, title) =>
  page.waitForFunction(`document.getElementById('btn-send').title === ${JSON.stringify(title)}`);

/** @param {Page} page */
async function showConversation(page) {
  await ask(page, 'Add a coin counter above the lanterns');
  await waitForSendButton(page, 'Send message');
}

/** A turn in the middle of its work. @param {Page} page */
async function showRunningTurn(page) {
  await ask(page, 'Stage 7 has to remember its checkpoint');
  await page.waitForFunction(`document.getElementById('messages').innerText.includes('GemBurst')`);
}

/** Everything that has no end, with the finished work open. @param {Page} page */
async function showLongTexts(page) {
  await ask(page, 'Use the longest names that anyone has ever given to a script');
  await waitForSendButton(page, 'Send message');
  await page.click('.turn-work-header');
}

/** @param {Page} page */
async function showError(page) {
  await ask(page, 'Try something that fails');
  await page.waitForSelector('.error-card');
}

/** A window that lets a colourful desktop through. @param {Page} page */
async function showBackdrop(page) {
  await showConversation(page);
  await page.evaluate(`
    document.documentElement.style.background = 'linear-gradient(160deg, #3a6ab5, #b5523a 55%, #3d6a2a)';
    document.body.classList.add('has-backdrop');
  `);
}

/** @param {Page} page */
async function showAppearance(page) {
  await page.click('#btn-settings');
  await page.click('[data-settings-section="appearance"]');
}

/**
 * Each state starts from the freshly loaded page; `show` brings it about.
 * @type {Record<string, { size?: typeof WINDOW, show?(page: Page): Promise<unknown> }>}
 */
const STATES = {
  start: {},
  'new-chat': { show: (page) => page.click('#btn-new-chat') },
  conversation: { show: showConversation },
  'conversation-small': { size: SMALLEST_WINDOW, show: showConversation },
  turn: { show: showRunningTurn },
  'turn-small': { size: SMALLEST_WINDOW, show: showRunningTurn },
  'long-texts': { show: showLongTexts },
  'long-texts-small': { size: SMALLEST_WINDOW, show: showLongTexts },
  error: { show: showError },
  backdrop: { show: showBackdrop },
  settings: { show: (page) => page.click('#btn-settings') },
  'settings-appearance': { show: showAppearance },
  'settings-small': { size: SMALLEST_WINDOW, show: (page) => page.click('#btn-settings') },
  'connection-error': { show: (page) => page.evaluate('app.wsManager.showErrorModal()') },
  'delete-folder': { show: (page) => page.evaluate('app.showDeleteProjectModal("p", "Lanternfall")') },
};

setUpOrExit();
const { build } = await import('./build.mjs');
const { loadModule } = await import('./load-module.mjs');
const { problems } = await build();
for (const problem of problems) console.error(problem);

/** @type {typeof import('../test/application.ts')} */
const { startApplication } = await loadModule('test/application.ts');
/** @type {typeof import('../peers/start.ts')} */
const { startPeers } = createRequire(import.meta.url)('../build/peers/start.cjs');

const wanted = process.argv.slice(2);
const userData = await mkdtemp(join(tmpdir(), 'quorvex-look-'));
const switches = join(userData, 'switches.json');
await writeFile(switches, JSON.stringify({ turns: LOOK_TURNS }));
const peers = await startPeers({ userData });
const application = startApplication({
  userData,
  services: peers.services,
  env: { QUORVEX_DEV_ACCOUNT_KEY: peers.accountKey, QUORVEX_HELPER_SWITCHES: switches },
});
const page = await application.page();
// Nothing is caught halfway.
await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
await mkdir(FOLDER, { recursive: true });

for (const [name, { size = WINDOW, show }] of Object.entries(STATES)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue;
  await page.setViewport(size);
  await page.reload();
  try {
    await page.waitForFunction('globalThis.app?.wsManager.state === "open"');
    await show?.(page);
    await page.evaluate(
      // Those that follow a scroll position never end.
      'Promise.allSettled(document.getAnimations().map((a) => a.timeline === document.timeline && a.finished))',
    );
    await page.screenshot({ path: join(FOLDER, `${name}.png`) });
    console.log(`look/${name}.png`);
  } catch (error) {
    console.error(`${name}: ${error instanceof Error ? error.message : error}`);
    process.exitCode = 1;
  }
}

application.host.kill('SIGTERM');
await application.ended;
await peers.close();
await rm(userData, { recursive: true, force: true });
