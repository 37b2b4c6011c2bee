/** axe-core on a quick choice of the states of `npm run look`, which checks them all. */
import { beforeEach, expect, test } from 'vitest';
import { look as cards } from '../scripts/look/cards.ts';
import { look as chats } from '../scripts/look/chats.ts';
import { look as composer } from '../scripts/look/composer.ts';
import { look as errorCards } from '../scripts/look/error-cards.ts';
import { look as link } from '../scripts/look/link.ts';
import { look as mcp } from '../scripts/look/mcp.ts';
import { look as picker } from '../scripts/look/picker.ts';
import { look as plan } from '../scripts/look/plan.ts';
import { look as settings } from '../scripts/look/settings.ts';
import { look as setup } from '../scripts/look/setup.ts';
import { look as skills } from '../scripts/look/skills.ts';
import { look as timeline } from '../scripts/look/timeline.ts';
import type { FeatureLook } from '../scripts/look-feature.ts';
import { findBarriers, waitUntilStill } from './accessibility.ts';
import { type AppRun, shareRun } from './app-kit.ts';
import { reloadWithAnswers } from './host-steps.ts';

const STATES: [string, FeatureLook][] = [
  ['project-menu', chats],
  ['folder-key', chats],
  ['connection-retrying', link],
  ['composer-queue', composer],
  ['picker', picker],
  ['picker-route-priority', picker],
  ['long-texts', timeline],
  ['playtest-done', cards],
  ['plan-wizard', plan],
  ['errors-claude', errorCards],
  ['settings-appearance', settings],
  ['mcp-preset', mcp],
  ['skills-new', skills],
  ['skills-update-busy', skills],
  ['setup-install', setup],
];

/** What moves for ever, although the user has asked for less motion. */
const ENDLESS_MOTION = `document.getAnimations()
  .filter((animation) => animation.effect.getTiming().iterations === Infinity)
  .map(({ animationName, effect }) => [animationName, effect.target.className].join(' of '))`;

let run: AppRun;

shareRun({}, async (fresh) => {
  run = fresh;
  await run.page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
});
// More has to scroll in the small window.
beforeEach(() => run.page.setViewport({ width: 800, height: 600 }));

test.each(STATES)('nothing serious on %s, nor endless motion', async (name, { start, states }) => {
  const state = states[name];
  const show = typeof state === 'function' ? state : state?.show;
  if (!show) throw new Error(`There is no state "${name}"`);
  await run.setSwitches({ ...start?.switches, pace: 0 });
  await run.reload();
  await show(run);
  expect(await findBarriers(run.page)).toEqual([]);
  expect(await run.page.evaluate(ENDLESS_MOTION)).toEqual([]);
});

test("on macOS the way back to the sidebar doesn't lie under the system's buttons", async () => {
  const endOfSystemButtons = 72;
  await reloadWithAnswers(run, { getPlatform: 'darwin' });
  await run.click('.platform-darwin #btn-collapse-sidebar');
  await waitUntilStill(run.page);
  const left = await run.page.$eval('#btn-expand-sidebar', (button) => button.getBoundingClientRect().left);
  await run.click('#btn-expand-sidebar');
  expect(left).toBeGreaterThan(endOfSystemButtons);
});

test('a button without a name is found', async () => {
  await run.page.$eval('#btn-new-chat', (button) => {
    button.removeAttribute('title');
    button.replaceChildren();
  });
  expect(await findBarriers(run.page)).toEqual([expect.stringContaining('button-name at #btn-new-chat')]);
});
