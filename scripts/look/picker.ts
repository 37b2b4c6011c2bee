import { setSignedIn } from '../../peers/shared/cli-stubs.ts';
import type { AppRun } from '../../test/app-kit.ts';
import type { FeatureLook } from '../look-feature.ts';

const row = (model: string) => `.composer-model-row[data-value="${model}"]`;

/** The states share a profile, so each says what it needs and ends with the picker open. */
async function choose(run: AppRun, route: 'credits' | 'subscription', provider: string, model: string) {
  await run.page.evaluate('localStorage.removeItem("quorvex_starred_models_v1")');
  await run.newChat();
  await run.click('#composer-model-trigger');
  await run.click(`[data-ai-mode="${route}"]`);
  await run.page.evaluate('app.refreshModelOptions()');
  await run.click(`.composer-dropdown-provider[data-provider="${provider}"]`);
  if (!(await run.page.$(`${row(model)}.is-selected`))) await run.click(row(model));
}

export const look: FeatureLook = {
  states: {
    async picker(run) {
      await choose(run, 'credits', 'codex', 'gpt-6.1-sol');
      await run.click(`${row('gpt-6.1-sol')} .composer-model-star`);
      for (const key of ['ArrowRight', 'End', 'ArrowLeft'] as const) await run.page.keyboard.press(key);
    },
    'picker-free-levels': (run) => choose(run, 'credits', 'codex', 'gpt-6-luna'),
    'picker-own': (run) => choose(run, 'subscription', 'claude', 'claude-sonnet-5-5'),
    async 'picker-starred'(run) {
      await choose(run, 'subscription', 'codex', 'gpt-6-astra');
      await run.click(`${row('gpt-6-astra')} .composer-model-star`);
      await run.click('.composer-effort-fast');
      await run.click('[data-provider="claude"]');
      await run.click(`${row('claude-opus-5-5[1m]')} .composer-model-star`);
      await run.click('[data-provider="__starred"]');
    },
    async 'picker-route-priority'(run) {
      await choose(run, 'credits', 'codex', 'gpt-6-astra');
      await run.click('.composer-effort-fast');
      await run.click('#composer-extras-trigger');
      await run.click('#composer-credit-priority-trigger');
    },
    async 'picker-fast-cost'(run) {
      await choose(run, 'credits', 'codex', 'gpt-6-astra');
      await run.click('#composer-extras-trigger');
      await run.page.hover('#composer-credits-fast-control');
    },
    async 'picker-subagent'(run) {
      await run.click('#btn-settings');
      await run.click('[data-settings-section="chat"]');
      await run.click('#codex-playtest-subagent-trigger');
    },
    'picker-no-models': {
      start: {},
      async show(run) {
        // On Quorvex Credits the application starts without asking for a CLI.
        await choose(run, 'credits', 'codex', 'gpt-6.1-sol');
        const viewport = run.page.viewport();
        await run.quit();
        for (const cli of ['claude', 'codex'] as const) await setSignedIn(run.userData, cli, false);
        await run.start();
        await run.page.setViewport(viewport);
        await run.newChat();
        await run.click('#composer-model-trigger');
        await run.click('[data-ai-mode="subscription"]');
        await run.waitForText('No models connected', '#composer-model-menu');
      },
    },
  },
};
