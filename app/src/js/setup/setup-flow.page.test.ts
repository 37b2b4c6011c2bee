import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { commands } from 'vitest/browser';
import type { InstallProgress } from '../core/bridge.ts';
import type { SetupRequestOptions, SetupResult } from '../core/contracts/setup.ts';
import { delay } from '../core/delay.ts';
import type { ElementId } from '../core/element-ids.ts';
import { getRaw, KEYS, remove, set } from '../core/storage.ts';
import { press } from '../testing/press.ts';
import { createTestHub, type TestHub } from '../testing/test-hub.ts';
import { ignoreHastyClicks } from '../ui/clicks.ts';
import { byId } from '../ui/dom.ts';
import { isShown, SETUP_SCREENS } from '../ui/screens.ts';
import { SetupFlow } from './setup-flow.ts';
import { showStudioRestartToast } from './studio/studio-restart-toast.ts';

const MISSING = { installed: false, authenticated: false };
const SIGNED_OUT = { installed: true, authenticated: false };
const SIGNED_IN = { installed: true, authenticated: true };
const NO_ROUTE = { success: false, httpStatus: 404, error: 'Request failed (404)' };
const OK = { success: true };

type Route = (options?: SetupRequestOptions) => SetupResult | Promise<SetupResult>;

const never = () => new Promise<never>(() => {});
const untilAborted: Route = (options) =>
  new Promise((_answer, fail) => options?.signal?.addEventListener('abort', fail));
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const textOf = (id: ElementId) => byId(id).textContent;
const screen = () =>
  document.body.classList.contains('is-onboarding')
    ? (SETUP_SCREENS.find(isShown) ?? 'waiting')
    : 'workspace';

function later<T>() {
  let settle: (value: T) => void = () => {};
  const promise = new Promise<T>((resolve) => {
    settle = resolve;
  });
  return { promise, settle };
}

function createBridge() {
  return {
    getPlatform: vi.fn(() => 'linux'),
    getCodexCliStatus: cliStatus,
    getClaudeCliStatus: cliStatus,
    installCodexCli: vi.fn(async () => OK),
    openClaudeLoginTerminal: vi.fn(async () => OK),
    onClaudeInstallProgress() {},
    onCodexInstallProgress(listener: typeof reportCodex) {
      reportCodex = listener;
    },
  };
}

const cliStatus = vi.fn<() => Promise<object>>();
let reportCodex: (event: InstallProgress) => void;
let markup = '';
let bridge: ReturnType<typeof createBridge>;
let hub: TestHub;
let flow: SetupFlow;
/** What the helper answers; it lacks every other route. */
let routes: Record<string, Route>;
let asked: string[];

class FlowWithHelper extends SetupFlow {
  override async postHelperSetup(path: string, _body?: object, options?: SetupRequestOptions) {
    const name = path.replace(/^\/setup\/|\?.*/g, '');
    asked.push(name);
    return routes[name]?.(options) ?? NO_ROUTE;
  }
  override getHelperSetup(path: string) {
    return this.postHelperSetup(path);
  }
}

function beReturningUser(): void {
  set(KEYS.onboardingComplete, '1');
  set(KEYS.advancedInputSetupSeen, 'skipped');
}

