/** The latest release of the Codex CLI on GitHub, and its files for this machine. */

import { errorMessage } from '../../src/js/core/errors.ts';
import { asRecord, readList, readText } from '../../src/js/core/outside-values.ts';
import {
  MAX_REDIRECTS,
  REDIRECT_STATUSES,
  type RequestRule,
  requestText,
  schemesBehind,
} from '../system/request.ts';
import { LOOKUP_TIMEOUT_MS } from './cli-download.ts';

export interface ReleaseAsset {
  name: string;
  url: string;
  /** SHA-256 in lower-case hexadecimal, where the release gives one. */
  sha256: string | undefined;
}

export interface CodexRelease {
  version: string | null;
  assets: readonly ReleaseAsset[];
}

const LATEST_RELEASE_PATH = '/repos/openai/codex/releases/latest';

let githubApi = '';
/** Asked once in a run. */
let latestRelease: CodexRelease | undefined;

export function initRelease(options: { githubApi: string }): void {
  ({ githubApi } = options);
  latestRelease = undefined;
}

export function releaseRule(
  accept: string,
): Pick<RequestRule, 'headers' | 'schemes' | 'redirectStatuses' | 'maxRedirects'> {
  return {
    headers: { 'User-Agent': 'quorvex-desktop', Accept: accept },
    schemes: schemesBehind(githubApi),
    redirectStatuses: REDIRECT_STATUSES,
    maxRedirects: MAX_REDIRECTS,
  };
}

export async function getLatestRelease(): Promise<CodexRelease> {
  latestRelease ??= await fetchRelease(`${githubApi}${LATEST_RELEASE_PATH}`);
  return latestRelease;
}

async function fetchRelease(url: string): Promise<CodexRelease> {
  const rule = releaseRule('application/vnd.github+json');
  const text = await requestText(url, { ...rule, idleTimeoutMs: LOOKUP_TIMEOUT_MS });
  try {
    return readRelease(JSON.parse(text));
  } catch (error) {
    throw new Error(`Invalid JSON from ${url}: ${errorMessage(error)}`);
  }
}

function readRelease(record: unknown): CodexRelease {
  const { tag_name: version, assets } = asRecord(record);
  return {
    version: typeof version === 'string' ? version : null,
    assets: readList(assets).flatMap(readAsset),
  };
}

function readAsset(record: unknown): ReleaseAsset[] {
  const { name, browser_download_url: url, digest } = asRecord(record);
  if (typeof name !== 'string' || typeof url !== 'string') return [];
  const [, sha256 = ''] = /^\s*sha256:(.*)$/s.exec(readText(digest)) ?? [];
  return [{ name, url, sha256: sha256.trim().toLowerCase() || undefined }];
}

const TARGETS: Readonly<Partial<Record<NodeJS.Platform, string>>> = Object.freeze({
  win32: 'pc-windows-msvc.exe',
  darwin: 'apple-darwin.tar.gz',
  linux: 'unknown-linux-musl.tar.gz',
});

/** The names of the main program's file and of its code-mode host's. */
export function getAssetNames(
  platform = process.platform,
  arch = process.arch,
): { main: string; codeModeHost: string } {
  const target = TARGETS[platform];
  if (!target) throw new Error(`Unsupported platform: ${platform}-${arch}`);
  const build = `${arch === 'arm64' ? 'aarch64' : 'x86_64'}-${target}`;
  return { main: `codex-${build}`, codeModeHost: `codex-code-mode-host-${build}` };
}
