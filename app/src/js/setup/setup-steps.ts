import type { SetupFlowApi } from '../core/contracts/setup.ts';
import type { ProviderId } from '../core/records.ts';
import type { LoginStatus } from './cli/provider-login.ts';
import type { SetupStage } from './setup-stage.ts';

/** The setup as its own steps see it: each hands over to the next through this. */
export interface SetupSteps extends SetupFlowApi {
  readonly stage: SetupStage;
  /** A CLI is being installed on the install screen, or behind another one. */
  readonly providerInstallInProgress: boolean;
  getSelectedProvider(): ProviderId;
  routeAfterProviderReady(): Promise<void>;
  showLoginSplash(): void;
  showProviderAuthFailure(provider: ProviderId, status: LoginStatus): void;
  openCodexBrowserLogin(): Promise<void>;
  startCodexCliBackgroundInstall(source?: string): Promise<unknown> | null;
  showPluginSetup(): void;
  showStudioRestartSetup(): void;
}