beforeAll(async () => {
  const files = ['setup', 'sign-in', 'install', 'auth', 'studio'];
  const parts = await Promise.all(
    files.map((name) => commands.readFile(`app/src/markup/setup/${name}.html`)),
  );
  markup = `${parts.join('')}<p id="welcome-screen"></p><p id="chat-view" class="hidden"></p>
    <button id="btn-start-chat"></button><input id="input-api-key"><textarea id="input-message"></textarea>`;
});

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  document.body.className = '';
  document.body.innerHTML = markup;
  cliStatus.mockReset().mockResolvedValue(MISSING);
  bridge = createBridge();
  vi.stubGlobal('shellBridge', bridge);
  routes = {};
  asked = [];
  hub = createTestHub({ chats: [] });
  hub.useQuorvexCredits = false;
  hub.setModelProvider = vi.fn();
  hub.maybeShowAstraAnnouncement = vi.fn(async () => false);
  hub.maybeShowFable51Announcement = vi.fn(async () => false);
  flow = new FlowWithHelper(hub);
  hub.setupFlow = flow;
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('at a start', () => {
  const managed = { use_managed_ai_credits: true };
  const own = { ai_provider_mode: 'bring_your_own' };

  test.each([
    ['new', 'codex', MISSING, managed, 'plugin-setup-screen', true],
    ['new', 'codex', SIGNED_OUT, managed, 'plugin-setup-screen', false],
    ['new', 'codex', MISSING, own, 'setup-install-screen', false],
    ['new', 'codex', MISSING, null, 'setup-install-screen', false],
    ['new', 'codex', SIGNED_OUT, own, 'setup-auth-screen', false],
    ['new', 'codex', SIGNED_IN, own, 'plugin-setup-screen', false],
    ['new', 'codex', 'a failure', managed, 'setup-install-screen', false],
    ['new', 'claude', MISSING, managed, 'setup-install-screen', false],
    ['returning', 'codex', MISSING, own, 'workspace', false],
    ['returning', 'codex', MISSING, null, 'workspace', true],
    ['returning', 'claude', SIGNED_OUT, own, 'workspace', false],
    ['returning', 'codex', 'a failure', own, 'workspace', false],
    ['signed-out', 'codex', SIGNED_IN, managed, 'setup-splash-screen', false],
  ])(
    'a %s user of %s, with CLI %j and account %j: %s',
    async (user, provider, cli, account, shown, installs) => {
      if (user !== 'new') beReturningUser();
      if (user === 'signed-out') hub.apiKey = '';
      set(KEYS.useQuorvexCredits, true);
      hub.latestAccountBalancePayload = account;
      flow.setSelectedProvider(provider);
      if (typeof cli === 'string') cliStatus.mockRejectedValue(new Error('The host is busy'));
      else cliStatus.mockResolvedValue(cli);
      await flow.checkClaudeInstallation();
      await pass();
      expect([screen(), asked.includes('install-codex')]).toEqual([shown, installs]);
    },
  );

  test.each([
    [MISSING, 'setup-install-screen', true],
    [SIGNED_OUT, 'setup-auth-screen', false],
  ])(
    'Quorvex Credits that are told late lead on from a login that the user lacks, with CLI %j',
    async (cli, shown, installs) => {
      cliStatus.mockResolvedValue(cli);
      await flow.checkClaudeInstallation();
      await pass(10_000);
      expect(screen()).toBe(shown);
      hub.latestAccountBalancePayload = managed;
      await pass(3000);
      expect([screen(), asked.includes('install-codex')]).toEqual(['plugin-setup-screen', installs]);
      expect(vi.getTimerCount()).toBe(0);
    },
  );

  test('a returning user is at work while the CLI still thinks about its status', async () => {
    beReturningUser();
    byId('welcome-screen').classList.add('hidden');
    cliStatus.mockImplementation(never);
    void flow.checkClaudeInstallation();
    expect([screen(), isShown('welcome-screen')]).toEqual(['workspace', true]);
  });

  const signedOut = { ...OK, installed: true, authenticated: false };

  test.each([
    ['is signed out', signedOut, '', 'setup-auth-screen'],
    ['is signed out while the user types', signedOut, 'make', 'workspace'],
    ['takes too long for the helper', { ...signedOut, timed_out: true }, '', 'workspace'],
    ['fails', { success: false, httpStatus: 500, error: 'busy' }, '', 'workspace'],
    ['hangs', null, '', 'workspace'],
  ])('a Claude Code of a returning user that %s', async (_case, probe, draft, shown) => {
    beReturningUser();
    flow.setSelectedProvider('claude');
    cliStatus.mockResolvedValue(SIGNED_IN);
    routes['claude-auth/check'] = () => probe ?? never();
    void flow.checkClaudeInstallation();
    byId('input-message', HTMLTextAreaElement).value = draft;
    byId('input-message').focus();
    await pass(60_000);
    expect(screen()).toBe(shown);
    if (shown === 'setup-auth-screen') expect(isShown('btn-leave-setup')).toBe(true);
  });

  test.each([
    [true, 'workspace'],
    [false, 'advanced-input-setup-screen'],
  ])('a returning user who is writing a prompt (%s) sees the %s', async (isWriting, shown) => {
    beReturningUser();
    remove(KEYS.advancedInputSetupSeen);
    cliStatus.mockResolvedValue(SIGNED_IN);
    routes = { 'studio-mcp/status': () => NO_ROUTE, 'enable-studio-mcp': () => NO_ROUTE };
    void flow.checkClaudeInstallation();
    byId('input-message', HTMLTextAreaElement).value = isWriting ? 'half' : '';
    byId('input-message').focus();
    await pass(8000);
    expect(screen()).toBe(shown);
  });

  test('whoever goes to the install screen by themselves stays there when the CLI answers', async () => {
    beReturningUser();
    const status = later<object>();
    cliStatus.mockReturnValueOnce(status.promise);
    void flow.checkClaudeInstallation();
    flow.showInstallScreen('claude');
    status.settle(SIGNED_IN);
    await pass(1000);
    expect(screen()).toBe('setup-install-screen');
  });

  test('a helper that is slow to refuse advanced input leads to the video, which waits for Studio', async () => {
    set(KEYS.pluginSetupSeen, 'installed');
    const slowRefusal = () =>
      delay(20_000).then(() => ({ success: false, error: 'Studio keeps its settings' }));
    routes = { 'studio-mcp/status': () => NO_ROUTE, 'enable-studio-mcp': slowRefusal };
    const isConnected = vi
      .spyOn(flow, 'getAdvancedInputConnectionStatus')
      .mockRejectedValue(new Error('gone'));
    const routed = flow.routeAfterProviderReady();
    await pass(20_000);
    await routed;
    await flow.completeAdvancedInputSetup();
    expect(screen()).toBe('advanced-input-setup-screen');

    isConnected.mockResolvedValue(true);
    await pass(1500);
    expect(textOf('btn-complete-advanced-input-setup')).toBe('Finish Setup');
    await flow.completeAdvancedInputSetup();
    expect([screen(), flow.isAdvancedInputCompleted(), vi.getTimerCount()]).toEqual(['workspace', true, 0]);
  });
});

