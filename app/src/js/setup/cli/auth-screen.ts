/** The login at the chosen provider: in the browser for Codex, in a terminal for Claude. */
import type { SetupResult } from '../../core/contracts/setup.ts';
import { delay } from '../../core/delay.ts';
import { errorMessageOr } from '../../core/errors.ts';
import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import type { ProviderId } from '../../core/records.ts';
import { withTimeout } from '../../core/with-timeout.ts';
import { byId, setShown } from '../../ui/dom.ts';
import { askHost, lacksRoute, orUnreachable } from '../helper-setup.ts';
import { bringIntoView, onClick, type Say } from '../setup-controls.ts';
import type { SetupSteps } from '../setup-steps.ts';
import { showAuthStatus, showTestOutput, syncAuthScreenUI } from './auth-view.ts';
import { claudeCliProbeIndicatesBroken, formatClaudeReinstallProgress } from './claude-repair.ts';
import { READING_PAUSE_MS } from './install-race.ts';
import {
  CLAUDE_PROBE_WAIT_MS,
  describeAuthFailure,
  getProviderLabel,
  getVerifiedProviderAuthStatus,
  isClaudeActionsProvider,
  type LoginStatus,
  probeClaudeAuthForActionsMode,
  readProviderStatus,
  renderLinkedAccountText,
  SIGNING_OUT,
  signOutOfCodex,
} from './provider-login.ts';

const AUTH_POLL_INTERVAL_MS = 3000;
const REDIRECT_PAUSE_MS = 500;

/** What one click sets going. The next click, or leaving the screen, ends it: its late answers move nobody on. */
interface Attempt {
  readonly provider: ProviderId;
  readonly isOver: () => boolean;
  /** Takes its requests back: a few clicks at a helper that hangs would else hold every connection to it. */
  readonly signal: AbortSignal;
  /** Says that work goes on, unless given another tone. */
  readonly say: Say;
}

export class AuthScreen {
  private latestAttempt = new AbortController();
  private codexLinkedAccountRequestId = 0;
  private claudeReinstallInFlight = false;

  constructor(
    private readonly hub: Hub,
    private readonly steps: SetupSteps,
  ) {
    onClick('btn-auth-provider-codex', () => this.openProviderLogin('codex'));
    onClick('btn-auth-provider-claude', () => this.openProviderLogin('claude'));
    onClick('btn-codex-switch-account', () => this.switchCodexAccount());
  }

  show(provider: ProviderId): void {
    this.sync(provider);
    this.steps.stage.show('setup-auth-screen');
  }

  showProviderAuthFailure(provider: ProviderId, status: LoginStatus): void {
    showAuthStatus(describeAuthFailure(provider, status));
  }

  openProviderLogin(provider: ProviderId): Promise<void> {
    this.sync(provider);
    return this.attempt(async (attempt) => {
      const status = await readProviderStatus(this.steps, attempt.provider);
      if (attempt.isOver()) return;
      if (!status.installed) return this.redirectToInstall(attempt);
      return attempt.provider === 'codex' ? this.signInToCodex(attempt) : this.signInToClaude(attempt);
    });
  }

  openCodexBrowserLogin(): Promise<void> {
    return this.attempt((attempt) => this.signInToCodex(attempt));
  }

  recheckAuth(): Promise<void> {
    return this.attempt((attempt) => this.recheck(attempt));
  }

  async reinstallClaudeCliFromAuthScreen(): Promise<void> {
    if (this.claudeReinstallInFlight) return;
    this.showReinstalling(true);
    await this.attempt(async ({ say }) => {
      say('Downloading the latest official Claude Code build and verifying it...');
      const { success, version, error } = await this.reinstall(say);
      if (!success) return say(error ?? 'Claude Code reinstall failed.', 'error');
      const named = version ? ` (${version})` : '';
      say(`Claude Code reinstalled and verified${named}. Sign in with Claude, then check again.`, 'ok');
    });
    this.showReinstalling(false);
  }

