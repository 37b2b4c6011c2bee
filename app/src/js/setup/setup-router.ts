/** Decides which step the user sees: at every start, after a sign-in, and when a step is done. */
import type { Hub } from '../core/hub.ts';
import type { ProviderId } from '../core/records.ts';
import { scrollChatMessagesToEnd } from '../ui/chat-scroll.ts';
import { byId } from '../ui/dom.ts';
import { isShown, showChatScreen, showWelcomeScreen } from '../ui/screens.ts';
import {
  CLAUDE_PROBE_WAIT_MS,
  getVerifiedProviderAuthStatus,
  type LoginStatus,
  readProviderStatus,
} from './cli/provider-login.ts';
import { shouldBypassProviderAuthForManagedCredits } from './managed-route.ts';
import {
  completeOnboarding,
  hasAdvancedInputPreference,
  isOnboardingComplete,
  shouldShowPluginSetup,
} from './onboarding-flags.ts';
import type { SetupSteps } from './setup-steps.ts';

export class SetupRouter {
  /** Asked for ahead of the first routing, and good for that one only. */
  private earlyStatus: { provider: ProviderId; status: Promise<LoginStatus | undefined> } | null = null;

  constructor(
    private readonly hub: Hub,
    private readonly steps: SetupSteps,
  ) {}

  /** A returning user gets to the chats even when the provider is missing or signed out. */
  private shouldAllowUnavailableProviderShell(): boolean {
    return Boolean(this.hub.apiKey) && isOnboardingComplete();
  }

  askCliEarly(): void {
    const provider = this.steps.getSelectedProvider();
    if (this.hub.apiKey) this.earlyStatus = { provider, status: this.askCli(provider) };
  }

  private askCli(provider: ProviderId): Promise<LoginStatus | undefined> {
    return readProviderStatus(this.steps, provider).catch((error: unknown) => {
      console.warn('[setup] The host could not tell the state of the CLI:', error);
      return undefined;
    });
  }

  async checkClaudeInstallation(): Promise<LoginStatus | undefined> {
    const { hub, steps, earlyStatus } = this;
    this.earlyStatus = null;
    if (!hub.apiKey) return void steps.showLoginSplash();
    // The answers below may take seconds, and the window isn't blank for them.
    if (!steps.stage.isUp) this.showMainView();

    const provider = steps.getSelectedProvider();
    const status = await (earlyStatus?.provider === provider ? earlyStatus.status : this.askCli(provider));
    if (!status) return void (await this.goOnWithout(() => steps.showInstallScreen(provider)));
    console.log(`[setup] ${provider}: installed ${status.installed}, signed in ${status.authenticated}`);
    if (status.installed && status.authenticated) return this.routeSignedIn(provider, status);

    void hub.refreshModelOptions();
    if (await shouldBypassProviderAuthForManagedCredits(hub, provider)) {
      if (!status.installed) void steps.startCodexCliBackgroundInstall('managed_credits_missing_codex_cli');
      await this.routeAfterProviderReady();
    } else if (status.installed) {
      await this.goOnWithout(() => steps.showAuthOptions(provider));
    } else {
      await this.goOnWithout(() => steps.showInstallScreen(provider));
    }
    return status;
  }

  async routeAfterProviderReady(): Promise<void> {
    const { steps } = this;
    if (!this.hub.apiKey) return steps.showLoginSplash();
    if (shouldShowPluginSetup()) return steps.showPluginSetup();
    if (!hasAdvancedInputPreference()) return steps.showAdvancedInputSetup();
    this.showWelcome();
  }

  /** The end of the setup: the window is the user's. */
  showWelcome(): void {
    const { stage } = this.steps;
    const isReturning = isOnboardingComplete();
    const wasCovered = stage.isUp;
    completeOnboarding();
    stage.leave();
    this.showMainView();
    if (wasCovered) {
      // A chat that was opened behind the setup had no height to scroll in.
      scrollChatMessagesToEnd();
      byId(isShown('chat-view') ? 'input-message' : 'btn-start-chat').focus();
    }
    if (!isReturning) return;
    this.announceOneModel().catch((error: unknown) => console.warn('[setup] No announcement:', error));
  }

  private async routeSignedIn(provider: ProviderId, status: LoginStatus): Promise<LoginStatus> {
    const { hub, steps } = this;
    const verified = await getVerifiedProviderAuthStatus(hub, provider, status, {
      timeoutMs: CLAUDE_PROBE_WAIT_MS,
    });
    void hub.refreshModelOptions();
    if (verified.authenticated) {
      void this.routeAfterProviderReady();
    } else {
      steps.showAuthOptions(provider);
      steps.showProviderAuthFailure(provider, verified);
    }
    return verified;
  }

  private async goOnWithout(showMissingStep: () => void): Promise<void> {
    if (this.shouldAllowUnavailableProviderShell()) await this.routeAfterProviderReady();
    else showMissingStep();
  }

  /** Whoever has begun to write before the chats were loaded keeps the composer. */
  private showMainView(): void {
    if (this.hub.activeChat || isShown('chat-view')) showChatScreen();
    else showWelcomeScreen();
  }

  private async announceOneModel(): Promise<void> {
    if (!(await this.hub.maybeShowAstraAnnouncement())) await this.hub.maybeShowFable51Announcement();
  }
}