test('after a sign-in the helper hears of the key', async () => {
  hub.apiKey = '';
  vi.stubGlobal('fetch', never);
  byId('input-setup-api-key', HTMLInputElement).value = ' qvx_new ';
  flow.saveSetupApiKey();
  await pass();
  expect([hub.apiKey, hub.calls]).toEqual([
    'qvx_new',
    expect.arrayContaining(['settings.syncActiveApiKeyToServerBridge']),
  ]);
  expect(screen()).toBe('setup-install-screen');
});

describe('the install screen', () => {
  const isInstalling = () => byId('btn-install-claude', HTMLButtonElement).disabled;

  test("the host's last event ends an install once, whatever the helper answers later", async () => {
    const answer = later<SetupResult>();
    routes['install-codex'] = () => answer.promise;
    flow.showInstallScreen('codex');
    void flow.installProviderCli();
    await pass();
    byId('btn-install-provider-claude').click();
    reportCodex({ status: 'downloading', percent: 40.4 });
    reportCodex({ status: 'retrying', attempt: 2, maxAttempts: 3, message: 'stalled' });
    expect(textOf('install-progress-text')).toBe('Network issue, retrying (2/3)...');
    expect(byId('install-progress-fill').style.width).toBe('40.4%');
    expect(isShown('btn-cancel-install')).toBe(false);

    cliStatus.mockResolvedValue(SIGNED_IN);
    reportCodex({ status: 'complete', percent: 100 });
    await pass(1600);
    expect(screen()).toBe('plugin-setup-screen');
    flow.showStudioRestartSetup();
    answer.settle({ success: false, error: 'too late' });
    await pass(5000);
    expect(screen()).toBe('studio-restart-setup-screen');
  });

  test('an install on an account with Quorvex Credits leads to no login', async () => {
    routes['install-codex'] = () => OK;
    flow.showInstallScreen('codex');
    hub.latestAccountBalancePayload = { use_managed_ai_credits: true };
    void flow.installProviderCli();
    cliStatus.mockResolvedValue(SIGNED_OUT);
    await pass(2000);
    expect(screen()).toBe('plugin-setup-screen');
  });

  test('after an install nobody hears of a failed login who has not tried one', async () => {
    cliStatus.mockResolvedValue(SIGNED_OUT);
    routes['claude-auth/check'] = () => ({ ...OK, installed: true, authenticated: false });
    flow.showInstallScreen('claude');
    void flow.installProviderCli();
    await pass(2000);
    expect([screen(), textOf('auth-recheck-status')]).toEqual(['setup-auth-screen', '']);
  });

  test('an install that outlived a reload takes the screen over and is completed', async () => {
    flow.showInstallScreen('codex');
    reportCodex({ status: 'downloading', percent: 80 });
    await pass();
    expect(isInstalling()).toBe(true);
    cliStatus.mockResolvedValue(SIGNED_OUT);
    reportCodex({ status: 'complete', percent: 100 });
    await pass(1600);
    expect(screen()).toBe('setup-auth-screen');
  });

  test('a background install gives the screen back when it settles', async () => {
    bridge.installCodexCli.mockImplementation(never);
    void flow.startCodexCliBackgroundInstall();
    await pass();
    flow.showInstallScreen('codex');
    reportCodex({ status: 'downloading', percent: 10 });
    expect(isInstalling()).toBe(true);
    cliStatus.mockResolvedValue(SIGNED_OUT);
    reportCodex({ status: 'complete', percent: 100 });
    await pass(800);
    expect([isInstalling(), textOf('btn-install-provider-text')]).toEqual([false, 'Next']);
    expect(flow.getCodexCliBackgroundInstallPromise()).toBeNull();
  });

  test.each([
    ['codex', 'install-codex', 'CHECKSUM_MISMATCH', 'Install failed: CHECKSUM_MISMATCH'],
    ['claude', 'prepare-claude-code', 'no disk', 'Install failed: no disk'],
    ['claude', 'reinstall-claude', 'CHECKSUM_MISMATCH', ''],
  ] as const)('%s failing in %s with %s stays with that provider', async (provider, route, error, line) => {
    routes = { 'prepare-claude-code': () => OK, [route]: () => ({ success: false, error }) };
    const outcome = () => [textOf('install-progress-text'), isShown('checksum-mismatch'), isInstalling()];
    flow.showInstallScreen(provider);
    await flow.installProviderCli();
    expect(asked.at(-1)).toBe(route);
    expect(outcome()).toEqual([line, !line, false]);
    flow.showInstallScreen(provider === 'codex' ? 'claude' : 'codex');
    expect(outcome()).toEqual(['', false, false]);
    flow.showInstallScreen(provider);
    expect(outcome()).toEqual([line, !line, false]);
  });

  test.each([
    ['codex', 'install-codex'],
    ['claude', 'prepare-claude-code'],
    ['claude', 'reinstall-claude'],
  ] as const)('%s hanging in %s can be cancelled, and the host does not step in', async (provider, route) => {
    routes = { 'prepare-claude-code': () => OK, [route]: untilAborted };
    flow.showInstallScreen(provider);
    void flow.installProviderCli();
    await pass(60_000);
    expect([isInstalling(), isShown('btn-cancel-install')]).toEqual([true, true]);
    byId('btn-cancel-install').focus();
    byId('btn-cancel-install').click();
    await pass();
    expect([isInstalling(), isShown('btn-cancel-install'), vi.getTimerCount()]).toEqual([false, false, 0]);
    expect([textOf('install-progress-text'), document.activeElement?.id]).toEqual(['', 'btn-install-claude']);
    expect(bridge.installCodexCli).not.toHaveBeenCalled();
  });

  test('a double-click on the screen before does not act on this one', () => {
    ignoreHastyClicks();
    press(document.body);
    flow.showInstallScreen('codex');
    press(byId('btn-install-provider-claude'), 2);
    expect(flow.getSelectedProvider()).toBe('codex');
  });

  test('a late status of one provider leaves the screen to the other', async () => {
    const codex = later<object>();
    cliStatus.mockReturnValueOnce(codex.promise);
    flow.showInstallScreen('codex');
    flow.showInstallScreen('claude');
    codex.settle(SIGNED_IN);
    await pass();
    expect(textOf('btn-install-provider-text')).toBe('Install Claude Code');
  });

  test('a linked account is named as text, and can be changed for another', async () => {
    cliStatus.mockResolvedValue({ ...SIGNED_IN, accountEmail: '<b>me</b>', accountPlan: 'Plus' });
    routes = { 'codex-logout': () => OK, 'start-codex-login': () => OK };
    flow.showInstallScreen('codex');
    await pass();
    expect(textOf('install-linked-account-text')).toBe('<b>me</b> · ChatGPT Plus');
    byId('btn-codex-switch-account-install').click();
    await pass();
    expect(screen()).toBe('setup-auth-screen');
    expect(textOf('auth-recheck-status')).toContain('OpenAI sign-in opened.');
  });
});

