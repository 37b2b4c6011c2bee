/** The choice of a provider, and the one button that installs its CLI or goes on to its login. */
import type { InstallProgress } from '../../core/bridge.ts';
import type { SetupResult } from '../../core/contracts/setup.ts';
import { delay } from '../../core/delay.ts';
import { errorMessageOr } from '../../core/errors.ts';
import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import type { ProviderId } from '../../core/records.ts';
import { withTimeout } from '../../core/with-timeout.ts';
import { byId, setShown } from '../../ui/dom.ts';
import { askHost } from '../helper-setup.ts';
import { shouldBypassProviderAuthForManagedCredits } from '../managed-route.ts';
import { onClick, writeLine } from '../setup-controls.ts';
import type { SetupSteps } from '../setup-steps.ts';
import { claudeInstallPercent, formatClaudeReinstallProgress } from './claude-repair.ts';
import { type InstallRace, isTerminal, READING_PAUSE_MS } from './install-race.ts';
import {
  classifyInstallError,
  describeInstallProgress,
  type InstallError,
  setInstallButtonMode,
  showOutcome,
  showProgress,
  syncInstallScreenUI,
} from './install-view.ts';
import {
  getVerifiedProviderAuthStatus,
  type LoginStatus,
  readProviderStatus,
  readStatusAroundInstall,
  SIGNING_OUT,
  signOutOfCodex,
} from './provider-login.ts';

const PREPARATION_LIMIT_MS = 15 * 60_000;
const PREPARATION_INTERVAL_MS = 2500;

/** The install that owns the screen: one that the page sees to its end, or one that it only hears of from the host. */
interface RunningInstall {
  provider: ProviderId;
  ledBy: 'page' | 'host';
}

/** Rejects as soon as the signal aborts, whatever becomes of the work. */
function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason));
    work.then(resolve, reject);
  });
}

export class InstallScreen {
  private running: RunningInstall | null = null;
  private providerInstallError: InstallError | null = null;
  /** The helper's downloads have no deadline, since a slow line is no failure. The user may stop waiting. */
  private download = new AbortController();

  constructor(
    private readonly hub: Hub,
    private readonly steps: SetupSteps,
    private readonly race: InstallRace,
  ) {
    const bridge = shellBridge();
    bridge?.onClaudeInstallProgress((event) => this.handleInstallProgress(event, 'claude'));
    bridge?.onCodexInstallProgress((event) => this.handleInstallProgress(event, 'codex'));
    onClick('btn-install-provider-codex', () => this.running ?? this.show('codex'));
    onClick('btn-install-provider-claude', () => this.running ?? this.show('claude'));
    onClick('btn-codex-switch-account-install', () => this.running ?? this.switchCodexAccountFromInstall());
    onClick('btn-cancel-install', () => this.download.abort());
    onClick('btn-checksum-continue', () => this.acceptChecksumMismatch());
    onClick('btn-checksum-retry', () => this.installProviderCli());
  }

  get providerInstallInProgress(): boolean {
    return this.running !== null;
  }

  /** Shows the wanted provider's installation, or the one that still runs. */
  show(wanted: ProviderId): void {
    const provider = this.steps.setSelectedProvider(this.running?.provider ?? wanted);
    this.steps.stage.show('setup-install-screen');
    syncInstallScreenUI(provider);
    if (this.running) setInstallButtonMode(provider, 'installing');
    else this.updateInstallStepAction(provider);
  }

  async installProviderCli(): Promise<void> {
    if (this.running) return;
    const provider = this.steps.getSelectedProvider();
    this.race.forget(provider);
    showProgress('Checking install...', 0);
    await this.lead(provider, async () => {
      const status = await readStatusAroundInstall(this.steps, provider);
      if (status?.installed) return this.continueAfterProviderInstall(provider, status);
      const result = await this.downloadUnlessCancelled(provider);
      if (!result) return;
      if (!result.success) throw new Error(result.error);
      await this.finishInstall(provider);
    });
    // The button lost the keyboard while it was disabled.
    if (this.shows(provider) && document.activeElement?.matches('body, #btn-cancel-install')) {
      byId(
        this.providerInstallError?.type === 'checksum' ? 'btn-checksum-retry' : 'btn-install-claude',
      ).focus();
    }
  }

  /** An install that the host reported has ended, and somebody else has taken its result. */
  release(provider: ProviderId, result: SetupResult): void {
    if (this.running?.ledBy !== 'host' || this.running.provider !== provider) return;
    this.running = null;
    this.providerInstallError = result.success
      ? null
      : classifyInstallError(provider, result.error ?? 'Download failed');
    this.updateInstallStepAction(provider);
  }

  private shows(provider: ProviderId): boolean {
    return this.steps.stage.shows('setup-install-screen') && this.steps.getSelectedProvider() === provider;
  }

  private updateInstallStepAction(provider: ProviderId): void {
    if (!this.shows(provider)) return;
    setInstallButtonMode(provider, 'install');
    showOutcome(this.providerInstallError?.provider === provider ? this.providerInstallError : null);
    readProviderStatus(this.steps, provider).then(
      (status) => {
        if (this.shows(provider) && !this.running) syncInstallScreenUI(provider, status);
      },
      // The button still offers the install, which shows what fails.
      (error: unknown) => console.warn('[setup] The host could not tell the state of the CLI:', error),
    );
  }

  /** The screen belongs to this work until it is done. What it throws is the install's error. */
  private async lead(
    provider: ProviderId,
    work: () => Promise<void>,
    silentFailure = 'Unknown error',
  ): Promise<void> {
    this.running = { provider, ledBy: 'page' };
    this.providerInstallError = null;
    setInstallButtonMode(provider, 'installing');
    try {
      await work();
    } catch (error) {
      this.providerInstallError = classifyInstallError(provider, errorMessageOr(error, silentFailure));
    }
    this.running = null;
    this.updateInstallStepAction(provider);
    void this.hub.refreshModelOptions();
  }

