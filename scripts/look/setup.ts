/*
 * Brings the setup screens of the page, one named state at a time, to a point where they can be
 * looked at. A state gives the helper its faults first, then calls a method of `app.setupFlow` in
 * the page or clicks its way there, and last waits for a text or an element that proves the screen
 * has arrived. Answers given through `reloadWithAnswers` come before both, because a reload drops
 * whatever screen was open.
 */
import type { HelperSwitches } from '../../peers/helper/switches.ts';
import type { Fault } from '../../peers/shared/faults.ts';
import type { AppRun } from '../../test/app-kit.ts';
import { reloadWithAnswers } from '../../test/host-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * The address in it is one long word without a space, so a line can't break at a blank there.
 */
const LONG_ERROR =
  'connect ETIMEDOUT https://downloads.example/releases/download/rust-v0.94.0/codex-x86_64-unknown-linux-musl.tar.gz after 3 attempts';

/**
 * A caller can spread the result and replace a part: the checksum state keeps the route and the
 * status 500 but puts its own `json` in place of the long error.
 */
const failing = (route: string, status = 500) =>
  ({ route, effect: 'answer', status, json: { error: LONG_ERROR } }) as const;

/** Shows a step with a helper that does as told. */
async function show(run: AppRun, call: string, faults: HelperSwitches['faults'] = []): Promise<void> {
  // The faults have to be in place before the call below, since a screen may send its requests as
  // soon as it opens.
  await run.setSwitches({ faults, pace: 1 });
  // `call` is pasted in as source text, so it brings its own brackets and quotes:
  // `showAuthOptions('codex')` runs as `app.setupFlow.showAuthOptions('codex')`. A promise that
  // the method returns is waited for.
  await run.page.evaluate(`app.setupFlow.${call}`);
}

/**
 * Both providers go through the same button, whose id names only one of them. `text` has to be
 * something that the install screen shows just in the outcome wanted.
 */
async function install(
  run: AppRun,
  provider: string,
  faults: HelperSwitches['faults'],
  text: string,
): Promise<void> {
  await show(run, `showInstallScreen('${provider}')`, faults);
  await run.click('#btn-install-claude');
  await run.waitForText(text, '#setup-install-screen');
}

/**
 * Lets the preparation succeed, so that the outcome rests on the fault listed after it for the
 * reinstall.
 */
const prepared = {
  route: 'POST /setup/prepare-claude-code',
  effect: 'answer',
  status: 200,
  json: { ready: true },
} as const;

/**
 * Names only the field to be set, where `prepared` gives a whole answer.
 */
const studioUnseen = {
  route: 'GET /health',
  effect: 'fields',
  set: { studio: { message_seen: false } },
} as const;

/**
 * Both reading the status and switching the input on get a 500.
 */
const INPUT_STAYS_OFF = [failing('GET /setup/studio-mcp/status'), failing('POST /setup/enable-studio-mcp')];

async function showAdvancedInput(run: AppRun, faults: Fault[]): Promise<void> {
  await show(run, 'showAdvancedInputSetup()', [...INPUT_STAYS_OFF, ...faults]);
  // `currentTime` is 0 until the video has moved off its start, so the screen isn't taken as ready
  // before that.
  await run.page.waitForFunction('document.querySelector("video").currentTime > 0');
}

/**
 * Used under two spellings: `accountEmail` in the answers given to the page, `account_email` in
 * those of the helper.
 */
const ACCOUNT = { email: 'lanternfall.builders.collective@studio-mail.example', plan: 'Plus' };

/**
 * A state is either a bare function or an object with a `start` of its own, as the last three are.
 * The splash needs no step at all.
 */
