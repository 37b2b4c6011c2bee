/** Decides which step the user sees: at every start, after a sign-in, and when a step is done. */
import { delay } from '../core/delay.ts';
import type { Hub } from '../core/hub.ts';
import type { ProviderId } from '../core/records.ts';
import { byId } from '../ui/dom.ts';
import { isTyping } from '../ui/keys.ts';
import { findTopModal } from '../ui/modals.ts';
import { isShown, showChatScreen, showWelcomeScreen } from '../ui/screens.ts';
import {
  getVerifiedProviderAuthStatus,
  isKnownSignedOut,
  type LoginStatus,
  readProviderStatus,
} from './cli/provider-login.ts';
import {
  refreshAuthoritativeManagedCreditsState,
  shouldBypassProviderAuthForManagedCredits,
} from './managed-route.ts';
import {
  completeOnboarding,
  hasAdvancedInputPreference,
  isOnboardingComplete,
  shouldShowPluginSetup,
} from './onboarding-flags.ts';
import type { SetupSteps } from './setup-steps.ts';

/** An answer that the account owes is asked for again after this time. */
const ACCOUNT_RETRY_MS = 3000;

export class SetupRouter {
  private isAskingAccount = false;

  constructor(
    private readonly hub: Hub,
    private readonly steps: SetupSteps,
  ) {}

  async checkClaudeInstallation(): Promise<LoginStatus | undefined> {
    const { hub, steps } = this;
    if (!hub.apiKey) return void steps.showLoginSplash();
    // The answers below may take as long as they like: whoever has finished the setup is at work meanwhile.
    if (isOnboardingComplete()) this.openWorkspace();
    const { visit } = steps.stage;

    const provider = steps.getSelectedProvider();
    const status = await this.askCli(provider);
    void hub.refreshModelOptions();
    const showMissingStep = await this.findMissingStep(provider, status);
    // Wherever in the setup the user has gone by now, there they stay.
    if (visit.aborted) return status;
    if (!showMissingStep) await this.routeAfterProviderReady();
    else if (!isOnboardingComplete() || !this.isAtWork()) showMissingStep();
    return status;
  }

  private async askCli(provider: ProviderId): Promise<LoginStatus | undefined> {
    try {
      const status = await readProviderStatus(this.steps, provider);
      console.log(`[setup] ${provider}: installed ${status.installed}, signed in ${status.authenticated}`);
      return status;
    } catch (error) {
      console.warn('[setup] The host could not tell the state of the CLI:', error);
      return undefined;
    }
  }

  /** Null when the user can go on. One who returns can, unless the login is known to be gone. */
  private async findMissingStep(
    provider: ProviderId,
    status: LoginStatus | undefined,
  ): Promise<(() => void) | null> {
    const { hub, steps } = this;
    if (status?.installed && status.authenticated) {
      const verified = await getVerifiedProviderAuthStatus(hub, provider, status);
      if (verified.authenticated || (isOnboardingComplete() && !isKnownSignedOut(verified))) return null;
      return () => {
        steps.showAuthOptions(provider);
        steps.showProviderAuthFailure(provider, verified);
      };
    }
    if (status && (await shouldBypassProviderAuthForManagedCredits(hub, provider))) {
      if (!status.installed) void steps.startCodexCliBackgroundInstall('managed_credits_missing_codex_cli');
      return null;
    }
    if (isOnboardingComplete()) return null;
    return () => {
      if (status?.installed) steps.showAuthOptions(provider);
      else steps.showInstallScreen(provider);
      void this.goOnOnceOnCredits();
    };
  }

  /** The account's settings may come late, and with Quorvex Credits the user has no login for the screen that shows. */
  private async goOnOnceOnCredits(): Promise<void> {
    const { hub, steps } = this;
    if (this.isAskingAccount) return;
    this.isAskingAccount = true;
    let isManaged: boolean | null = null;
    while (isManaged === null && steps.stage.showsProviderStep) {
      await delay(ACCOUNT_RETRY_MS);
      // What an install leads to is decided when it has ended.
      if (steps.providerInstallInProgress || steps.getSelectedProvider() !== 'codex') continue;
      isManaged = await refreshAuthoritativeManagedCreditsState(hub);
    }
    this.isAskingAccount = false;
    if (isManaged && steps.stage.showsProviderStep) await this.checkClaudeInstallation();
  }

  /** A turn that lacks the login says so itself. */
  private isAtWork(): boolean {
    return isTyping() || findTopModal() !== undefined || this.hub.store.get('processingChatIds').size > 0;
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
    const isReturning = isOnboardingComplete();
    completeOnboarding();
    this.openWorkspace();
    if (!isReturning) return;
    this.announceOneModel().catch((error: unknown) => console.warn('[setup] No announcement:', error));
  }

  private openWorkspace(): void {
    const { stage } = this.steps;
    const wasCovered = stage.isUp;
    stage.leave();
    this.showMainView();
    if (!wasCovered) return;
    byId(isShown('chat-view') ? 'input-message' : 'btn-start-chat').focus();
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
