/** The host's side of the bridge: every request of the page, who may make it and what answers it. */
import { join } from 'node:path';
import type { HostPlatform } from '../../platform/host-platform.ts';
import { type BridgeRequests, REQUEST_CHANNELS } from '../../src/js/core/bridge.ts';
import { errorMessage } from '../../src/js/core/errors.ts';
import * as claudeCli from '../agent-cli/claude-cli.ts';
import * as claudeManager from '../agent-cli/claude-manager.ts';
import { installCli } from '../agent-cli/cli-installs.ts';
import * as codexManager from '../agent-cli/codex-manager.ts';
import * as codexRewind from '../agent-cli/codex-rewind.ts';
import * as loginTerminals from '../agent-cli/login-terminals.ts';
import type { Launch } from '../config.ts';
import { getWsUrl } from '../helper/helper-server.ts';
import { getSetting, setSetting } from '../settings-store.ts';
import * as pluginInstaller from '../studio/plugin.ts';
import * as rojo from '../studio/rojo.ts';
import { deleteSecret, readSecrets, writeSecret } from '../system/secrets.ts';
import {
  focusMainWindow,
  getMainWindow,
  isTrustedCaller,
  noteCallOfPage,
  sendToPage,
} from './main-window.ts';
import { openExternal } from './open-external.ts';
import { deleteFile, isDirectory, readFile, writeFile } from './page-files.ts';
import { confirmSaveBeforeExit, whenHandedOverFilesAreWritten } from './page-save.ts';
import { createPageStorage } from './page-storage.ts';
import { logRendererDiagnostic } from './renderer-log.ts';
import { isWindows11 } from './window-effects.ts';

/** What the page sends is checked by whoever uses it. */
type Operations = {
  [Method in keyof BridgeRequests]: (
    ...args: unknown[]
  ) => ReturnType<BridgeRequests[Method]> | Promise<ReturnType<BridgeRequests[Method]>>;
};

/** Turns a failure into the result object that the page expects. */
async function asResult<T>(
  job: () => Promise<T>,
  log?: string,
): Promise<T | { success: false; error: string }> {
  try {
    return await job();
  } catch (error) {
    if (log) console.error(log, error);
    return { success: false, error: errorMessage(error) };
  }
}

function createOperations(platform: HostPlatform, launch: Launch): Operations {
  const pageStorage = createPageStorage(join(platform.app.getPath('userData'), 'quorvex-page-storage.json'));
  return {
    getWsUrl,
    getConfig: () => launch.config,
    getTheme: () => (platform.nativeTheme.shouldUseDarkColors ? 'dark' : 'light'),

    /** A reloaded page asks this before it reads its chats, and must find what the page before it left. */
    async getUserDataPath() {
      await whenHandedOverFilesAreWritten();
      return platform.app.getPath('userData');
    },

    async selectDirectory() {
      const window = getMainWindow();
      if (!window) return null;
      const { canceled, filePaths } = await platform.dialog.showOpenDialog(window, {
        title: 'Select Roblox Project Directory',
        properties: ['openDirectory'],
      });
      return canceled ? null : (filePaths[0] ?? null);
    },

    minimize: () => getMainWindow()?.minimize(),
    maximize() {
      const window = getMainWindow();
      if (window?.isMaximized()) window.unmaximize();
      else window?.maximize();
    },
    close: () => getMainWindow()?.close(),
    focusWindow: focusMainWindow,

    isWindows11: () => isWindows11(),
    getTransparencySetting: () => getSetting('transparencyEnabled'),
    async setTransparencySetting(wanted) {
      await setSetting('transparencyEnabled', wanted);
      const stored = getSetting('transparencyEnabled');
      sendToPage('transparency-setting', stored);
      return stored;
    },

    async checkClaude(forceRecheck) {
      if (forceRecheck === true) await claudeCli.resetClaudeVerified();
      const result = await claudeCli.checkFullInstallation();
      console.log('Claude CLI check result:', JSON.stringify(result, null, 2));
      return result;
    },
    installClaudeCli: () =>
      installCli('claude', claudeManager.downloadClaudeBinary, (progress) =>
        sendToPage('claude-install-progress', progress),
      ),
    acceptChecksumMismatch: () =>
      asResult(async () => {
        await claudeManager.acceptChecksumMismatch();
        return { success: true };
      }),
    getClaudeCliStatus: (askAnew) => claudeManager.getStatus(askAnew === true),
    openClaudeLoginTerminal: () => loginTerminals.openClaudeLoginTerminal(),
    saveApiKeyAuth: (apiKey) =>
      asResult(async () => {
        if (typeof apiKey !== 'string') throw new Error('The API key must be a text');
        await claudeManager.saveApiKey(apiKey);
        return { success: true };
      }),

    installCodexCli: () =>
      installCli('codex', codexManager.downloadCodexBinary, (progress) =>
        sendToPage('codex-install-progress', progress),
      ),
    getCodexCliStatus: () => codexManager.getStatus(),
    openCodexLoginTerminal: () => loginTerminals.openCodexLoginTerminal(),
    cloneCodexThreadForRewind: (options) =>
      asResult(
        () => codexRewind.cloneThreadForRewind(options),
        '[CODEX-REWIND] Failed to clone Codex rollout:',
      ),
    deleteCodexClonedRollout: (path) =>
      asResult(
        () => codexRewind.deleteClonedRollout(path),
        '[CODEX-REWIND] Failed to delete cloned rollout:',
      ),

    installPlugin: () => pluginInstaller.installPlugin(),
    getPluginStatus: () => pluginInstaller.getPluginStatus(),
    startRojo: (projectDir) => rojo.startRojo(projectDir),
    stopRojo: () => rojo.stopRojo(),
    getRojoStatus: () => rojo.getRojoStatus(),

    openExternal,
    writeFile,
    deleteFile,
    readFile,
    isDirectory,
    logRendererDiagnostic,
    readSecrets,
    writeSecret,
    deleteSecret,
    readPageStorage: () => pageStorage.read(),
    changePageStorage: (changedAt, changes) => pageStorage.change(changedAt, changes),
    confirmSaveBeforeExit,
  };
}

export function registerBridge(platform: HostPlatform, launch: Launch): void {
  const operations = createOperations(platform, launch);
  const answer = async (method: keyof BridgeRequests, args: unknown[]): Promise<unknown> => {
    try {
      return await operations[method](...args);
    } catch (error) {
      // The preload takes off what the framework puts before a plain error's message, and nothing else.
      throw new Error(errorMessage(error));
    }
  };
  for (const method of Object.keys(operations) as (keyof BridgeRequests)[]) {
    platform.ipcMain.handle(REQUEST_CHANNELS[method], (event, ...args) => {
      if (!isTrustedCaller(event)) throw new Error('This page may not use the application');
      noteCallOfPage();
      return answer(method, args);
    });
  }
}
