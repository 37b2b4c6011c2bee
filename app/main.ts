/** The host's main module: start-up in its fixed order, reopening, and the one cleanup of every exit. */
import dns from 'node:dns';
import net from 'node:net';
import { dirname, join } from 'node:path';
import * as claudeCli from './lib/agent-cli/claude-cli.ts';
import * as claudeManager from './lib/agent-cli/claude-manager.ts';
import { endRunningCommands } from './lib/agent-cli/cli-command.ts';
import { changeCliFolder } from './lib/agent-cli/cli-installs.ts';
import * as codexManager from './lib/agent-cli/codex-manager.ts';
import { type Launch, VERSION } from './lib/config.ts';
import * as helperServer from './lib/helper/helper-server.ts';
import * as settingsStore from './lib/settings-store.ts';
import * as pluginInstaller from './lib/studio/plugin.ts';
import * as rojo from './lib/studio/rojo.ts';
import { clearClosingMark, markClosing, succeedClosing } from './lib/system/closing-mark.ts';
import { handleExistingInstance, showPortTaken } from './lib/system/process-utils.ts';
import * as secrets from './lib/system/secrets.ts';
import * as updates from './lib/updates.ts';
import { registerBridge } from './lib/window/bridge.ts';
import { logGpuStatus } from './lib/window/gpu-status.ts';
import * as mainWindow from './lib/window/main-window.ts';
import { installMenu } from './lib/window/menu.ts';
import * as openExternal from './lib/window/open-external.ts';
import { holdUntilSaved, holdUntilWritten } from './lib/window/page-save.ts';
import * as rendererLog from './lib/window/renderer-log.ts';
import { isWindows11 } from './lib/window/window-effects.ts';
import type { HostPlatform } from './platform/host-platform.ts';
import { errorMessage } from './src/js/core/errors.ts';
import { asRecord } from './src/js/core/outside-values.ts';

const UPDATE_CHECK_DELAY_MS = 2000;
/** Left to itself, Node tries the next address after 250 ms. On a slow line that would fail every request. */
const CONNECT_ATTEMPT_MS = 3000;
/** A helper that has been running answers at once; only a new one needs the long wait. */
const REOPEN_WAIT = Object.freeze({ maxAttempts: 3, baseDelayMs: 100, maxDelayMs: 400, restartAttempts: 1 });

let platform: HostPlatform;
let launch: Launch;
let cleanupDone = false;
/** Until this is set, a helper on this machine is somebody else's, which the cleanup would end by its name. */
let ownsHelperPort = false;
let reopening = false;
let closingMark = '';
let helperHasEnded = false;

/** Ends once the modules are set up, or this start has given way to an earlier one. */
export async function startHost(options: { platform: HostPlatform; launch: Launch }): Promise<void> {
  ({ platform, launch } = options);
  const { app } = platform;
  preferIpv4();
  app.commandLine.appendSwitch('enable-transparent-visuals');
  // The page calls the helper "localhost". The browser would try [::1] first, where anybody on this computer may listen
  // and be handed the local token and the account key.
  app.commandLine.appendSwitch('host-resolver-rules', 'MAP localhost 127.0.0.1');
  startLocalCrashReports();
  installErrorHooks();
  if (process.platform === 'win32' && !isWindows11()) {
    console.log('Backdrop package is not available, using the standard window');
  }

  const productToken = `QuorvexStudio/${VERSION}`;
  // The page reads the host's version from here.
  if (!app.userAgentFallback.includes(productToken)) app.userAgentFallback += ` ${productToken}`;

  closingMark = join(app.getPath('userData'), 'closing');
  if (!(await becomeSingleInstance())) return app.quit();
  clearClosingMark(closingMark);
  app.on('second-instance', mainWindow.focusMainWindow);
  const ready = app.whenReady();
  initModules(ready);
  registerBridge(platform, launch);
  installExitHooks();
  ready.then(onAppReady).catch(failStart);
}

