import type { HostWindow } from '../platform/host-platform.ts';
import type {
  ClaudeCliCheckResult,
  ClaudeCliStatus,
  CodexCliStatus,
  CodexThreadCloneResult,
  FullInstallationCheck,
  InstallProgress,
  PluginInstallResult,
  PluginStatus,
  Result,
  RojoStartResult,
  RojoStatus,
} from '../src/js/core/bridge.ts';
import * as claudeCli from './claude-cli.ts';
import type { ClaudeOptions } from './claude-manager.ts';
import * as claudeManager from './claude-manager.ts';
import type { CodexOptions } from './codex-manager.ts';
import * as codexManager from './codex-manager.ts';
import * as codexRewind from './codex-rewind.ts';
import * as loginTerminals from './login-terminals.ts';
import type { PluginOptions } from './plugin-installer.ts';
import * as pluginInstaller from './plugin-installer.ts';
import * as rojo from './rojo.ts';

export type ReportProgress = (progress: InstallProgress) => void;

/**
 * The programs that the host installs, starts and asks: all that start-up, bridge and cleanup call of them, module by
 * module. What runs an external command does so asynchronously.
 */
export interface Runtimes {
  /** Any Claude Code CLI on this machine. */
  claudeCli: {
    setUserDataPath(userDataPath: string): void;
    checkClaudeCLI(): Promise<ClaudeCliCheckResult>;
    checkFullInstallation(): Promise<FullInstallationCheck>;
    resetClaudeVerified(): Promise<void>;
  };
  /** The Claude Code CLI in the user-data folder. */
  claudeManager: {
    init(options: ClaudeOptions): void;
    isClaudeInstalled(): boolean;
    /** Resolves to the path of the installed program; rejects with a message that the page knows. */
    downloadClaudeBinary(report: ReportProgress): Promise<string>;
    updateClaudeBinary(): Promise<boolean>;
    acceptChecksumMismatch(): Promise<string>;
    getStatus(): Promise<ClaudeCliStatus>;
    saveApiKey(apiKey: string): Promise<void>;
    getSavedApiKey(): Promise<string | null>;
  };
  /** The Codex CLI in the user-data folder. */
  codexManager: {
    init(options: CodexOptions): void;
    isCodexInstalled(): boolean;
    downloadCodexBinary(report: ReportProgress): Promise<string>;
    updateCodexBinary(): Promise<boolean>;
    getStatus(): Promise<CodexCliStatus>;
  };
  codexRewind: {
    cloneThreadForRewind(request: unknown): Promise<CodexThreadCloneResult>;
    deleteClonedRollout(path: unknown): Promise<Result<{ notFound?: true }>>;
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

export const runtimes: Runtimes = {
  claudeCli,
  claudeManager,
  codexManager,
  codexRewind,
  loginTerminals,
  pluginInstaller,
  rojo,
};
