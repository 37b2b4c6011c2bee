/** The host's own copy of Claude Code, in the folder `claude` of the user-data folder: install, update and status. */
import { existsSync } from 'node:fs';
import { chmod, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ClaudeCliStatus } from '../../src/js/core/bridge.ts';
import { errorMessage } from '../../src/js/core/errors.ts';
import { replaceProgram, settleProgram } from '../system/move-file.ts';
import { readApiKey, storeApiKey } from './claude-api-key.ts';
import {
  type DistributionOptions,
  distributionRule,
  findBuild,
  getClaudeBinaryName,
  getLatestVersion,
  getPlatformKey,
  initDistribution,
} from './claude-distribution.ts';
import { hasCredentialFile, type SignIn, verifySignIn } from './claude-sign-in.ts';
import { type DownloadTiming, downloadToFileWithRetry } from './cli-download.ts';
import { changeCliFolder, type ReportProgress } from './cli-installs.ts';
import { readInstalledVersion, saveVersionInfo } from './cli-version.ts';
import { isGitBashAvailable } from './git-bash.ts';
import { shareAnswer } from './shared-answer.ts';

export interface ClaudeOptions extends DistributionOptions {
  userDataPath: string;
  timing?: DownloadTiming;
}

const STATUS_CACHE_SUCCESS_TTL_MS = 60_000;
const STATUS_CACHE_FAILURE_TTL_MS = 5000;

let userDataPath = '';
let timing: DownloadTiming = {};
/** A download with another checksum than announced, which the user may still decide to keep. */
let pendingChecksumSkip: { destPath: string; version: string } | undefined;

const statusCache = shareAnswer(findStatus, ({ installed, needsGitBash, authenticated }) => {
  // The helper may lay the program there at any moment, and tells only the page.
  if (!installed && !needsGitBash) return 0;
  return authenticated ? STATUS_CACHE_SUCCESS_TTL_MS : STATUS_CACHE_FAILURE_TTL_MS;
});

export function init(options: ClaudeOptions): void {
  ({ userDataPath, timing = {} } = options);
  pendingChecksumSkip = undefined;
  initDistribution(options);
  statusCache.forget();
  void changeCliFolder('claude', () => settleProgram(getClaudeBinaryPath()));
}

function getClaudeFolder(): string {
  return join(userDataPath, 'claude');
}

export function getClaudeBinaryPath(): string {
  return join(getClaudeFolder(), getClaudeBinaryName());
}

export function isClaudeInstalled(): boolean {
  return existsSync(getClaudeBinaryPath());
}

function getInstalledVersion(): Promise<string | null> {
  return readInstalledVersion(getClaudeFolder(), 'Claude');
}

// --- Install --------------------------------------------------------------------------------------------------------

/** Resolves to the path of the installed program. What was installed before stays until the new one is whole. */
export async function downloadClaudeBinary(report: ReportProgress = () => {}): Promise<string> {
  pendingChecksumSkip = undefined;
  const platformKey = await requirePlatform();
  report({ percent: 0, status: 'downloading' });
  const version = await getLatestVersion();
  console.log('Latest Claude CLI version:', version);
  const { url, checksum } = await findBuild(version, platformKey);

  console.log('Downloading Claude CLI from:', url);
  const download = `${getClaudeBinaryPath()}.tmp`;
  const digest = await downloadToFileWithRetry({
    cliName: 'Claude CLI',
    url,
    path: download,
    rule: distributionRule(),
    timing,
    onPercent: (percent) => report({ percent: Math.round(percent * 0.9), status: 'downloading' }),
    report,
  });
  report({ percent: 90, status: 'verifying' });
  if (digest !== checksum) {
    pendingChecksumSkip = { destPath: download, version };
    throw new Error('CHECKSUM_MISMATCH');
  }
  console.log('Claude CLI checksum verified');

  try {
    await putInPlace(download, version);
  } catch (error) {
    await rm(download, { force: true });
    throw error;
  }
  report({ percent: 100, status: 'complete' });
  console.log('Claude CLI downloaded successfully:', version);
  return getClaudeBinaryPath();
}

async function requirePlatform(): Promise<string> {
  const { platform, arch } = process;
  if (platform === 'win32' && arch === 'ia32') {
    throw new Error('Claude Code does not support 32-bit Windows. Please use a 64-bit version of Windows.');
  }
  // The page knows this code and tells the user where to get it.
  if (!(await isGitBashAvailable())) throw new Error('GIT_BASH_REQUIRED');
  const platformKey = getPlatformKey();
  if (!platformKey) throw new Error(`Unsupported platform: ${platform}-${arch}`);
  return platformKey;
}

async function putInPlace(download: string, version: string): Promise<void> {
  // Before it gets its name, under which it may be run at once.
  await chmod(download, 0o755);
  await replaceProgram(download, getClaudeBinaryPath());
  await saveVersionInfo(getClaudeFolder(), { version, downloadedAt: new Date().toISOString() });
  statusCache.forget();
}

/** The user keeps the download whose checksum did not fit: the one known now, not one that an install may still bring. */
export async function acceptChecksumMismatch(): Promise<string> {
  const pending = pendingChecksumSkip;
  if (!pending) throw new Error('No pending checksum mismatch to accept');
  pendingChecksumSkip = undefined;
  await changeCliFolder('claude', async () => {
    if (!existsSync(pending.destPath)) throw new Error('Downloaded binary no longer exists');
    await putInPlace(pending.destPath, pending.version);
  });
  console.log('Checksum mismatch accepted by user, saved version:', pending.version);
  return getClaudeBinaryPath();
}

/** Whether a newer version was installed. */
export async function updateClaudeBinary(): Promise<boolean> {
  try {
    const latest = await getLatestVersion();
    const installed = await getInstalledVersion();
    if (latest === installed && isClaudeInstalled()) {
      console.log('Claude CLI is up to date:', latest);
      return false;
    }
    console.log(`Claude CLI update available: ${installed ?? 'none'} -> ${latest}`);
    await downloadClaudeBinary();
    return true;
  } catch (error) {
    console.error('Failed to update Claude CLI:', errorMessage(error));
    return false;
  }
}

// --- Status ---------------------------------------------------------------------------------------------------------

export function getStatus(askAnew = false): Promise<ClaudeCliStatus> {
  if (askAnew) statusCache.forget();
  return statusCache.get();
}

async function findStatus(): Promise<ClaudeCliStatus> {
  const present = isClaudeInstalled();
  const needsGitBash = present && !(await isGitBashAvailable());
  if (needsGitBash) console.log('Claude binary exists but git-bash is not installed');
  const installed = present && !needsGitBash;
  const version = await getInstalledVersion();
  const { authenticated, testOutput } = await findSignIn(installed, version);
  return { installed, version, authenticated, needsGitBash, testOutput };
}

async function findSignIn(installed: boolean, version: string | null): Promise<SignIn> {
  const canSignIn = (await getSavedApiKey()) !== null || hasCredentialFile();
  if (canSignIn || !installed) return { authenticated: canSignIn, testOutput: null };
  return verifySignIn(getClaudeBinaryPath(), version);
}

// --- The user's own key ---------------------------------------------------------------------------------------------

function getPlainKeyPath(): string {
  return join(getClaudeFolder(), 'api-key');
}

export async function saveApiKey(apiKey: string): Promise<void> {
  await storeApiKey(apiKey, getPlainKeyPath());
  statusCache.forget();
}

export function getSavedApiKey(): Promise<string | null> {
  return readApiKey(getPlainKeyPath());
}
