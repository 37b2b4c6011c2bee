/**
 * The helper's executable: the cached copy in the user-data folder that packaged launches run, the shipped copy that
 * seeds it, and its update from the release host.
 */
import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { chmod, copyFile, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from '../../src/js/core/errors.ts';
import { withTimeout } from '../../src/js/core/with-timeout.ts';
import { validateMacBinaryArchitecture } from '../system/executable-check.ts';
import { replaceFileWindowsSafe } from '../system/move-file.ts';
import { downloadToFile, REDIRECT_STATUSES, type RequestRule, request } from '../system/request.ts';
import { killAllManagedHelperProcesses, killManagedMCPSidecars } from './helper-processes.ts';

export interface HelperPlaces {
  userDataPath: string;
  /** The folder of the host's main module. */
  dirname: string;
  /** False in every development launch. */
  isPackaged: boolean;
  isTest: boolean;
  resourcesPath?: string;
  releasesUrl: string;
  /** How long an update may take, in place of `START_LIMIT_MS`. */
  updateLimitMs?: number;
}

const HELPER_BINARY_URLS: Readonly<Record<string, string>> = Object.freeze({
  'win32-x64': 'quorvex-infra-win32-x64.exe',
  'darwin-x64': 'quorvex-infra-darwin-x64',
  'darwin-arm64': 'quorvex-infra-darwin-arm64',
  'linux-x64': 'quorvex-infra-linux-x64',
});
const WINDOWS_LAUNCHER = 'quorvex-infra-helper-launcher.exe';

const BINARY_PROBE_TIMEOUT_MS = 10_000;
const BINARY_DOWNLOAD_IDLE_TIMEOUT_MS = 30_000;
/** How long a start waits for an update when it has an executable that can run. */
const START_LIMIT_MS = 10_000;
const LOCKED_RETRY_DELAY_MS = 500;
const LOCKED_SIGNS = [
  'eperm',
  'eexist',
  'ebusy',
  'access is denied',
  'resource busy',
  'being used by another process',
  'operation not permitted',
];

let places: HelperPlaces | undefined;

export function initHelperBinary(given: HelperPlaces): void {
  places = given;
}

function known(): HelperPlaces {
  if (!places) throw new Error('The helper was used before it was set up');
  return places;
}

/** Name of the executable on this machine, of the cached copy and the shipped one alike. */
export function getPlatformBinaryName(platform = process.platform, arch = process.arch): string {
  if (platform === 'win32') return 'quorvex-infra.exe';
  if (platform === 'darwin') return arch === 'arm64' ? 'quorvex-infra-arm64' : 'quorvex-infra-amd64';
  return 'quorvex-infra';
}

export function getCachedBinaryPath(): string {
  return join(known().userDataPath, 'bin', getPlatformBinaryName());
}

/** Where a file that ships with the application may lie, the likeliest place first. */
export function getBundledBinaryCandidates(name = getPlatformBinaryName()): string[] {
  const { resourcesPath, dirname: appFolder } = known();
  const candidates = [
    resolve(appFolder, '..', 'bin', name),
    join(dirname(process.execPath), 'resources', 'bin', name),
  ];
  if (resourcesPath) candidates.unshift(join(resourcesPath, 'bin', name));
  return [...new Set(candidates)];
}

/** Undefined for a machine that no release is made for; it runs the shipped copy. */
export function getHelperBinaryUrl(platform = process.platform, arch = process.arch): string | undefined {
  const file = HELPER_BINARY_URLS[`${platform}-${arch}`];
  return file && `${known().releasesUrl}/${file}`;
}

async function canRun(executable: string): Promise<boolean> {
  return existsSync(executable) && !(await validateMacBinaryArchitecture(executable));
}

/**
 * Puts the shipped executable into the cache when the cache has none that can run, or in any case with `force`. Gives
 * the cached path when an executable lies there.
 */
export async function seedCachedBinaryFromBundled({ force = false } = {}): Promise<string | undefined> {
  if (!known().isPackaged) return undefined;
  await syncBundledWindowsHelperLauncher();
  const cached = getCachedBinaryPath();
  if (!force && (await canRun(cached))) return cached;

  for (const bundled of getBundledBinaryCandidates().filter(existsSync)) {
    // First of all: the name of a release must never stand beside other bytes, or the next update would be skipped.
    await rm(`${cached}.etag`, { force: true }).catch((error) => {
      console.warn('Failed to clear cached Helper binary etag:', errorMessage(error));
    });
    try {
      // The copy doesn't take the name of a download, which may be under way.
      await replaceFileFromBundled(bundled, cached, `${cached}.seed`);
      console.log('Seeded cached Helper binary from bundled binary:', bundled, '->', cached);
      return cached;
    } catch (error) {
      console.warn('Failed to seed cached Helper binary from bundled path:', bundled, errorMessage(error));
    }
  }
  return undefined;
}

/** Keeps both copies of the launcher that the helper uses on Windows like the shipped one. */
async function syncBundledWindowsHelperLauncher(): Promise<void> {
  if (process.platform !== 'win32') return;
  const bundled = getBundledBinaryCandidates(WINDOWS_LAUNCHER).find(existsSync);
  if (!bundled) return;
  const cacheFolder = dirname(getCachedBinaryPath());
  for (const launcher of [
    join(cacheFolder, WINDOWS_LAUNCHER),
    join(cacheFolder, 'startup', WINDOWS_LAUNCHER),
  ]) {
    try {
      if (await filesMatch(bundled, launcher)) continue;
      await replaceFileFromBundled(bundled, launcher, `${launcher}.native-update-${process.pid}`);
      console.log('Refreshed native helper launcher from bundled binary:', bundled, '->', launcher);
    } catch (error) {
      console.warn('Failed to refresh native helper launcher:', launcher, errorMessage(error));
    }
  }
}

async function filesMatch(a: string, b: string): Promise<boolean> {
  try {
    if ((await stat(a)).size !== (await stat(b)).size) return false;
    return (await readFile(a)).equals(await readFile(b));
  } catch {
    return false; // A file that can't be read is replaced.
  }
}

/** In one step, so that an exit midway leaves the former file and never half of the new one. */
async function replaceFileFromBundled(source: string, destination: string, staged: string): Promise<void> {
  await mkdir(dirname(destination), { recursive: true });
  try {
    await copyFile(source, staged);
    await chmod(staged, 0o755);
    await replaceFileWindowsSafe(staged, destination);
  } catch (error) {
    await rm(staged, { force: true });
    throw error;
  }
}

/**
 * Brings the cached copy to the current release, once per start of the application. It never fails: without network
 * the helper runs from what is there. A download that takes long goes on beside that, and counts from the next start on.
 */
export async function updateHelperBinary(): Promise<string | undefined> {
  const { isPackaged, isTest } = known();
  if (!isPackaged) {
    console.log('[HELPER-UPDATER] Skipping remote binary update (development — use desktop/bin build)');
    return undefined;
  }
  if (isTest) {
    console.log(
      '[HELPER-UPDATER] Skipping remote binary update (--test — local desktop/bin build preferred, never clobbered)',
    );
    return undefined;
  }
  const url = getHelperBinaryUrl();
  if (!url) {
    console.log('No Helper binary URL for this platform');
    return undefined;
  }

  console.log('[HELPER-UPDATER] retry-on-lock build active');
  const cached = getCachedBinaryPath();
  const report = (error: unknown) => {
    console.error('Failed to update Helper binary:', errorMessage(error));
    return undefined;
  };
  try {
    await mkdir(dirname(cached), { recursive: true });
    await killManagedMCPSidecars(cached);
    if (existsSync(downloadOf(cached))) await installDownload(cached).catch(report);
    await seedCachedBinaryFromBundled();
    const update = fetchCurrentRelease(url, cached).catch(report);
    const limitMs = known().updateLimitMs ?? START_LIMIT_MS;
    const finish = (await canRun(cached)) ? await withTimeout(update, limitMs) : await update;
    await finish?.();
  } catch (error) {
    report(error);
  }
  return existsSync(cached) ? cached : undefined;
}

/** A whole release that waits to take the place of the cached copy, with its ETag and its digest beside it. */
function downloadOf(cached: string): string {
  return `${cached}.next`;
}

/**
 * Touches neither the cached copy nor its ETag, which a helper may be running from. What is left to do with them comes
 * back, for a start that has waited.
 */
async function fetchCurrentRelease(url: string, cached: string): Promise<(() => Promise<void>) | undefined> {
  let etag = '';
  try {
    etag = await probeEtag(url);
  } catch (error) {
    console.warn('Failed to probe Helper binary with HEAD:', errorMessage(error));
    if (await canRun(cached)) {
      console.log('Using cached Helper binary after failed HEAD probe');
      return undefined;
    }
    console.log('No cached Helper binary available after failed HEAD probe; attempting direct download');
  }

  if (etag && (await canRun(cached))) {
    const isNamed = (await readBeside(cached, '.etag')) === etag;
    if (isNamed || (await digestOf(cached)) === readMd5(etag)) {
      console.log('Helper binary is up to date');
      return isNamed ? undefined : () => writeFile(`${cached}.etag`, etag);
    }
  }
  console.log('Downloading Helper binary update from:', url);
  const download = downloadOf(cached);
  await rm(download, { force: true });
  await writeFile(`${download}.etag`, etag);
  await downloadFile(url, download, `${cached}.tmp`, etag);
  return () => installDownload(cached);
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash('md5');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}

/**
 * Called only while no helper runs. After a crash in between the cached copy has no ETag, and is known by its digest.
 */
async function installDownload(cached: string): Promise<void> {
  const download = downloadOf(cached);
  // It may have waited for days, on a disk that loses data or beside a program that cleans up.
  if ((await digestOf(download)) !== (await readBeside(download, '.md5'))) {
    await rm(download, { force: true });
    throw new Error('The downloaded Helper binary has been damaged since, and is thrown away');
  }
  const etag = await readBeside(download, '.etag');
  await rm(`${cached}.etag`, { force: true });
  try {
    await replaceFileWindowsSafe(download, cached);
  } catch (error) {
    if (!isLockedBinaryError(error)) throw error;
    console.log('Helper binary appears locked, killing managed quorvex-infra processes and retrying update');
    await killAllManagedHelperProcesses(cached);
    await delay(LOCKED_RETRY_DELAY_MS);
    await replaceFileWindowsSafe(download, cached);
  }
  if (etag) await writeFile(`${cached}.etag`, etag);
  for (const kind of ['.etag', '.md5']) await rm(download + kind, { force: true });
  console.log('Helper binary updated successfully');
}

/** What a file beside an executable says about it, empty when there is none. */
async function readBeside(executable: string, kind: '.etag' | '.md5'): Promise<string> {
  const path = executable + kind;
  return existsSync(path) ? (await readFile(path, 'utf8')).trim() : '';
}

/** The ETag of the release file, empty when the host names none. Whatever the status, the download will judge it. */
async function probeEtag(url: string): Promise<string> {
  const rule: RequestRule = {
    method: 'HEAD',
    schemes: ['https:'],
    accepts: () => true,
    idleTimeoutMs: BINARY_PROBE_TIMEOUT_MS,
    texts: { idle: () => 'Helper binary probe timed out' },
  };
  let answer = await request(url, rule);
  answer.resume();
  if (REDIRECT_STATUSES.includes(answer.statusCode ?? 0)) {
    const { location } = answer.headers;
    if (!location) throw new Error(`Redirect without location header from ${url}`);
    const texts = { idle: () => 'Helper binary redirect probe timed out' };
    answer = await request(new URL(location, url).href, { ...rule, texts });
    answer.resume();
  }
  return answer.headers.etag ?? '';
}

export function isLockedBinaryError(error: unknown): boolean {
  const message = errorMessage(error).toLowerCase();
  return LOCKED_SIGNS.some((sign) => message.includes(sign));
}

/** `destination` is there only once the whole file has arrived, fits the digest that its ETag names and can run. */
async function downloadFile(url: string, destination: string, staged: string, etag: string): Promise<void> {
  const digest = await downloadToFile(url, staged, {
    schemes: ['https:'],
    redirectStatuses: REDIRECT_STATUSES,
    maxRedirects: 5,
    idleTimeoutMs: BINARY_DOWNLOAD_IDLE_TIMEOUT_MS,
    digest: 'md5',
    texts: {
      status: (status) => `HTTP ${status}`,
      redirects: () => 'Too many redirects downloading Helper binary',
      idle: () => 'Helper binary download timed out',
      html: 'Received HTML instead of binary — possible Cloudflare Access or error page',
    },
  });
  try {
    const expected = readMd5(etag);
    if (expected && expected !== digest) {
      throw new Error(`Helper binary digest mismatch (expected ${expected}, got ${digest})`);
    }
    const flaw = await validateMacBinaryArchitecture(staged);
    if (flaw) throw new Error(flaw);
    await chmod(staged, 0o755);
    await writeFile(`${destination}.md5`, digest);
    await replaceFileWindowsSafe(staged, destination);
  } catch (error) {
    await rm(staged, { force: true });
    throw error;
  }
}

/** A file that the release host stores in one piece has its MD5 as ETag; any other ETag says nothing about its bytes. */
function readMd5(etag: string): string | undefined {
  return /^(?:W\/)?"?([0-9a-f]{32})"?$/i.exec(etag)?.[1]?.toLowerCase();
}