  private async downloadUnlessCancelled(provider: ProviderId): Promise<SetupResult | null> {
    this.download = new AbortController();
    const { signal } = this.download;
    setShown('btn-cancel-install', true);
    try {
      return await this.downloadCli(provider, signal);
    } catch (error) {
      if (signal.aborted) return null;
      throw error;
    } finally {
      setShown('btn-cancel-install', false);
    }
  }

  private async downloadCli(provider: ProviderId, signal: AbortSignal): Promise<SetupResult> {
    const { steps, race } = this;
    showProgress('Downloading...', 'unknown');
    if (provider === 'codex') {
      const install = steps.installCodexCliViaShellOrHelper(signal);
      return race.awaitProviderInstallResult(untilAborted(install, signal), provider);
    }
    if (provider === 'claude') await untilAborted(this.prepareClaudeCodeInstall(signal), signal);
    let isDecided = false;
    const install = steps.reinstallClaudeCliViaHelper({
      signal,
      onProgress(progress) {
        if (isDecided || signal.aborted) return;
        showProgress(formatClaudeReinstallProgress(progress), claudeInstallPercent(progress));
      },
    });
    const result = await race.awaitProviderInstallResult(untilAborted(install, signal), provider);
    isDecided = true;
    return result;
  }

  /** The helper first readies what Claude Code needs on this machine. */
  private async prepareClaudeCodeInstall(signal: AbortSignal): Promise<void> {
    const deadline = Date.now() + PREPARATION_LIMIT_MS;
    while (Date.now() < deadline) {
      const answer = await withTimeout(
        this.steps.postHelperSetup('/setup/prepare-claude-code', undefined, { signal }),
        deadline - Date.now(),
      );
      if (!answer) break;
      if (answer.ready === true || answer.success) return showProgress('Downloading Claude Code...', 15);
      if (answer.error) throw new Error(answer.error);
      showProgress(
        answer.preparing === true ? 'Preparing Claude Code...' : 'Starting Claude Code setup...',
        12,
      );
      await delay(PREPARATION_INTERVAL_MS);
    }
    throw new Error('Claude Code setup preparation timed out');
  }

  private async finishInstall(provider: ProviderId): Promise<void> {
    showProgress('Installed successfully!', 100);
    const status = await readStatusAroundInstall(this.steps, provider);
    await this.continueAfterProviderInstall(provider, status ?? { installed: true, authenticated: false });
  }

  private async continueAfterProviderInstall(provider: ProviderId, status: LoginStatus): Promise<void> {
    const { hub, steps } = this;
    const say = (text: string) => showProgress(text);
    const verified = await getVerifiedProviderAuthStatus(hub, provider, status, { say });
    const canGoOn =
      verified.authenticated || (await shouldBypassProviderAuthForManagedCredits(hub, provider));
    await delay(READING_PAUSE_MS);
    if (!this.shows(provider)) return;
    if (canGoOn) return steps.routeAfterProviderReady();
    steps.showAuthOptions(provider);
    // Only a login that was there can have failed.
    if (status.authenticated) steps.showProviderAuthFailure(provider, verified);
  }

  private handleInstallProgress(event: InstallProgress, provider: ProviderId): void {
    const isTaken = this.race.record(provider, event);
    const isOnScreen = this.shows(provider);
    if (isOnScreen)
      showProgress(describeInstallProgress(event), 'percent' in event ? event.percent : undefined);
    // The host can't be told to stop, and gives up by itself when its download stalls.
    if (this.running?.provider === provider) setShown('btn-cancel-install', false);
    if (isTaken || this.running?.ledBy === 'page') return;
    if (!isTerminal(event) && !isOnScreen) return;
    // An install that the host began by itself, or that has outlived a reload, takes the screen over.
    if (isOnScreen) {
      this.running = { provider, ledBy: 'host' };
      this.providerInstallError = null;
      setInstallButtonMode(provider, 'installing');
    }
    if (event.status === 'error')
      this.release(provider, { success: false, error: event.message || undefined });
    if (event.status !== 'complete') return;
    if (isOnScreen) void this.completeProviderInstallFromProgress(provider);
    else this.release(provider, { success: true });
  }

  private completeProviderInstallFromProgress(provider: ProviderId): Promise<void> {
    const complete = async () => {
      await delay(READING_PAUSE_MS);
      if (this.shows(provider)) await this.finishInstall(provider);
    };
    return this.lead(provider, complete, 'Install completion failed');
  }

  /** The user keeps the host's download although its checksum differs from the announced one. */
  private async acceptChecksumMismatch(): Promise<void> {
    const provider = this.steps.getSelectedProvider();
    this.providerInstallError = null;
    showOutcome(null);
    const result = await askHost(() => shellBridge()?.acceptChecksumMismatch?.(), 'Unknown error');
    if (!this.shows(provider) || this.running) return;
    if (result.success) await this.lead(provider, () => this.finishInstall(provider));
    else writeLine('install-progress-text', `Failed: ${result.error}`, 'error');
  }

  /** A Codex CLI that is signed in skips the login screen, so its account is unlinked here. */
  private async switchCodexAccountFromInstall(): Promise<void> {
    const { steps } = this;
    const { visit } = steps.stage;
    writeLine('install-progress-text', SIGNING_OUT);
    const failure = await signOutOfCodex(steps);
    if (!failure) void this.hub.refreshModelOptions();
    if (visit.aborted) return;
    if (failure) return writeLine('install-progress-text', failure, 'error');
    steps.showAuthOptions('codex');
    await steps.openCodexBrowserLogin();
  }
}
