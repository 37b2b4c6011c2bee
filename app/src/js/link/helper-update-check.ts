/**
 * Repairs a helper that the host would never replace. The host skips the download while the saved ETag of the helper's
 * file is the released one; the ETag is the file's MD5, so a helper with another digest runs from a file that the ETag
 * doesn't describe. Without its ETag file, the next start downloads the current helper.
 */
import { noteHelperHealth } from '../conversation/telemetry/client-profile.ts';
import { delay } from '../core/delay.ts';
import { errorMessage } from '../core/errors.ts';
import { isRecord } from '../core/outside-values.ts';
import { type OfferedBridge, pathBelow, shellBridge } from '../core/platform.ts';
import { getRaw, set } from '../core/storage.ts';
import { wsUrlToHttpOrigin } from '../core/urls.ts';
import { showNoticeToast } from '../ui/notice-toast.ts';
import { localApiFetch } from './local-api-auth.ts';

/** Followed by the ETag: a helper that keeps falling back must not make every start download again. */
const REPAIRED_KEY_PREFIX = 'quorvex.helperEtagRepaired.';
const HASH_RETRY_DELAY_MS = 2000;
const HASH_RETRIES = 5;

const MD5 = /^[0-9a-f]{32}$/;

type FileBridge = OfferedBridge &
  Required<Pick<OfferedBridge, 'getUserDataPath' | 'readFile' | 'deleteFile'>>;

let hasRun = false;
let restartToast: HTMLElement | null = null;

/** The file that the host keeps beside each helper it may have on this platform. */
function helperEtagPaths(userDataPath: string, userAgent: string): string[] {
  return helperNames(userAgent)
    .map((name) => pathBelow(userDataPath, 'bin', `${name}.etag`))
    .filter(Boolean);
}

function helperNames(userAgent: string): string[] {
  if (/windows/i.test(userAgent)) return ['quorvex-infra.exe'];
  // A page can't tell an Apple Silicon Mac from an Intel one.
  if (/macintosh|mac os x/i.test(userAgent)) return ['quorvex-infra-arm64', 'quorvex-infra-amd64'];
  return ['quorvex-infra'];
}

function normalizeEtag(content: string): string {
  return content.trim().replace(/^W\//i, '').replaceAll('"', '').toLowerCase();
}

/** Whether the saved ETag describes another file than the helper that answered with `health`. */
function isEtagStale(etag: string, health: object): boolean {
  if (!etag) return false;
  // A helper that doesn't report its digest is older than any released one.
  if (!('executable_md5' in health)) return true;
  const digest = String(health.executable_md5).toLowerCase();
  return MD5.test(etag) && MD5.test(digest) && etag !== digest;
}

/** True when the next start brings another helper. Runs once per page load, whatever comes of it. */
export async function checkHelperUpdate(wsUrl: string | null): Promise<boolean> {
  if (hasRun) return false;
  hasRun = true;
  const bridge = shellBridge();
  const origin = wsUrlToHttpOrigin(wsUrl);
  // The shipped page runs in development, and where the current one couldn't be had.
  if (!offersFiles(bridge) || !hasLocalStorage() || !origin || location.protocol === 'file:') return false;
  try {
    if ((await bridge.getConfig?.())?.isTest) return false;
    const health = await readHashedHealth(origin);
    if (!health) return false;
    noteHelperHealth(health);
    let repaired = false;
    for (const path of helperEtagPaths(await bridge.getUserDataPath(), navigator.userAgent)) {
      if (await repair(path, health, bridge)) repaired = true;
    }
    if (repaired) showRestartToast();
    return repaired;
  } catch (error) {
    console.warn('[HELPER-UPDATE] Helper update check failed:', errorMessage(error));
    return false;
  }
}

function offersFiles(bridge: OfferedBridge | undefined): bridge is FileBridge {
  return Boolean(bridge?.getUserDataPath && bridge.readFile && bridge.deleteFile);
}

/** No repair could be remembered without local storage. */
function hasLocalStorage(): boolean {
  try {
    return Boolean(localStorage);
  } catch {
    return false;
  }
}

/** The helper hashes itself in the background; null when it isn't done in time. */
async function readHashedHealth(origin: string): Promise<object | null> {
  for (let retries = 0; retries <= HASH_RETRIES; retries += 1) {
    if (retries > 0) await delay(HASH_RETRY_DELAY_MS);
    const response = await localApiFetch(`${origin}/health`, { cache: 'no-store' });
    if (!response.ok) return null;
    const health: unknown = await response.json();
    if (!isRecord(health)) return null;
    if (!('executable_md5' in health) || health.executable_md5) return health;
  }
  return null;
}

async function repair(path: string, health: object, bridge: FileBridge): Promise<boolean> {
  const file = await bridge.readFile(path);
  if (!file.success) return false;
  const etag = normalizeEtag(file.content);
  const marker = `${REPAIRED_KEY_PREFIX}${etag}`;
  if (!isEtagStale(etag, health) || getRaw(marker) !== null) return false;
  if (!(await bridge.deleteFile(path)).success) return false;
  set(marker, new Date().toISOString());
  console.warn(
    '[HELPER-UPDATE] Cleared a stale helper .etag; the next launch downloads the current helper:',
    path,
  );
  return true;
}

function showRestartToast(): void {
  if (restartToast?.isConnected) return;
  restartToast = showNoticeToast({
    icon: 'rotate-ccw',
    title: 'Restart Quorvex Studio',
    detail: 'An update for Quorvex Studio is ready. Quit and reopen the app to install it.',
    class: 'blender-install-toast studio-restart-toast',
    onDismiss: () => {
      restartToast = null;
    },
  });
}
