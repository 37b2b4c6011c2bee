/** Where the maker of Claude Code hands out its builds, and which one fits this machine. */

import { errorMessage } from '../../src/js/core/errors.ts';
import { asRecord } from '../../src/js/core/outside-values.ts';
import { MAX_REDIRECTS, type RequestRule, requestText, schemesBehind } from '../system/request.ts';
import { LOOKUP_TIMEOUT_MS } from './cli-download.ts';

export interface DistributionOptions {
  installScriptUrl: string;
  /** Used when the install script names no base address. */
  fallbackGcsBase: string;
}

export interface ClaudeBuild {
  url: string;
  /** SHA-256, lower-case hexadecimal. */
  checksum: string;
}

let options: DistributionOptions | undefined;
/** The address of the builds, as the install script names it; the fallback is never kept. */
let cachedGcsBase: string | undefined;

export function initDistribution(given: DistributionOptions): void {
  options = given;
  cachedGcsBase = undefined;
}

function known(): DistributionOptions {
  if (!options) throw new Error('The Claude Code distribution was used before it was set up');
  return options;
}

/** How the distribution is asked, for texts and programs alike. */
export function distributionRule(): Pick<RequestRule, 'schemes' | 'redirectStatuses' | 'maxRedirects'> {
  const schemes = schemesBehind(known().installScriptUrl);
  return { schemes, redirectStatuses: [301, 302], maxRedirects: MAX_REDIRECTS };
}

async function fetchText(url: string): Promise<string> {
  const text = await requestText(url, { ...distributionRule(), idleTimeoutMs: LOOKUP_TIMEOUT_MS });
  return text.trim();
}

async function discoverGcsBaseUrl(): Promise<string> {
  if (cachedGcsBase) return cachedGcsBase;
  const { installScriptUrl, fallbackGcsBase } = known();
  try {
    const script = await fetchText(installScriptUrl);
    cachedGcsBase = /\$GCS_BUCKET\s*=\s*"([^"]+)"/.exec(script)?.[1];
    if (cachedGcsBase) console.log('Discovered GCS base URL from install script:', cachedGcsBase);
    else console.log('Could not parse GCS_BUCKET from install script, using fallback');
  } catch (error) {
    console.log('GCS URL discovery failed, using fallback:', errorMessage(error));
  }
  return cachedGcsBase ?? fallbackGcsBase;
}

export async function getLatestVersion(): Promise<string> {
  return fetchText(`${await discoverGcsBaseUrl()}/latest`);
}

export async function findBuild(version: string, platformKey: string): Promise<ClaudeBuild> {
  const release = `${await discoverGcsBaseUrl()}/${version}`;
  const { platforms } = asRecord(JSON.parse(await fetchText(`${release}/manifest.json`)));
  const { checksum } = asRecord(asRecord(platforms)[platformKey]);
  if (typeof checksum !== 'string' || !checksum) {
    throw new Error(`Platform ${platformKey} not found in manifest`);
  }
  return { url: `${release}/${platformKey}/${getClaudeBinaryName()}`, checksum };
}

export function getClaudeBinaryName(): string {
  return process.platform === 'win32' ? 'claude.exe' : 'claude';
}

/** Undefined where the CLI doesn't run. */
export function getPlatformKey(platform = process.platform, arch = process.arch): string | undefined {
  if (!['win32', 'darwin', 'linux'].includes(platform)) return undefined;
  return `${platform}-${arch === 'arm64' ? 'arm64' : 'x64'}`;
}
