/** Installs the plugin through which the agent reaches the game that is open in Roblox Studio. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { PluginInstallResult, PluginStatus } from '../../src/js/core/bridge.ts';
import { PLUGIN_BOOTSTRAP_STATE_FILE } from '../../src/js/core/bridge.ts';
import { asRecord, readText, readTrimmedText } from '../../src/js/core/outside-values.ts';
import { shareAnswer } from '../agent-cli/shared-answer.ts';
import { replaceFile } from '../system/replace-file.ts';
import {
  isPassingFailure,
  MAX_REDIRECTS,
  REDIRECT_STATUSES,
  type RequestRule,
  requestText,
  schemesBehind,
  withRetries,
} from '../system/request.ts';
import { whenFree } from '../system/when-free.ts';
import {
  computeComparablePluginHash,
  computePluginHash,
  hashInstalledPlugin,
  injectInitialPluginKey,
} from './plugin-source.ts';

export interface PluginOptions {
  userDataPath: string;
  /** The production site, in a test launch too: there is one plugin. */
  siteUrl: string;
  /** For development on a system without Studio. */
  pluginsFolder?: string;
  retryDelayMs?: number;
}

const PLUGIN_FILE = 'QuorvexPlugin.lua';
const DEFAULT_SOURCE_PATH = '/plugin/StudioPlugin.lua';

const REQUEST_TIMEOUT_MS = 15_000;
const REQUEST_MAX_ATTEMPTS = 3;
const REQUEST_RETRY_DELAY_MS = 1000;
const PASSING_SIGNS = [
  'fetch failed',
  'timeout',
  'timed out',
  'socket hang up',
  'econnreset',
  'etimedout',
  'eai_again',
  'enotfound',
  'econnrefused',
];

let options: PluginOptions | undefined;

/** Takes most of a minute while the site is silent. */
const status = shareAnswer(findStatus);

export function init(given: PluginOptions): void {
  options = given;
  status.forget();
}

function known(): PluginOptions {
  if (!options) throw new Error('The plugin installer was used before it was set up');
  return options;
}

/** Null where Studio doesn't exist. */
export function getPluginsFolder(): string | null {
  const { pluginsFolder } = known();
  if (pluginsFolder) return pluginsFolder;
  if (process.platform === 'win32') {
    const localAppData = process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
    return join(localAppData, 'Roblox', 'Plugins');
  }
  return process.platform === 'darwin' ? join(homedir(), 'Documents', 'Roblox', 'Plugins') : null;
}

function isRetryableRequestError(error: Error): boolean {
  return isPassingFailure(error, PASSING_SIGNS);
}

function fetchText(url: string): Promise<string> {
  const { siteUrl, retryDelayMs = REQUEST_RETRY_DELAY_MS } = known();
  const rule: RequestRule = {
    headers: { 'User-Agent': 'quorvex-desktop', Accept: '*/*' },
    // The version record may name any address.
    schemes: schemesBehind(siteUrl),
    redirectStatuses: REDIRECT_STATUSES,
    maxRedirects: MAX_REDIRECTS,
    accepts: (status) => status >= 200 && status < 300,
    idleTimeoutMs: REQUEST_TIMEOUT_MS,
  };
  return withRetries(() => requestText(url, rule), {
    attempts: REQUEST_MAX_ATTEMPTS,
    retryable: isRetryableRequestError,
    pauseMs: (attempt) => retryDelayMs * attempt,
  });
}

async function fetchJson(url: string): Promise<unknown> {
  const text = await fetchText(url);
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`Invalid JSON from ${url}: ${formatNetworkError(error)}`);
  }
}

interface Release {
  version?: string;
  hash?: string;
  sourceUrl: string;
}

async function fetchRelease(): Promise<Release> {
  return extractVersionInfo(await fetchJson(`${known().siteUrl}/plugin/version`));
}

function extractVersionInfo(answer: unknown): Release {
  const record = asRecord(answer);
  const version = typeof record.version === 'string' ? record.version : undefined;
  return {
    version,
    hash: (typeof record.hash === 'string' ? record.hash : version) || undefined,
    sourceUrl: resolvePluginDownloadUrl(record.download_url),
  };
}

function resolvePluginDownloadUrl(address: unknown): string {
  const { siteUrl } = known();
  const wanted = readTrimmedText(address);
  return wanted && URL.canParse(wanted, siteUrl)
    ? new URL(wanted, siteUrl).href
    : `${siteUrl}${DEFAULT_SOURCE_PATH}`;
}

/** Virus scanners look first. */
function readNewFile(path: string): Promise<string> {
  return whenFree(() => readFile(path, 'utf8'));
}

async function readBootstrapApiKey(): Promise<string> {
  try {
    const path = join(known().userDataPath, PLUGIN_BOOTSTRAP_STATE_FILE);
    return readText(asRecord(JSON.parse(await readNewFile(path))).apiKey);
  } catch {
    return ''; // Installed without a key.
  }
}

export async function installPlugin(): Promise<PluginInstallResult> {
  try {
    const release = await fetchRelease();
    const source = await fetchText(release.sourceUrl);
    const hash = computeComparablePluginHash(source);
    if (release.hash && release.hash !== hash) {
      throw new Error(`Downloaded plugin hash mismatch (expected ${release.hash}, got ${hash})`);
    }

    const plugin = injectInitialPluginKey(source, await readBootstrapApiKey());
    const folder = getPluginsFolder();
    if (!folder) throw new Error('Could not determine Roblox plugins folder for this platform');
    const path = join(folder, PLUGIN_FILE);
    await replaceFile(path, plugin);
    status.forget();
    const [expected, written] = [plugin, await readNewFile(path)].map(computePluginHash);
    if (written !== expected) {
      throw new Error(`Installed plugin hash mismatch (expected ${expected}, got ${written})`);
    }

    const version = release.version ?? hash;
    console.log(`Plugin ${version} installed to ${path}`);
    return { success: true, version, hash, path };
  } catch (error) {
    console.error('Plugin install failed:', error);
    return { success: false, error: formatNetworkError(error) };
  }
}

export function getPluginStatus(): Promise<PluginStatus> {
  return status.get();
}

async function findStatus(): Promise<PluginStatus> {
  let source: string;
  try {
    const folder = getPluginsFolder();
    const path = folder && join(folder, PLUGIN_FILE);
    if (!path || !existsSync(path)) return { installed: false };
    source = await readNewFile(path);
  } catch (error) {
    console.error('Failed to get plugin status:', error);
    return { installed: false, error: formatNetworkError(error) };
  }
  // Without the site's answer the page simply doesn't offer an update.
  const release = await fetchRelease().catch(() => null);
  const localHash = hashInstalledPlugin(source, release?.hash);
  const local = { installed: true, localHash, localVersion: localHash };
  if (!release) return local;
  const { hash = null, version = hash } = release;
  const updateAvailable = hash !== null && hash !== localHash;
  return { ...local, latestHash: hash, latestVersion: version, updateAvailable };
}

/** The failure's text and those of its causes. */
export function formatNetworkError(error: unknown): string {
  const messages = new Set<string>();
  let failure = error;
  for (let depth = 0; depth < 4 && failure; depth++) {
    const { message, cause } = asRecord(failure);
    messages.add(String(message ?? '').trim());
    failure = cause;
  }
  messages.delete('');
  return [...messages].join(' - ') || 'Unknown network error';
}