async function becomeSingleInstance(): Promise<boolean> {
  const { app, dialog } = platform;
  const takeLock = () => app.requestSingleInstanceLock();
  if (takeLock()) return true;
  const outcome = await succeedClosing(closingMark, takeLock);
  if (outcome === 'running') {
    console.log('Quorvex Studio is running already; its window comes to the front.');
  } else if (outcome === 'stuck') {
    // Before that the framework shows no dialog on Linux.
    await app.whenReady();
    dialog.showErrorBox(
      'Quorvex Studio Already Running',
      'Quorvex Studio is still closing. Please wait a moment and start it again. If that does not help, end it in the list of running programs first.',
    );
  }
  return outcome === 'succeeded';
}

/** The helper listens on IPv4 only, where "localhost" may resolve to the other family first. */
function preferIpv4(): void {
  try {
    dns.setDefaultResultOrder('ipv4first');
    net.setDefaultAutoSelectFamily(true);
    net.setDefaultAutoSelectFamilyAttemptTimeout(CONNECT_ATTEMPT_MS);
  } catch (error) {
    console.warn('Could not set network family preferences:', errorMessage(error));
  }
}

/** Takes effect only when the start with uploads failed; after that one it just logs. */
function startLocalCrashReports(): void {
  try {
    platform.crashReporter.start({ uploadToServer: false });
    console.log('[CRASH] crashReporter started');
  } catch (error) {
    console.error('[CRASH] Failed to start crashReporter:', error);
  }
}

function installErrorHooks(): void {
  process.on('uncaughtException', (error) => {
    const { code, syscall, path } = asRecord(error);
    if (code === 'ENOENT' && String(syscall).startsWith('spawn')) {
      console.error('Spawn ENOENT (broken PATH entry?):', path ?? error.message);
      return;
    }
    console.error('[MAIN] Uncaught exception:', error);
    process.exit(1);
  });
  process.on('unhandledRejection', (reason) => console.error('[MAIN] Unhandled rejection:', reason));
  // A log that nobody reads any more, as after the terminal was closed, must not end the application.
  process.stdout.on('error', () => {});
  process.stderr.on('error', () => {});
}

function initModules(ready: Promise<void>): void {
  const { app, dialog, safeStorage, shell } = platform;
  const { releasesUrl, siteUrl } = launch.config;
  const userDataPath = app.getPath('userData');
  settingsStore.init(userDataPath);
  rendererLog.init(userDataPath);
  secrets.init({ userDataPath, safeStorage, ready });
  openExternal.init({ shell });
  updates.init({ dialog, releasesUrl, siteUrl });
  mainWindow.init({ platform, launch });
}

async function onAppReady(): Promise<void> {
  // The framework may still report ready after the application was told to end.
  if (cleanupDone) return;
  const { app } = platform;
  logPlatformState();
  installMenu(platform, launch);
  initRuntimes();
  // A first run may take most of a minute, which nothing here waits for.
  claudeCli.checkClaudeCLI().catch((error) => {
    console.error('System Claude CLI check failed:', errorMessage(error));
  });

  await helperServer.endLeftoverHelper();
  if (cleanupDone) return;
  if (!(await handleExistingInstance(helperServer.getPort(), platform.dialog))) return app.quit();
  if (cleanupDone) return;
  ownsHelperPort = true;
  await helperServer.updateHelperBinary();
  const onPortTaken = () => showPortTaken(helperServer.getPort(), platform.dialog);
  const started = await helperServer.startHelperServer({ onPortTaken });
  // Whoever ended the application meanwhile wants neither a window nor a word about the helper.
  if (cleanupDone) return;
  if (!started) return app.quit();
  const ready = await helperServer.waitForServerReady();
  if (cleanupDone) return;
  if (!ready) return failStart();

  openMainWindow();
  setTimeout(updateManagedClis, 0);
  setTimeout(() => void updates.checkAppUpdate(VERSION), UPDATE_CHECK_DELAY_MS);
  app.on('activate', onActivate);
}

function openMainWindow(): void {
  const window = mainWindow.createMainWindow();
  // Elsewhere the application ends with its window.
  if (process.platform !== 'darwin') window.on('close', () => markClosing(closingMark));
}

