/*
 * Wires the setup steps together and stands between them as the one object they all know. The
 * constructor builds a router, the screens and the installers, and most of them receive this
 * object as their SetupSteps, so one step reaches another by a call here and not by a direct
 * reference. Control usually starts in checkClaudeInstallation: the router asks for the CLI
 * status, shows a missing step or moves on through routeAfterProviderReady, and ends in
 * showWelcome. Shared state is small: the stage, the chosen provider, which is also kept in
 * storage, and the install race.
 */
import type {
  ClaudeReinstallOptions,
  ClaudeReinstallProgress,
  SetupRequestOptions,
  SetupResult,
} from '../core/contracts/setup.ts';
import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';
import type { ProviderId } from '../core/records.ts';
import { getRaw, KEYS, set } from '../core/storage.ts';
import { normalizeModelProvider } from '../models/model-catalog.ts';
import { AuthScreen } from './cli/auth-screen.ts';
import { formatClaudeReinstallProgress, reinstallClaudeCliViaHelper } from './cli/claude-repair.ts';
import { CodexBackgroundInstall } from './cli/codex-background-install.ts';
import { installCodexCli } from './cli/codex-install.ts';
import { CodexUpdater, type UpdateOptions } from './cli/codex-update.ts';
import { InstallRace } from './cli/install-race.ts';
import { InstallScreen } from './cli/install-screen.ts';
import type { LoginStatus } from './cli/provider-login.ts';
import { getHelperSetup, postHelperSetup } from './helper-setup.ts';
import { isAdvancedInputCompleted } from './onboarding-flags.ts';
import { SetupRouter } from './setup-router.ts';
import { SetupStage } from './setup-stage.ts';
import type { SetupSteps } from './setup-steps.ts';
import { SignInScreens } from './sign-in/sign-in-screens.ts';
import { AdvancedInputStep, getAdvancedInputConnectionStatus } from './studio/advanced-input-step.ts';
import { removeBootstrapFile } from './studio/plugin-install.ts';
import { PluginStep } from './studio/plugin-step.ts';
import { RestartStep } from './studio/restart-step.ts';

/** From an empty profile to the chat: account, agent CLI, Studio. Each step is a module of its own. */
export class SetupFlow implements SetupSteps {
  /**
   * A field initializer, so the stage exists before the constructor body hands this object to the
   * router and the screens, which may read it at once.
   */
  readonly stage = new SetupStage();
  /**
   * A missing or empty stored value falls back to 'codex'. The stored text is normalized as well,
   * so both sources pass the same check before use as a provider.
   */
  private selectedSetupProvider = normalizeModelProvider(getRaw(KEYS.setupProvider) || 'codex');
  /**
   * Bound once so that it can be passed on as a plain function. It must stay above codexUpdater,
   * because field initializers run in order and that one reads it.
   */
  private readonly post = this.postHelperSetup.bind(this);
  private readonly codexUpdater = new CodexUpdater(this.post);
  private readonly router: SetupRouter;
  private readonly signIn: SignInScreens;
  private readonly install: InstallScreen;
  private readonly backgroundInstall: CodexBackgroundInstall;
  private readonly auth: AuthScreen;
  private readonly plugin: PluginStep;
  private readonly restart: RestartStep;
  private readonly advancedInput: AdvancedInputStep;

  constructor(private readonly hub: Hub) {
    // One race object for both the install screen and the background install. With one each,
    // neither could learn of the other's run through it.
    const race = new InstallRace();
    this.router = new SetupRouter(hub, this);
    this.signIn = new SignInScreens(hub, this);
    this.install = new InstallScreen(hub, this, race);
    // The callback hands the background result for Codex to the install screen. It looks up
    // this.install only when it runs.
    this.backgroundInstall = new CodexBackgroundInstall(hub, this, race, (result) =>
      this.install.release('codex', result),
    );
    this.auth = new AuthScreen(hub, this);
    this.plugin = new PluginStep(hub, this);
    this.restart = new RestartStep(this);
    this.advancedInput = new AdvancedInputStep(hub, this);

    // Without an account key the stage is set waiting here, but no step is chosen yet: the router
    // does that in checkClaudeInstallation, which the constructor does not call.
    if (!hub.apiKey) this.stage.wait();
    // A bootstrap file that a reload or a crash has left holds the account key.
    void removeBootstrapFile();
  }

  // ---- the way through the steps

  checkClaudeInstallation(): Promise<LoginStatus | undefined> {
    return this.router.checkClaudeInstallation();
  }
  routeAfterProviderReady(): Promise<void> {
    return this.router.routeAfterProviderReady();
  }
  showWelcome(): void {
    this.router.showWelcome();
  }

  // ---- the helper's setup routes

  getHelperSetup(path: string): Promise<SetupResult> {
    // The address is read from the hub at each call, so a changed wsUrl counts from the next
    // request on.
    return getHelperSetup(this.hub.wsUrl, path);
  }
  postHelperSetup(path: string, body?: object, options?: SetupRequestOptions): Promise<SetupResult> {
    return postHelperSetup(this.hub.wsUrl, path, body, options);
  }

