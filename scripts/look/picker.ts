/*
 * Opens the model picker on various routes, providers and models, in free, fast, starred and empty
 * forms. Nearly every state goes through choose, which clears the stars, opens a new chat and
 * selects the model, and then makes its own few clicks. Since most states share a profile, a
 * selection or mode may be left from before; the helpers look at the page before they click.
 * States that change the account, the logins or a level have their own start.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setSignedIn } from '../../peers/shared/cli-stubs.ts';
import type { AppRun } from '../../test/app-kit.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * The value stands in quotes because a model name may have brackets, as in claude-opus-5-5[1m],
 * which would otherwise break the selector.
 */
const row = (model: string) => `.composer-model-row[data-value="${model}"]`;

/** The states share a profile, so each says what it needs and ends with the picker open. */
async function choose(run: AppRun, route: 'credits' | 'subscription', provider: string, model: string) {
  // Stars live in local storage and would last from one state to the next.
  await run.page.evaluate('localStorage.removeItem("quorvex_starred_models_v1")');
  await run.newChat();
  await run.click('#composer-model-trigger');
  await run.click(`[data-ai-mode="${route}"]`);
  // The options are drawn again after the route is chosen and before a provider is picked, so the
  // rows clicked below belong to that route.
  await run.page.evaluate('app.refreshModelOptions()');
  await run.click(`.composer-dropdown-provider[data-provider="${provider}"]`);
  // The row is left alone if the model is selected already, which happens when an earlier state
  // chose the same one.
  if (!(await run.page.$(`${row(model)}.is-selected`))) await run.click(row(model));
}

/**
 * The control is a toggle, so it is clicked only while it reads as not pressed; a blind click
 * would turn the mode off after a state that had turned it on. Where there is no such control,
 * nothing happens.
 */
async function turnOnFastMode(run: AppRun): Promise<void> {
  if (await run.page.$('.composer-effort-fast[aria-pressed="false"]'))
    await run.click('.composer-effort-fast');
}

export const look: FeatureLook = {
  states: {
    async picker(run) {
      await choose(run, 'credits', 'codex', 'gpt-6.1-sol');
      await run.click(`${row('gpt-6.1-sol')} .composer-model-star`);
      // "as const" keeps the literal names, as press takes only known keys and not just any
      // string.
      for (const key of ['ArrowRight', 'End', 'ArrowLeft'] as const) await run.page.keyboard.press(key);
    },
    'picker-free-levels': (run) => choose(run, 'credits', 'codex', 'gpt-6-luna'),
    'picker-paid-level': {
      start: {},
      async show(run) {
        await choose(run, 'credits', 'codex', 'gpt-6-luna');
        await run.page.focus('.composer-effort-slider');
        // End moves the focused slider to its highest level. The hover comes after that, so the
        // wide tooltip tells of the raised level.
        await run.page.keyboard.press('End');
        await run.page.hover(row('gpt-6-luna'));
        await run.page.waitForSelector('#composer-tooltip.is-visible.is-wide');
      },
    },
    async 'picker-no-matches'(run) {
      await choose(run, 'credits', 'codex', 'gpt-6.1-sol');
      await run.page.type('.composer-model-picker-search-input', 'lantern');
    },
    async 'picker-no-stars'(run) {
      await choose(run, 'credits', 'codex', 'gpt-6.1-sol');
      // The list is empty here because choose has just removed the stars.
      await run.click('[data-provider="__starred"]');
    },
    'picker-free-account': {
      start: {
        switches: {
          faults: [
            {
              route: 'GET /setup/codex-account/status',
              effect: 'fields',
              set: { account_plan: 'Free', account_plan_raw: 'free' },
            },
          ],
        },
      },
      async show(run) {
        // The fault changes what later status requests answer, while this call tells the page at
        // once, so the plan is known before the picker opens.
        await run.page.evaluate('app.updateCodexAccountPlanFromStatus({ accountPlanRaw: "free" })');
        await choose(run, 'subscription', 'codex', 'gpt-5.6-terra');
        await run.page.waitForSelector('#composer-model-menu .composer-dropdown-note');
      },
    },
    'picker-own': (run) => choose(run, 'subscription', 'claude', 'claude-sonnet-5-5'),
    async 'picker-starred'(run) {
      await choose(run, 'subscription', 'codex', 'gpt-6-astra');
      // Two models of two providers are starred, one here and one after the switch to Claude, so
      // the last click shows a list that mixes both.
      await run.click(`${row('gpt-6-astra')} .composer-model-star`);
      // Done while the Codex model is still the one on show, before the click on the other
      // provider.
      await turnOnFastMode(run);
      await run.click('[data-provider="claude"]');
      await run.click(`${row('claude-opus-5-5[1m]')} .composer-model-star`);
      await run.click('[data-provider="__starred"]');
    },
    async 'picker-route-priority'(run) {
      await choose(run, 'credits', 'codex', 'gpt-6-astra');
      await turnOnFastMode(run);
      await run.click('#composer-extras-trigger');
      await run.click('#composer-credit-priority-trigger');
    },
    async 'picker-fast-cost'(run) {
      await choose(run, 'credits', 'codex', 'gpt-6-astra');
      await run.click('#composer-extras-trigger');
      await run.page.hover('#composer-credits-fast-control');
    },
    async 'picker-own-fast'(run) {
      await choose(run, 'subscription', 'codex', 'gpt-6-astra');
      await turnOnFastMode(run);
      await run.click('#composer-extras-trigger');
    },
    async 'picker-subagent'(run) {
      await run.click('#btn-settings');
      await run.click('[data-settings-section="chat"]');
      await run.click('#codex-playtest-subagent-trigger');
    },
    'picker-no-models': {
      start: {},
      async show(run) {
        // On Quorvex Credits the application starts without a login of a CLI.
        await choose(run, 'credits', 'codex', 'gpt-6.1-sol');
        const viewport = run.page.viewport();
        // The logins are changed while the app is down, so the next start finds neither CLI signed
        // in. The route chosen above is kept in the profile and lets that start get through.
        await run.quit();
        for (const cli of ['claude', 'codex'] as const) await setSignedIn(run.userData, cli, false);
        // A sign-in that was tested counts for weeks, and this run may have tested one.
        await rm(join(run.userData, 'claude', 'managed-auth-verified.json'), { force: true });
        await run.start();
        // The start brings a new page, which needs the size noted before the quit.
        await run.page.setViewport(viewport);
        await run.newChat();
        await run.click('#composer-model-trigger');
        await run.click('[data-ai-mode="subscription"]');
        await run.waitForText('No models connected', '#composer-model-menu');
      },
    },
  },
};