describe('the login screen', () => {
  async function logIn(provider: 'codex' | 'claude'): Promise<void> {
    cliStatus.mockResolvedValue(SIGNED_OUT);
    flow.showAuthOptions(provider);
    await flow.openProviderLogin(provider);
  }

  test('a slow status is asked for once, and moves nobody on who has left', async () => {
    routes['start-codex-login'] = () => OK;
    await logIn('codex');
    const status = later<object>();
    cliStatus.mockClear().mockReturnValueOnce(status.promise);
    await pass(10_000);
    expect(cliStatus).toHaveBeenCalledOnce();
    flow.showInstallScreen();
    cliStatus.mockResolvedValue(SIGNED_IN);
    status.settle(SIGNED_IN);
    await pass(10_000);
    expect(screen()).toBe('setup-install-screen');
  });

  test('a Codex sign-in that ends without a login says why, and is not polled any more', async () => {
    routes['start-codex-login'] = () => OK;
    routes['codex-login/status'] = () => ({ success: false, running: false, error: 'port taken' });
    await logIn('codex');
    await pass(3000);
    expect(textOf('auth-recheck-status')).toBe('OpenAI sign-in did not complete: port taken');
    expect([isShown('auth-recheck-spinner'), vi.getTimerCount()]).toEqual([false, 0]);
  });

  test.each<[string, Route]>([
    ['hangs over its status', never],
    ['still waits for it', () => ({ success: false, running: true })],
    ['has heard of it before the host', () => OK],
  ])('a Codex login is noticed although the helper %s', async (_case, status) => {
    routes = { 'start-codex-login': () => OK, 'codex-login/status': status };
    await logIn('codex');
    await pass(3000);
    cliStatus.mockResolvedValue(SIGNED_IN);
    await pass(7000);
    expect(screen()).toBe('plugin-setup-screen');
  });

  test.each([
    ['claude', 'claude-auth/check'],
    ['claude', 'open-claude-login-terminal'],
    ['codex', 'start-codex-login'],
  ] as const)(
    'clicking the login of %s again takes back a request to %s that hangs',
    async (provider, route) => {
      const signals: (AbortSignal | undefined)[] = [];
      routes[route] = (options) => {
        signals.push(options?.signal);
        return untilAborted(options);
      };
      void logIn(provider);
      await pass();
      void flow.openProviderLogin(provider);
      await pass();
      expect(signals.map((signal) => signal?.aborted)).toEqual([true, false]);
      expect(bridge.openClaudeLoginTerminal).not.toHaveBeenCalled();
    },
  );

  test('a Claude login that only the probe sees needs no terminal', async () => {
    routes['claude-auth/check'] = () => ({ ...OK, authenticated: true });
    const login = logIn('claude');
    await pass(800);
    await login;
    expect([screen(), asked.includes('open-claude-login-terminal')]).toEqual(['plugin-setup-screen', false]);
    expect(hub.setModelProvider).toHaveBeenCalledWith('claude');
  });

  test('with a helper that can check no login, the status of the host counts', async () => {
    cliStatus.mockResolvedValue(SIGNED_IN);
    flow.showAuthOptions('claude');
    flow.handleAuthAction();
    await pass(800);
    expect(screen()).toBe('plugin-setup-screen');
  });

  const crashing = { success: false, output: 'exit status 0xc0000005' };
  const notInstalled = { success: false, error: 'Claude Code is Not Installed' };

  test.each([
    ['crashes', crashing, OK, OK, 'reinstall open', 'Claude terminal opened.'],
    ['crashes for good', crashing, { success: false, error: 'no disk' }, OK, 'reinstall', '(no disk)'],
    ['stays missing', OK, OK, notInstalled, 'open reinstall open', 'Failed to open terminal: Claude Code is'],
    ['has an older helper', NO_ROUTE, OK, NO_ROUTE, 'open', 'Claude terminal opened.'],
  ])('a Claude Code that %s', async (_case, probe, reinstall, terminal, requests, text) => {
    routes = {
      'claude-auth/check': () => probe,
      'reinstall-claude': () => reinstall,
      'open-claude-login-terminal': () => terminal,
    };
    await logIn('claude');
    expect(asked.slice(1).map((name) => name.split('-')[0])).toEqual(requests.split(' '));
    expect(textOf('auth-recheck-status')).toContain(text);
    expect(bridge.openClaudeLoginTerminal).toHaveBeenCalledTimes(terminal === NO_ROUTE ? 1 : 0);
  });
});