function logPlatformState(): void {
  const { app } = platform;
  console.log('[CRASH] dumps path:', app.getPath('crashDumps'));
  logGpuStatus(app, 'when-ready');
  app.on('child-process-gone', (_event, details) => {
    console.error('[CHILD] Process gone:', details);
    logGpuStatus(app, 'child-process-gone');
  });
  app.on('gpu-info-update', () => logGpuStatus(app, 'gpu-info-update'));
}

function initRuntimes(): void {
  const userDataPath = platform.app.getPath('userData');
  const appFolder = platform.app.getAppPath();
  const { isTest, edgeUrl, releasesUrl } = launch.config;
  const { claudeInstallScript, claudeDownloadBase, githubApi } = launch.services;
  claudeManager.init({
    userDataPath,
    installScriptUrl: claudeInstallScript,
    fallbackGcsBase: claudeDownloadBase,
  });
  claudeCli.setUserDataPath(userDataPath);
  codexManager.init({ userDataPath, githubApi });
  rojo.init(userDataPath);
  pluginInstaller.init({
    userDataPath,
    siteUrl: launch.services.prod.site,
    pluginsFolder: launch.isDevLaunch ? process.env.QUORVEX_DEV_PLUGINS : undefined,
  });
  helperServer.init({
    userDataPath,
    dirname: appFolder,
    isPackaged: !launch.isDevLaunch,
    isTest,
    // The installers put the application's archive into its resources folder.
    resourcesPath: dirname(appFolder),
    releasesUrl,
    edgeUrl,
    port: launch.services.helperPort,
    getSavedApiKey: () => claudeManager.getSavedApiKey(),
  });
}

function updateManagedClis(): void {
  if (claudeManager.isClaudeInstalled()) {
    changeCliFolder('claude', claudeManager.updateClaudeBinary).catch((error) => {
      console.error('Background Claude CLI update failed:', errorMessage(error));
    });
  }
  if (codexManager.isCodexInstalled()) {
    changeCliFolder('codex', codexManager.updateCodexBinary).catch((error) => {
      console.error('Background Codex CLI update failed:', errorMessage(error));
    });
  }
}

function showStartFailure(): void {
  platform.dialog.showErrorBox(
    'Server Startup Failed',
    'Quorvex local server failed to become ready. Please restart the app.',
  );
}

function failStart(error?: unknown): void {
  if (cleanupDone) return;
  if (error) console.error('[MAIN] Start-up failed:', error);
  showStartFailure();
  platform.app.quit();
}

/** On macOS the application runs on without a window until its icon is clicked. */
function onActivate(): void {
  // Clicks that come while a window is on its way share that one.
  if (reopening || mainWindow.getMainWindow()) return;
  reopening = true;
  void reopenWindow().finally(() => {
    reopening = false;
  });
}

async function ensureHelperReadyForActivation(): Promise<boolean> {
  if (await helperServer.waitForServerReady(REOPEN_WAIT)) return true;
  console.warn('Helper was not ready on window activation, starting it again');
  const started = await helperServer.startHelperServer();
  return started !== undefined && helperServer.waitForServerReady();
}

async function reopenWindow(): Promise<void> {
  const ready = await ensureHelperReadyForActivation();
  if (cleanupDone) return;
  if (ready) openMainWindow();
  else showStartFailure();
}

function cleanupOnExit(): void {
  if (cleanupDone) return;
  cleanupDone = true;
  rojo.killRojoServer();
  if (ownsHelperPort) helperServer.killHelperServer();
  endRunningCommands();
}

function installExitHooks(): void {
  const { app } = platform;
  const quit = () => app.quit();
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') quit();
  });
  app.on('before-quit', (event) => {
    markClosing(closingMark);
    // The page saves through the helper, which the cleanup stops.
    if (holdUntilSaved(mainWindow.getMainWindow(), event, quit) || holdUntilWritten(event, quit)) return;
    cleanupOnExit();
    if (helperHasEnded) return;
    // The next start would find it on its port.
    event.preventDefault();
    void helperServer.whenStopped().then(() => {
      helperHasEnded = true;
      quit();
    });
  });
  app.on('will-quit', cleanupOnExit);
  process.on('exit', cleanupOnExit);
  // The last one comes when the terminal that started the application is closed.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit);
}