  // ---- the account

  showLoginSplash(): void {
    this.signIn.showLoginSplash();
  }
  saveSetupApiKey(): void {
    this.signIn.saveSetupApiKey();
  }

  // ---- the agent CLIs

  getSelectedProvider(): ProviderId {
    return this.selectedSetupProvider;
  }
  /**
   * Callers should go on with the returned value, since normalizing may change the argument. The
   * same value is stored, and the next start reads it back.
   */
  setSelectedProvider(provider: string): ProviderId {
    this.selectedSetupProvider = normalizeModelProvider(provider);
    set(KEYS.setupProvider, this.selectedSetupProvider);
    return this.selectedSetupProvider;
  }
  /**
   * Null means that the shell gave no answer: there is no bridge, it lacks the method, or the
   * status itself came back empty. A rejected status call is passed on to the caller.
   */
  async getProviderStatus(provider: ProviderId, askAnew = false) {
    const bridge = shellBridge();
    // Only the Claude query takes askAnew; for Codex the flag has no effect.
    const status =
      provider === 'codex' ? bridge?.getCodexCliStatus?.() : bridge?.getClaudeCliStatus?.(askAnew);
    return (await status) ?? null;
  }
  /**
   * While this is true, the router's wait for the account's settings skips its turn, so an install
   * under way is not cut short by a change of step.
   */
  get providerInstallInProgress(): boolean {
    return this.install.providerInstallInProgress;
  }
  /**
   * The default is evaluated at each call, so it follows the latest choice made through
   * setSelectedProvider.
   */
  showInstallScreen(provider = this.selectedSetupProvider): void {
    this.install.show(provider);
  }
  installProviderCli(): Promise<void> {
    return this.install.installProviderCli();
  }
  installCodexCliViaShellOrHelper(signal?: AbortSignal): Promise<SetupResult> {
    return installCodexCli(this.post, {
      signal,
      onProgress: (progress) => this.hub.messageSender.handleManagedRuntimeInstallProgress(progress),
    });
  }
  updateCodexCliViaHelperOrShell(options: UpdateOptions): Promise<SetupResult> {
    return this.codexUpdater.update(options);
  }
  startCodexCliBackgroundInstall(source = 'setup'): Promise<SetupResult> | null {
    return this.backgroundInstall.start(source);
  }
  getCodexCliBackgroundInstallPromise(): Promise<SetupResult> | null {
    return this.backgroundInstall.backgroundCodexInstallPromise;
  }
  reinstallClaudeCliViaHelper(options?: ClaudeReinstallOptions): Promise<SetupResult> {
    return reinstallClaudeCliViaHelper(this.post, options);
  }
  formatClaudeReinstallProgress(progress: ClaudeReinstallProgress): string {
    return formatClaudeReinstallProgress(progress);
  }

  // ---- the login at a provider

  showAuthOptions(provider = this.selectedSetupProvider): void {
    this.auth.show(provider);
  }
  showProviderAuthFailure(provider: ProviderId, status: LoginStatus): void {
    this.auth.showProviderAuthFailure(provider, status);
  }
  openProviderLogin(provider: ProviderId): Promise<void> {
    return this.auth.openProviderLogin(provider);
  }
  openCodexBrowserLogin(): Promise<void> {
    return this.auth.openCodexBrowserLogin();
  }
  /**
   * A rejected request becomes null, so whoever polls this needs no catch but cannot tell why the
   * answer is absent.
   */
  getCodexBrowserLoginStatus(): Promise<SetupResult | null> {
    return this.getHelperSetup('/setup/codex-login/status').catch(() => null);
  }
  handleAuthAction(): void {
    void this.auth.recheckAuth();
  }
  reinstallClaudeCliFromAuthScreen(): Promise<void> {
    return this.auth.reinstallClaudeCliFromAuthScreen();
  }

  // ---- Roblox Studio

  showPluginSetup(): void {
    this.plugin.show();
  }
  installPlugin(): Promise<void> {
    return this.plugin.installPlugin();
  }
  confirmPluginAlreadyInstalled(): Promise<void> {
    return this.plugin.confirmPluginAlreadyInstalled();
  }
  showStudioRestartSetup(): void {
    this.restart.show();
  }
  showAdvancedInputSetup(options?: { isAsked?: boolean }): Promise<void> {
    return this.advancedInput.show(options);
  }
  isAdvancedInputCompleted(): boolean {
    // The bare name is the imported function, not this method, so the call does not recurse.
    // Writing this. in front would make it endless.
    return isAdvancedInputCompleted();
  }
  getAdvancedInputConnectionStatus(): Promise<boolean> {
    return getAdvancedInputConnectionStatus(this.hub.wsUrl);
  }
  completeAdvancedInputSetup(): Promise<void> {
    return this.advancedInput.complete();
  }
  skipAdvancedInputSetup(): void {
    this.advancedInput.skip();
  }
}