describe('the steps for Studio', () => {
  test('a failed plugin install can be tried again, and a setting that stays off holds nothing up', async () => {
    flow.showPluginSetup();
    await flow.installPlugin();
    expect(textOf('plugin-setup-subtitle')).toMatch(
      /^Failed: Shell install failed: .* Helper fallback failed/,
    );
    expect([
      byId('btn-install-plugin-setup', HTMLButtonElement).disabled,
      getRaw(KEYS.pluginSetupSeen),
    ]).toEqual([false, null]);

    routes = {
      'install-plugin': () => OK,
      'enable-studio-mcp': () => ({ success: false, status: 'locked' }),
    };
    void flow.installPlugin();
    await pass();
    expect(textOf('plugin-setup-subtitle')).toBe(
      'Plugin installed. Advanced input setup still needs attention: locked.',
    );
    await pass(700);
    expect([screen(), getRaw(KEYS.advancedInputSetupSeen)]).toEqual(['studio-restart-setup-screen', null]);
  });

  test('a helper that hangs over the plugin gives the button back', async () => {
    routes['install-plugin'] = never;
    flow.showPluginSetup();
    void flow.installPlugin();
    await pass(120_000);
    expect(textOf('plugin-setup-subtitle')).toContain('Helper fallback failed: No answer in time');
    expect(byId('btn-install-plugin-setup', HTMLButtonElement).disabled).toBe(false);
  });

  test("questions for Studio's connection don't pile up at a helper that hangs", async () => {
    const isConnected = vi.spyOn(flow, 'getAdvancedInputConnectionStatus').mockImplementation(never);
    await flow.showAdvancedInputSetup();
    await pass(10_000);
    expect(isConnected).toHaveBeenCalledOnce();
  });

  test('on macOS the user restarts Studio by hand', () => {
    bridge.getPlatform.mockReturnValue('darwin');
    set(KEYS.advancedInputSetupSeen, 'auto_enabled');
    flow.showStudioRestartSetup();
    expect(isShown('btn-close-roblox-studio-setup')).toBe(false);
    byId('btn-continue-studio-restart-setup').click();
    expect([screen(), asked]).toEqual(['workspace', []]);
  });

  test('one toast tells the newest notice, until it is dismissed', () => {
    const details = () => [...document.querySelectorAll('.toast-detail')].map((line) => line.textContent);
    showStudioRestartToast({ reason: 'flags_enabled', upload: 'images' });
    expect(details()).toEqual([expect.stringContaining('turned on model uploads')]);
    showStudioRestartToast({ reason: 'constructor', upload: 'images' });
    expect(details()).toEqual([expect.stringContaining('blocked an image upload')]);
    document.querySelector<HTMLElement>('.toast-close')?.click();
    showStudioRestartToast(null);
    vi.advanceTimersByTime(250);
    expect(details()).toEqual([expect.stringContaining('blocked a Blender import')]);
  });
});

test('a new user meets no announcement; one who returns at most one', async () => {
  flow.showWelcome();
  expect(hub.maybeShowAstraAnnouncement).not.toHaveBeenCalled();
  expect(getRaw(KEYS.fable51AnnouncementShown)).toBe('true');
  vi.mocked(hub.maybeShowAstraAnnouncement).mockResolvedValueOnce(true);
  flow.showWelcome();
  await pass();
  expect(hub.maybeShowFable51Announcement).not.toHaveBeenCalled();
  flow.showWelcome();
  await pass();
  expect(hub.maybeShowFable51Announcement).toHaveBeenCalledOnce();
});