  private sync(provider: ProviderId): void {
    syncAuthScreenUI(this.steps.setSelectedProvider(provider));
    void this.refreshCodexLinkedAccountRow();
  }

  private async attempt(work: (attempt: Attempt) => Promise<void>): Promise<void> {
    this.latestAttempt.abort();
    this.latestAttempt = new AbortController();
    const signal = AbortSignal.any([this.steps.stage.visit, this.latestAttempt.signal]);
    const isOver = () => signal.aborted;
    const say: Say = (text, tone = 'working') => {
      if (!isOver()) showAuthStatus(text, tone);
    };
    try {
      await work({ provider: this.steps.getSelectedProvider(), isOver, signal, say });
    } catch (error) {
      say(errorMessageOr(error, 'Unknown error'), 'error');
    }
  }

  private async redirectToInstall({ provider, say, isOver }: Attempt): Promise<void> {
    say(`${getProviderLabel(provider)} CLI is not installed yet. Redirecting to install...`, 'plain');
    await delay(REDIRECT_PAUSE_MS);
    if (!isOver()) this.steps.showInstallScreen(provider);
  }

  private async recheck(attempt: Attempt): Promise<void> {
    const { hub, steps } = this;
    const { provider, say, isOver, signal } = attempt;
    say('Checking...');
    // The list of models is made from this answer too.
    const status = await readProviderStatus(steps, provider, true);
    const verified = await getVerifiedProviderAuthStatus(hub, provider, status, { say, signal });
    if (isOver()) return;
    const isSignedIn = status.installed && verified.authenticated;
    if (isSignedIn) hub.setModelProvider(provider);
    void hub.refreshModelOptions();
    if (!status.installed) return this.redirectToInstall(attempt);
    if (!isSignedIn) {
      say(describeAuthFailure(provider, verified), 'error');
      if (provider !== 'claude' && verified.testOutput) showTestOutput(verified.testOutput);
      return;
    }
    say('Authenticated!', 'ok');
    await delay(READING_PAUSE_MS);
    if (!isOver()) await steps.routeAfterProviderReady();
  }

  /** One question at a time, for as long as the attempt lasts. */
  private async startAuthPolling(attempt: Attempt): Promise<void> {
    const { provider, say, isOver } = attempt;
    for (await delay(AUTH_POLL_INTERVAL_MS); !isOver(); await delay(AUTH_POLL_INTERVAL_MS)) {
      // A status that fails says nothing about the login; the next one may.
      const status = await readProviderStatus(this.steps, provider).catch(() => null);
      if (isOver()) return;
      if (status?.authenticated) return this.recheck(attempt);
      if (provider !== 'codex') continue;
      // A helper that hangs doesn't keep the host from being asked.
      const login = await withTimeout(this.steps.getCodexBrowserLoginStatus(), AUTH_POLL_INTERVAL_MS);
      if (!login || login.success || login.running === true) continue;
      const reason = login.error ?? 'Codex login exited before authentication finished.';
      return say(`OpenAI sign-in did not complete: ${reason}`, 'error');
    }
  }

  // ---- Codex

  private async refreshCodexLinkedAccountRow(): Promise<void> {
    const request = ++this.codexLinkedAccountRequestId;
    if (this.steps.getSelectedProvider() !== 'codex') return;
    // A helper that is out of reach or older leaves the row hidden.
    const account = await this.steps.getHelperSetup('/setup/codex-account/status').catch(() => null);
    if (request !== this.codexLinkedAccountRequestId || !account?.success || account.found !== true) return;
    renderLinkedAccountText('codex-linked-account-text', account.account_email, account.account_plan);
    setShown('codex-linked-account', true);
    // The row has pushed down what may be read by now.
    bringIntoView(byId('auth-recheck-status'));
  }

  private switchCodexAccount(): Promise<void> {
    return this.attempt(async (attempt) => {
      attempt.say(SIGNING_OUT);
      const failure = await signOutOfCodex(this.steps);
      if (failure) return attempt.say(failure, 'error');
      setShown('codex-linked-account', false);
      if (!attempt.isOver()) await this.signInToCodex(attempt);
    });
  }

