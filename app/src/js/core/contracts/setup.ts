/** First run, sign-in, CLI installation and Rojo, as other features use them. */
import type { ClaudeCliStatus, CodexCliStatus } from '../bridge.ts';
import type { ProviderId } from '../records.ts';

export interface SetupResult {
  success: boolean;
  error?: string;
  version?: string;
  inProgress?: boolean;
  [field: string]: unknown;
}

export interface SetupRequestOptions {
  signal?: AbortSignal;
  /** Asks for a stream of progress, whose payloads belong to the route. */
  onProgress?: (progress: unknown) => void;
  /** What to say when the stream ends without a result. */
  streamClosedError?: string;
}

export interface UpdateStatus {
  phase: string;
  message: string;
  elapsedMs: number;
  timeoutMs: number;
}

/** The helper's newest word on a reinstall of Claude Code. Any field may be missing. */
export interface ClaudeReinstallProgress {
  /** Whole seconds since the reinstall began. */
  elapsedSeconds?: number;
  [field: string]: unknown;
}

export interface ClaudeReinstallOptions {
  /** Called at once, at every event of the helper and every second. */
  onProgress?: (progress: ClaudeReinstallProgress) => void;
  signal?: AbortSignal;
}

export interface SetupFlowApi {
  /** Decides which setup screen covers the main view, and may take as long as the agent's CLI; never waits for the user. */
  checkClaudeInstallation(): Promise<unknown>;
  getProviderStatus(
    provider: ProviderId,
    askAnew?: boolean,
  ): Promise<ClaudeCliStatus | CodexCliStatus | null>;
  getHelperSetup(path: string): Promise<SetupResult>;
  postHelperSetup(path: string, body?: object, options?: SetupRequestOptions): Promise<SetupResult>;
  updateCodexCliViaHelperOrShell(options: {
    onStatus?: (status: UpdateStatus) => void;
    timeoutMs?: number;
  }): Promise<SetupResult>;
  /** The signal ends the request to the helper; the host's installer can't be told to stop. */
  installCodexCliViaShellOrHelper(signal?: AbortSignal): Promise<SetupResult>;
  getCodexCliBackgroundInstallPromise(): Promise<SetupResult> | null;
  /** Never rejects. */
  reinstallClaudeCliViaHelper(options?: ClaudeReinstallOptions): Promise<SetupResult>;
  formatClaudeReinstallProgress(progress: ClaudeReinstallProgress): string;
  /** The helper's Codex sign-in, with `running` while it waits for the user. Null when the helper is out of reach. */
  getCodexBrowserLoginStatus(): Promise<SetupResult | null>;
  setSelectedProvider(provider: string): ProviderId;
  showInstallScreen(provider?: ProviderId): void;
  showAuthOptions(provider?: ProviderId): void;
  openProviderLogin(provider: ProviderId): Promise<void>;
  installProviderCli(): Promise<void>;
  handleAuthAction(): void;
  reinstallClaudeCliFromAuthScreen(): Promise<void>;
  saveSetupApiKey(): void;
  installPlugin(): Promise<void>;
  confirmPluginAlreadyInstalled(): Promise<void>;
  /** Without `isAsked` the step leaves those alone who write. */
  showAdvancedInputSetup(options?: { isAsked?: boolean }): Promise<void>;
  isAdvancedInputCompleted(): boolean;
  /** Whether the helper has heard from Roblox Studio. Rejects when the helper can't tell. */
  getAdvancedInputConnectionStatus(): Promise<boolean>;
  completeAdvancedInputSetup(): Promise<void>;
  skipAdvancedInputSetup(): void;
  showWelcome(): void;
}

export interface RojoManagerApi {
  running: boolean;
  updateButton(): void;
  checkStatus(): Promise<void>;
  toggle(): Promise<void>;
  /** Ends the server if it serves this folder. */
  stopServing(folder: string): Promise<void>;
  showContextMenu(x: number, y: number): void;
  hideContextMenu(): void;
  showLogsModal(): void;
  closeLogsModal(): void;
  clearLogs(): void;
  addLog(type: string, text: string): void;
  showError(message: string, details?: string): void;
  closeErrorModal(): void;
  closeSetupModal(): void;
}
