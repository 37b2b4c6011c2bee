import type { HostWindow } from '../platform/host-platform.ts';
import type {
  BridgeRequests,
  ClaudeCliStatus,
  CodexCliStatus,
  CodexThreadCloneResult,
  InstallProgress,
  PluginInstallResult,
  PluginStatus,
  Result,
  RojoStartResult,
  RojoStatus,
  SystemClaudeCheck,
} from '../src/js/core/bridge.ts';
import type { PluginOptions } from './plugin-installer.ts';
import * as pluginInstaller from './plugin-installer.ts';
import * as rojo from './rojo.ts';

export type ReportProgress = (progress: InstallProgress) => void;

/**
 * The programs that the host installs, starts and asks: all that start-up, bridge and cleanup call of them, module by
 * module. What runs an external command does so asynchronously.
 */
export interface Runtimes {
  /** A Claude Code CLI that the user installed. */
  claudeCli: {
    setUserDataPath(userDataPath: string): void;
    checkClaudeCLI(): Promise<unknown>;
    checkFullInstallation(): Promise<SystemClaudeCheck>;
  };
  /** The Claude Code CLI in the user-data folder. */
  claudeManager: {
    init(options: { userDataPath: string }): void;
    isClaudeInstalled(): boolean;
    /** Resolves to the path of the installed program; rejects with a message that the page knows. */
    downloadClaudeBinary(report: ReportProgress): Promise<string>;
    updateClaudeBinary(): Promise<boolean>;
    acceptChecksumMismatch(): string | Promise<string>;
    getStatus(): Promise<ClaudeCliStatus>;
    saveApiKey(apiKey: string): void | Promise<void>;
    getSavedApiKey(): string | null;
  };
  /** The Codex CLI in the user-data folder. */
  codexManager: {
    init(options: { userDataPath: string }): void;
    isCodexInstalled(): boolean;
    downloadCodexBinary(report: ReportProgress): Promise<string>;
    updateCodexBinary(): Promise<boolean>;
    getStatus(): Promise<CodexCliStatus>;
  };
  codexRewind: {
    cloneThreadForRewind(
      options: Parameters<BridgeRequests['cloneCodexThreadForRewind']>[0],
    ): Promise<CodexThreadCloneResult>;
    deleteClonedRollout(path: string): Promise<Result<{ notFound?: true }>>;
  };
  loginTerminals: {
    openClaudeLoginTerminal(): Promise<Result>;
    openCodexLoginTerminal(): Promise<Result>;
  };
  pluginInstaller: {
    init(options: PluginOptions): void;
    installPlugin(): Promise<PluginInstallResult>;
    getPluginStatus(): Promise<PluginStatus>;
  };
  rojo: {
    setMainWindow(window: HostWindow): void;
    startRojo(projectDir: string): Promise<RojoStartResult>;
    stopRojo(): Promise<Result<{ running: false }>>;
    getRojoStatus(): RojoStatus;
    /** For the exit: returns at once, the server is being stopped. */
    killRojoServer(): void;
  };
}

const notAvailable = (what: string) => `${what} is not available yet`;
const reject = (what: string) => Promise.reject(new Error(notAvailable(what)));
const fail = (what: string) => Promise.resolve({ success: false, error: notAvailable(what) } as const);

export const runtimes: Runtimes = {
  claudeCli: {
    setUserDataPath() {},
    checkClaudeCLI: () => Promise.resolve(null),
    checkFullInstallation: () => Promise.resolve({ claude: null, ready: false }),
  },
  claudeManager: {
    init() {},
    isClaudeInstalled: () => false,
    downloadClaudeBinary: () => reject('The Claude Code installation'),
    updateClaudeBinary: () => Promise.resolve(false),
    acceptChecksumMismatch: () => reject('The Claude Code installation'),
    getStatus: () =>
      Promise.resolve({
        installed: false,
        version: null,
        authenticated: false,
        needsGitBash: false,
        testOutput: '',
      }),
    saveApiKey: () => reject('Saving a Claude API key'),
    getSavedApiKey: () => null,
  },
  codexManager: {
    init() {},
    isCodexInstalled: () => false,
    downloadCodexBinary: () => reject('The Codex installation'),
    updateCodexBinary: () => Promise.resolve(false),
    getStatus: () =>
      Promise.resolve({
        installed: false,
        version: null,
        authenticated: false,
        testOutput: '',
        accountPlanRaw: '',
        accountPlan: '',
        accountEmail: '',
        accountId: '',
        authPath: '',
        lastRefresh: '',
      }),
  },
  codexRewind: {
    cloneThreadForRewind: () => reject('Rewinding a Codex session'),
    deleteClonedRollout: () => reject('Rewinding a Codex session'),
  },
  loginTerminals: {
    openClaudeLoginTerminal: () => fail('The Claude Code sign-in'),
    openCodexLoginTerminal: () => fail('The Codex sign-in'),
  },
  pluginInstaller,
  rojo,
};