  private async signInToCodex(attempt: Attempt): Promise<void> {
    const { say, signal } = attempt;
    say('Opening OpenAI sign-in...');
    const request = this.steps.postHelperSetup('/setup/start-codex-login?restart=1', undefined, { signal });
    const result = await orUnreachable(request, 'Could not start Codex login.');
    if (!result.success)
      return say(`Failed to open OpenAI sign-in: ${result.error ?? 'Unknown error'}`, 'error');
    say(
      result.already_running === true
        ? 'OpenAI sign-in is already open. Complete login in your browser...'
        : 'OpenAI sign-in opened. Complete login in your browser...',
    );
    void this.startAuthPolling(attempt);
  }

  // ---- Claude

  /** A terminal is of no use to a CLI that is signed in already, or that can't run. */
  private async signInToClaude(attempt: Attempt): Promise<void> {
    const { hub } = this;
    const { provider, say, isOver, signal } = attempt;
    const probe = await probeClaudeAuthForActionsMode(hub, { say, signal, timeoutMs: CLAUDE_PROBE_WAIT_MS });
    if (isOver()) return;
    if (isClaudeActionsProvider(hub, provider) && probe.success && probe.authenticated === true) {
      say('Claude login detected.', 'ok');
      return this.recheck(attempt);
    }
    if (claudeCliProbeIndicatesBroken(probe) && !(await this.reinstallClaudeCliInline(say))) return;
    await this.openLoginTerminal(attempt, false);
  }

  private async openLoginTerminal(attempt: Attempt, isRetry: boolean): Promise<void> {
    const { provider, say, isOver } = attempt;
    if (isOver()) return;
    say('Opening terminal...');
    const { success, error = 'Unknown error' } = await this.launchTerminal(attempt.signal);
    if (success && isClaudeActionsProvider(this.hub, provider)) {
      return say('Claude terminal opened. Complete login, then click Check Again.', 'plain');
    }
    if (success) {
      say(`${getProviderLabel(provider)} terminal opened. Waiting for login...`);
      return void this.startAuthPolling(attempt);
    }
    if (isRetry || !/not installed/i.test(error)) return say(`Failed to open terminal: ${error}`, 'error');
    if (await this.reinstallClaudeCliInline(say)) await this.openLoginTerminal(attempt, true);
  }

  /** The helper comes first: the host can't pass the login argument to the Terminal of macOS. */
  private async launchTerminal(signal: AbortSignal): Promise<SetupResult> {
    const request = this.steps.postHelperSetup('/setup/open-claude-login-terminal', undefined, { signal });
    const result = await orUnreachable(request, 'Unknown error');
    if (signal.aborted || (!result.unreachable && !lacksRoute(result))) return result;
    const bridge = shellBridge();
    if (!bridge?.openClaudeLoginTerminal) throw new Error('Login terminal is unavailable in this build.');
    return askHost(bridge.openClaudeLoginTerminal, 'Unknown error');
  }

  private async reinstallClaudeCliInline(say: Say): Promise<boolean> {
    say('Claude Code is missing or broken — reinstalling...');
    const { success, error = 'unknown error' } = await this.reinstall(say);
    if (success) say('Claude Code reinstalled.');
    else
      say(
        `Could not reinstall Claude Code (${error}). Go back and reinstall it from the provider screen.`,
        'error',
      );
    return success;
  }

  private reinstall(say: Say): Promise<SetupResult> {
    return this.steps.reinstallClaudeCliViaHelper({
      onProgress: (progress) => say(formatClaudeReinstallProgress(progress)),
    });
  }

  private showReinstalling(claudeReinstallInFlight: boolean): void {
    this.claudeReinstallInFlight = claudeReinstallInFlight;
    byId('btn-reinstall-claude').textContent = claudeReinstallInFlight
      ? 'Reinstalling Claude Code...'
      : 'Claude Code broken or crashing? Reinstall it';
  }
}
