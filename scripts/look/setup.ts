import type { HelperSwitches } from '../../peers/helper/switches.ts';
import type { AppRun } from '../../test/app-kit.ts';
import type { FeatureLook } from '../look-feature.ts';

const LONG_ERROR =
  'connect ETIMEDOUT https://downloads.example/releases/download/rust-v0.94.0/codex-x86_64-unknown-linux-musl.tar.gz after 3 attempts';

const failing = (route: string, status = 500) =>
  ({ route, effect: 'answer', status, json: { error: LONG_ERROR } }) as const;

/** Shows a step with a helper that does as told. */
async function show(run: AppRun, call: string, faults: HelperSwitches['faults'] = []): Promise<void> {
  await run.setSwitches({ faults, pace: 1 });
  await run.page.evaluate(`app.setupFlow.${call}`);
}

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

const prepared = {
  route: 'POST /setup/prepare-claude-code',
  effect: 'answer',
  status: 200,
  json: { ready: true },
} as const;

const studioUnseen = {
  route: 'GET /health',
  effect: 'fields',
  set: { studio: { message_seen: false } },
} as const;

export const look: FeatureLook = {
  start: { firstRun: true, env: { QUORVEX_OPENED_LOG: '/dev/null' } },
  states: {
    'setup-splash': () => {},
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
    async 'setup-login-codex'(run) {
      await show(run, `showAuthOptions('codex')`, [
        { route: 'POST /setup/start-codex-login', effect: 'hang' },
      ]);
      await run.page.evaluate('void app.setupFlow.openCodexBrowserLogin()');
    },
    'setup-plugin': (run) => show(run, 'showPluginSetup()'),
    'setup-restart': (run) => show(run, 'showStudioRestartSetup()'),
    'setup-advanced-input': (run) =>
      show(run, 'showAdvancedInputSetup()', [
        failing('GET /setup/studio-mcp/status'),
        failing('POST /setup/enable-studio-mcp'),
        studioUnseen,
      ]),
    'setup-providers-again': {
      start: {},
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
      async show({ page }) {
        await page.evaluate(
          `app.handleMessage({ type: 'studio_restart_needed', content: { reason: 'beta_off' } })`,
        );
        await page.waitForSelector('.toast.visible');
      },
    },
  },
};
