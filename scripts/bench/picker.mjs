/*
 * Measures how long the page's script is busy when the model picker opens and when another model
 * is picked, first in a new chat and then in one of 10,000 items. Both passes run the same in-page
 * script in one application run, so the chat's length is what differs between them. Each time ends
 * when `click()` returns, so painting after it isn't counted.
 */
import { startRun } from '../bench-kit.mjs';

const FRAME_MS = 16;

/** Runs in the page: the medians of opening the picker and of picking another model, forced layout included. */
const MEASURE = `(async () => {
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  const time = async (selector) => {
    await painted();
    const element = document.querySelector(selector);
    const started = performance.now();
    element.click();
    return performance.now() - started;
  };
  // The rows that take most drawing: those with cost marks.
  app.setUseQuorvexCredits(true);
  app.selectModel('codex', 'gpt-6.1-sol');
  const [opening, picking] = [[], []];
  for (let round = 0; round < 21; round += 1) {
    opening.push(await time('#composer-model-trigger'));
    picking.push(await time('.composer-model-row:not(.is-selected)'));
    app.closeComposerDropdowns();
  }
  return [opening, picking].map((times) => times.toSorted((a, b) => a - b)[10]);
})()`;

/** Filled out of sight, so that it opens as a stored chat does. */
const OPEN_LONG_CHAT = `(async () => {
  const chat = app.activeChat;
  chat.timeline = Array.from({ length: 10000 }, (_, index) => ({
    id: 'item-' + index,
    timestamp: 1000000 + index * 1000,
    type: index % 2 ? 'assistant' : 'user',
    content: 'The stage is **saved**, but every join resets spawn ' + index,
  }));
  await app.createNewChat();
  await app.setActiveChat(chat.id, 'default');
})()`;

/** @returns {Promise<import('../bench-kit.mjs').Row[]>} */
export async function bench() {
  const run = await startRun();
  // Each call selects the same model before its 21 rounds, so the picks of the first pass don't
  // carry over into the second.
  const measure = async () => /** @type {[number, number]} */ (await run.page.evaluate(MEASURE));
  try {
    await run.newChat();
    await run.page.waitForSelector('#input-message:focus');
    const empty = await measure();
    await run.page.evaluate(OPEN_LONG_CHAT);
    // Items count from 0, so 9999 is the last: measuring waits until the end of the long chat
    // shows.
    await run.waitForText('spawn 9999');
    const long = await measure();
    // Index 0 is the median for opening, 1 for picking.
    return [
      { name: 'open the picker', ours: empty[0] },
      { name: 'open the picker over 10,000 items', ours: long[0] },
      { name: 'pick a model', ours: empty[1] },
      { name: 'pick a model over 10,000 items', ours: long[1] },
    ].map((row) => ({ ...row, limit: FRAME_MS }));
  } finally {
    await run.close();
  }
}
