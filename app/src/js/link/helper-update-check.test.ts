/*
 * Runs the update check against a faked host, local storage and health endpoint. Each test fills
 * `files` and `health`, then calls `check`, which loads the module afresh because its `hasRun`
 * flag allows one run per load. The outcome shows in the returned value, in whether the ETag file
 * is still there, and in the toast.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

/**
 * vi.mock is moved above the imports, so the function it uses has to be created by vi.hoisted.
 */
const showNoticeToast = vi.hoisted(() => vi.fn());
vi.mock('../ui/notice-toast.ts', () => ({ showNoticeToast }));

/**
 * Both have the 32 hex digits that the check demands before it compares digests.
 */
const MD5 = 'a'.repeat(32);
const OTHER = 'b'.repeat(32);

let files: Map<string, string>;
let health: object[];

beforeEach(() => {
  vi.useFakeTimers();
  showNoticeToast.mockReset();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  files = new Map();
  // Created per test but kept across calls of `check`, so a repair is remembered within one test
  // and forgotten in the next.
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  vi.stubGlobal('location', { protocol: 'https:' });
  vi.stubGlobal('navigator', { userAgent: 'Macintosh' });
  // Answers are used up in turn and the last one repeats, so a helper that never finishes hashing
  // gives '' to all six attempts.
  vi.stubGlobal('fetch', async () => Response.json(health.length > 1 ? health.shift() : health[0]));
  vi.stubGlobal('shellBridge', {
    getConfig: async () => ({ isTest: false }),
    getUserDataPath: async () => '/data/',
    readFile: async (path: string) => {
      const content = files.get(path);
      return content === undefined ? { success: false } : { success: true, content };
    },
    deleteFile: async (path: string) => ({ success: files.delete(path) }),
  });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** As on a page load of its own. */
async function check(): Promise<boolean> {
  // Without the reset, a second check would return false because of `hasRun`, whatever the files
  // say.
  vi.resetModules();
  const { checkHelperUpdate } = await import('./helper-update-check.ts');
  const result = checkHelperUpdate('ws://helper.example:8765/ws');
  await vi.runAllTimersAsync();
  return result;
}

/**
 * A Mac user agent yields an arm64 and an amd64 name. Just this one exists, so the check must get
 * past the failed read of the other.
 */
const ETAG_FILE = '/data/bin/quorvex-infra-amd64.etag';

// In the first case the W/ prefix, the quotes and the capitals all have to go before the ETag
// equals the digest.
test.each([
  ['the released one', `W/"${MD5.toUpperCase()}"`, [{ executable_md5: MD5 }], false],
  ['another than the saved one', `"${MD5}"`, [{ executable_md5: OTHER }], true],
  ['hashed only later', MD5, [{ executable_md5: '' }, { executable_md5: OTHER }], true],
  ['never hashed', MD5, [{ executable_md5: '' }], false],
  ['too old to say', 'any-etag', [{}], true],
  ['saved under an ETag that is no digest', 'any-etag', [{ executable_md5: MD5 }], false],
])('a helper that is %s', async (_case, etag, answers, isReplaced) => {
  files.set(ETAG_FILE, etag);
  health = answers;
  expect(await check()).toBe(isReplaced);
  expect(files.has(ETAG_FILE)).toBe(!isReplaced);
  expect(showNoticeToast).toHaveBeenCalledTimes(isReplaced ? 1 : 0);
});

test('one ETag is repaired once, however often the helper falls back', async () => {
  health = [{ executable_md5: OTHER }];
  files.set(ETAG_FILE, MD5);
  expect(await check()).toBe(true);
  // Putting the file back imitates another fallback. The marker stored under this ETag now
  // prevents a second deletion.
  files.set(ETAG_FILE, MD5);
  expect(await check()).toBe(false);
});
