/*
 * Checks that what the agent shows as cards survives a restart unchanged, and that the render
 * style reaches both the helper's socket and the page's storage. The tests share one application,
 * whose run is handed over by `shareRun` and replaced after a failure. The first test reads the
 * cards from the live page, waits until the chat is on disk, restarts and compares a second
 * reading with the first. The second listens to outgoing frames while it changes settings, then
 * reloads and looks at what was stored.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';

let run: AppRun;

shareRun({ switches: { pace: 0 } }, (fresh) => {
  run = fresh;
});

const CARDS = '.playtest-panel, .render-gallery, .vfx-sheet';

/** Each card's words and the files of its pictures, all of which have loaded. */
async function readCards(): Promise<{ text: string; files: (string | null)[] }[]> {
  // The effect's sheet is the last card the test asks for, so once it is there the earlier ones
  // can be read too.
  await run.page.waitForSelector('.vfx-sheet');
  return run.page.evaluate(async (selector) => {
    for (const fold of document.querySelectorAll<HTMLElement>('.turn-work-header')) fold.click();
    const cards = [...document.querySelectorAll(selector)];
    const picturesOf = (card: Element) => [...card.querySelectorAll('img')];
    for (const picture of cards.flatMap(picturesOf)) {
      // A lazy picture out of view might never load. `decode` rejects for a broken one, which
      // fails the test.
      picture.loading = 'eager';
      await picture.decode();
    }
    return cards.map((card) => ({
      text: card.textContent,
      files: picturesOf(card).map(({ src }) => new URL(src).searchParams.get('path')),
    }));
  }, CARDS);
}

test("the agent's playtest, renders and effect come back the same after a restart", async () => {
  await run.newChat();
  for (const [prompt, card] of [
    ['Playtest the course', '.playtest-panel'],
    ['Render icons', '.render-gallery'],
    ['Make a burst effect', '.vfx-sheet'],
  ] as const) {
    await run.send(prompt);
    await run.page.waitForSelector(card);
    // Waiting for the card first matters: the button also says that the turn is over just before
    // it begins.
    await run.waitForTurn('over');
  }
  const cards = await readCards();
  // `querySelectorAll` answers in document order, so the counts follow the prompts: playtest,
  // renders, effect.
  expect(cards.map(({ files }) => files.length)).toEqual([3, 3, 8]);
  expect(cards[0]?.text).toMatch(/Playtest complete.*The course works/);
  expect(cards[1]?.text).toMatch(/3 images · 2 uploaded.*Open folder.*Upload failed/);

  const file = join(
    run.userData,
    `projects/default/chats/${await run.page.evaluate('app.activeChat.id')}.json`,
  );
  // Quitting before the last turn is on disk would lose it. The read is retried while the file is
  // absent or older.
  await vi.waitFor(async () => expect(await readFile(file, 'utf8')).toContain('The burst lasts'));
  await run.restart();
  await run.page.waitForSelector('.vfx-sheet');
  // Each poll that finds a loader clicks it and answers false, so this ends only when all earlier
  // parts of the chat are shown.
  await run.page.waitForFunction(() => {
    const loader = document.querySelector<HTMLElement>('.timeline-chunk-loader');
    loader?.click();
    return !loader;
  });
  expect(await readCards()).toEqual(cards);
});

test('the render style is saved and sent at each change, and a preset clears what differed', async () => {
  // Keeps the last style that was sent; frames without one leave it alone. The wrapper is gone
  // after the reload below.
  await run.page.evaluate(`{
    const send = app.wsManager.send.bind(app.wsManager);
    app.wsManager.send = (frame) => { globalThis.style = frame.render_style ?? globalThis.style; return send(frame); };
  }`);
  const sent = () => run.page.evaluate('style');
  async function choose(dropdown: string, label: string): Promise<void> {
    await run.click(`#render-style-${dropdown}-trigger`);
    await run.page.locator(`#render-style-${dropdown}-menu ::-p-text(${label})`).click();
  }
  const NOTE = '#render-style-customized-note';
  await run.click('#btn-settings');
  await run.click('[data-settings-section="renders"]');
  await run.click('label:has(#render-style-sparkles-checkbox)');
  expect(await sent()).toEqual({ style: 'standard', sparkles: false });
  await choose('preset', 'Standard');
  // Picking the preset that is already chosen still drops the override, here `sparkles: false`.
  expect(await sent()).toEqual({ style: 'standard' });
  await choose('preset', 'Clean');
  expect(await sent()).toEqual({ style: 'clean' });
  await run.page.waitForSelector(`${NOTE}.hidden`);
  await choose('lighting', 'Rim');
  await run.click('label:has(#render-style-glow-checkbox)');
  expect(await sent()).toEqual({ style: 'clean', lighting: 'rim', glow: true });

  await choose('lighting', 'Preset default');
  // Going back to the default leaves the key out of the frame, while storage keeps it as an empty
  // string.
  expect(await sent()).toEqual({ style: 'clean', glow: true });
  await choose('lighting', 'Rim');

  await run.reload();
  await run.click('#btn-settings');
  await run.click('[data-settings-section="renders"]');
  await run.waitForText('Rim', '#render-style-lighting-label');
  await run.click('#render-style-reset-button');
  await run.page.waitForSelector(`${NOTE}.hidden`);
  const stored = await run.page.evaluate('JSON.parse(localStorage.quorvex_render_style)');
  expect(stored).toMatchObject({ style: 'clean', lighting: '', glow: false });
});