export const look: FeatureLook = {
  start: { firstRun: true, env: { QUORVEX_OPENED_LOG: '/dev/null' } },
  states: {
    'setup-splash': () => {},
    async 'setup-splash-waiting'(run) {
      await run.click('#btn-splash-login');
      await run.waitForText('Waiting', '#splash-status');
    },
    async 'setup-key'(run) {
      await run.click('#btn-splash-login');
      await run.waitForText('Waiting', '#splash-status');
      await run.click('#btn-splash-use-key');
    },
    'setup-install': (run) => show(run, `showInstallScreen('codex')`),
    'setup-installing': (run) =>
      install(
        run,
        'claude',
        [prepared, { route: 'POST /setup/reinstall-claude', effect: 'hang' }],
        'elapsed',
      ),
    'setup-install-failed': (run) => install(run, 'codex', [failing('POST /setup/install-codex')], 'failed'),
    'setup-checksum': (run) =>
      install(
        run,
        'claude',
        [prepared, { ...failing('POST /setup/reinstall-claude'), json: { error: 'CHECKSUM_MISMATCH' } }],
        'Checksum',
      ),
    'setup-login-claude': (run) => show(run, `showAuthOptions('claude')`),
    // The login request never gets its answer. `void` drops the promise of the call, or `evaluate`
    // would wait along with it.
    async 'setup-login-codex'(run) {
      await show(run, `showAuthOptions('codex')`, [
        { route: 'POST /setup/start-codex-login', effect: 'hang' },
      ]);
      await run.page.evaluate('void app.setupFlow.openCodexBrowserLogin()');
    },
    'setup-plugin': (run) => show(run, 'showPluginSetup()'),
    'setup-restart': (run) => show(run, 'showStudioRestartSetup()'),
    'setup-advanced-input': (run) => showAdvancedInput(run, [studioUnseen]),
    // The same screen without `studioUnseen`; the button that completes it has to become enabled.
    async 'setup-advanced-input-seen'(run) {
      await showAdvancedInput(run, []);
      await run.page.waitForSelector('#btn-complete-advanced-input-setup:enabled');
    },
    async 'setup-key-refused'(run) {
      // Set before the login is opened, so that the status requests after the click meet the 500.
      // For the same reason there is no wait for "Waiting" here.
      await run.setSwitches({ faults: [failing('GET /setup/quorvex-login/status')] });
      await run.click('#btn-splash-login');
      await run.click('#btn-splash-use-key');
      // No field is focused first: the keys go wherever the page has put the focus. Nothing is
      // pressed afterwards either, so the error has to follow from the typing.
      await run.page.keyboard.type('qvx_4f8a');
      await run.page.waitForSelector('#setup-api-key-error', { visible: true });
      await run.page.waitForSelector('#setup-login-status.is-error');
    },
    async 'setup-linked-account'(run) {
      await reloadWithAnswers(run, {
        getCodexCliStatus: {
          installed: true,
          authenticated: true,
          accountEmail: ACCOUNT.email,
          accountPlan: ACCOUNT.plan,
        },
      });
      await show(run, `showInstallScreen('codex')`);
      await run.page.waitForSelector('#install-linked-account', { visible: true });
    },
    /** An account is linked, but the CLI doesn't get in with it. */
    async 'setup-login-refused'(run) {
      await reloadWithAnswers(run, {
        getCodexCliStatus: { installed: true, authenticated: false, testOutput: LONG_ERROR },
      });
      const set = { found: true, account_email: ACCOUNT.email, account_plan: ACCOUNT.plan };
      await show(run, `showAuthOptions('codex')`, [
        { route: 'GET /setup/codex-account/status', effect: 'fields', set },
      ]);
      // Without `void`, so a promise from this call is settled before the summary is clicked.
      await run.page.evaluate('app.setupFlow.handleAuthAction()');
      await run.click('#auth-recheck-status summary');
      await run.page.waitForSelector('#codex-linked-account', { visible: true });
    },
    async 'setup-plugin-installed'(run) {
      await reloadWithAnswers(run, { installPlugin: { success: true } });
      await show(run, 'showPluginSetup()', INPUT_STAYS_OFF);
      // The next step would take its place within a second.
      await run.page.evaluate('app.setupFlow.showStudioRestartSetup = () => {}');
      // Has to follow the replacement of the method, which then holds until the page is loaded
      // again.
      await run.click('#btn-install-plugin-setup');
      await run.page.waitForSelector('.is-success');
    },
    async 'setup-wait'(run) {
      await run.setSwitches({ faults: [{ route: 'GET /setup/studio-mcp/status', effect: 'hang' }] });
      await run.page.waitForSelector('#setup-splash-screen', { visible: true });
      // The status request hangs, hence `void`. The splash is waited for first, so that it can't
      // come up over this screen later.
      await run.page.evaluate('void app.setupFlow.showAdvancedInputSetup()');
    },
    'setup-providers-again': {
      start: {},
      // The chat is asked for first, so that the setup opens over a page already in use.
      async show(run) {
        await run.ask('A chat behind the setup');
        await run.click('#btn-settings');
        await run.click('#btn-return-login-screen');
        await run.waitForText('Next', '#btn-install-claude');
      },
    },
    'settings-advanced-input': {
      start: { switches: { faults: [studioUnseen] } },
      async show(run) {
        await run.click('#btn-settings');
        await run.click('[data-settings-section="studio"]');
        await run.page.waitForSelector('#btn-open-advanced-input-setup', { visible: true });
      },
    },
    'studio-restart-toast': {
      start: {},
      // Hands the message straight to the page, so the helper has no part in it.
      async show({ page }) {
        await page.evaluate(
          `app.handleMessage({ type: 'studio_restart_needed', content: { reason: 'beta_off' } })`,
        );
        await page.waitForSelector('.toast.visible');
      },
    },
  },
};
