import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from './lib/testing/new-folder.ts';
import { createTestPlatform, type TestPlatform } from './lib/testing/test-platform.ts';

/** What the helper and its port answer when all is well. */
const ALL_IS_WELL = {
  portIsFree: true,
  /** A program that the port check can't see holds the port. */
  portIsTaken: false,
  starts: true,
  ready: [true],
  duringPortCheck() {},
  duringWait() {},
  whenStopped: () => Promise.resolve(),
};
const helper = { ...ALL_IS_WELL };
/** The order in which the host asked. */
const calls: string[] = [];

vi.mock('./lib/system/process-utils.ts', async (original) => ({
  ...(await original<object>()),
  handleExistingInstance: async () => {
    calls.push('port check');
    helper.duringPortCheck();
    return helper.portIsFree;
  },
}));
vi.mock('./lib/helper/helper-server.ts', () => ({
  init() {},
  getPort: () => 8765,
  getWsUrl: () => 'ws://localhost:8765/ws',
  endLeftoverHelper: async () => {},
  updateHelperBinary: async () => void calls.push('update'),
  startHelperServer: async ({ onPortTaken = () => {} } = {}) => {
    calls.push('start');
    if (helper.portIsTaken) onPortTaken();
    return helper.starts ? {} : undefined;
  },
  waitForServerReady: async () => {
    calls.push('wait');
    helper.duringWait();
    return helper.ready.length > 1 ? helper.ready.shift() : helper.ready[0];
  },
  killHelperServer: () => void calls.push('kill'),
  whenStopped: () => helper.whenStopped(),
}));
// Would spend a prompt of whoever runs the tests.
vi.mock('./lib/agent-cli/claude-cli.ts', () => ({ setUserDataPath() {}, checkClaudeCLI: async () => {} }));

const processHooks = new Map<string | symbol, (...args: unknown[]) => void>();
let platform: TestPlatform;

beforeEach(() => {
  vi.resetModules();
  vi.stubGlobal('PACKAGED_BUILD', false);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  processHooks.clear();
  vi.spyOn(process, 'on').mockImplementation((event, listener) => {
    processHooks.set(event, listener);
    return process;
  });
  for (const stream of [process.stdout, process.stderr]) vi.spyOn(stream, 'on').mockReturnThis();
  Object.assign(helper, ALL_IS_WELL);
  calls.length = 0;
  platform = createTestPlatform(newFolder());
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

async function start(): Promise<void> {
  const { bootstrap } = await import('./bootstrap.ts');
  bootstrap(platform);
  await vi.advanceTimersByTimeAsync(0);
}

/** A start that doesn't get the lock, since another application holds it. */
async function startBeside(other: 'running' | 'stuck'): Promise<void> {
  vi.resetModules();
  vi.doMock('./lib/system/closing-mark.ts', () => ({ succeedClosing: async () => other }));
  calls.length = 0;
  platform = createTestPlatform(platform.app.getPath('userData'));
  platform.app.requestSingleInstanceLock = () => false;
  const willQuit = vi.fn();
  platform.app.on('will-quit', willQuit);
  await start();
  vi.doUnmock('./lib/system/closing-mark.ts');
  expect(willQuit).toHaveBeenCalled();
  expect(calls).toEqual([]);
  expect(platform.windows).toEqual([]);
}

async function closeWindow(): Promise<void> {
  platform.windows.at(-1)?.close();
  await platform.request('confirm-save-before-exit');
  await vi.advanceTimersByTimeAsync(0);
}

const askedToSave = () =>
  platform.windows[0]?.webContents.sent.filter(([event]) => event === 'save-before-exit');

test('the window opens once the helper is ready, and one cleanup serves every exit', async () => {
  await start();
  expect(calls).toEqual(['port check', 'update', 'start', 'wait']);
  expect(platform.windows).toHaveLength(1);
  expect(platform.app.userAgentFallback).toMatch(/ QuorvexStudio\/\d+\.\d+\.\d+$/);

  processHooks.get('SIGINT')?.();
  platform.app.emit('window-all-closed');
  processHooks.get('exit')?.();
  expect(calls.filter((call) => call === 'kill')).toHaveLength(1);
});

test.each([
  ['has saved', () => platform.request('confirm-save-before-exit'), 0],
  ['has had its time', () => {}, 1],
])('the helper is stopped only when the page %s', async (_name, answer, waitMs) => {
  await start();
  processHooks.get('SIGTERM')?.();
  await vi.advanceTimersByTimeAsync(2999);
  expect(calls).not.toContain('kill');
  await answer();
  await vi.advanceTimersByTimeAsync(waitMs);
  expect(calls).toContain('kill');
});

test.each([
  ['close', 'quit'],
  ['quit', 'close'],
  ['quit', 'quit'],
])('a %s and a %s on its heels wait for one save, and the quit then goes through', async (...steps) => {
  await start();
  const willQuit = vi.fn();
  platform.app.on('will-quit', willQuit);
  for (const step of steps) {
    if (step === 'quit') platform.app.quit();
    else platform.windows[0]?.close();
  }
  expect(platform.windows[0]?.isDestroyed()).toBe(false);
  expect(calls).not.toContain('kill');
  await platform.request('confirm-save-before-exit');
  await vi.advanceTimersByTimeAsync(0);
  expect(askedToSave()).toHaveLength(1);
  expect(willQuit).toHaveBeenCalled();
});

test('the application ends only once the chats that a page has left behind are written', async () => {
  await start();
  vi.useRealTimers();
  const [window] = platform.windows;
  const chat = join(newFolder(), 'chat.json');
  const ended = new Promise((resolve) => platform.app.on('will-quit', () => resolve(existsSync(chat))));
  void platform.request('write-file', [chat, '{}']);
  if (window) window.webContents.destroyed = true;
  window?.close();
  platform.app.emit('window-all-closed');
  expect(await ended).toBe(true);
});

test('a window whose page is gone closes at once', async () => {
  await start();
  for (const window of platform.windows) window.webContents.destroyed = true;
  platform.windows[0]?.close();
  expect(platform.windows[0]?.isDestroyed()).toBe(true);
});

test('the page saves when Windows is about to log off, and again at a later exit', async () => {
  await start();
  platform.windows[0]?.emit('query-session-end');
  await closeWindow();
  expect(askedToSave()).toHaveLength(2);
});

test('the exit ends a running check with all that it has started, and no further one begins', async () => {
  await start();
  vi.useRealTimers();
  const { runCommand } = await import('./lib/agent-cli/cli-command.ts');
  const cwd = newFolder();
  const check = runCommand('sh', ['-c', 'sleep 300 & echo $! > new; mv new pid; wait'], { cwd });
  const pid = await vi.waitFor(() => readFileSync(join(cwd, 'pid'), 'utf8').trim());
  processHooks.get('exit')?.();
  expect(await check).toMatchObject({ ok: false });
  const isGone = () => !existsSync(`/proc/${pid}`) || readFileSync(`/proc/${pid}/cmdline`, 'utf8') === '';
  await vi.waitFor(() => expect(isGone()).toBe(true));
  expect(await runCommand('true', [])).toMatchObject({ ok: false });
});

test.each([
  // what goes wrong, the last step taken, what the user sees
  [{ starts: false }, 'start', []],
  [{ starts: false, portIsTaken: true }, 'start', ['error: Backend Still Running']],
  [{ ready: [false] }, 'wait', ['error: Server Startup Failed']],
])('%j ends the start without a window', async (fault, lastStep, shown) => {
  Object.assign(helper, fault);
  await start();
  expect(calls.slice(-2)).toEqual([lastStep, 'kill']);
  expect(platform.shown).toEqual(shown);
  expect(platform.windows).toEqual([]);
});

test('a helper on the port that the user wants to keep is not ended by the exit either', async () => {
  helper.portIsFree = false;
  const willQuit = vi.fn();
  platform.app.on('will-quit', willQuit);
  await start();
  expect(willQuit).toHaveBeenCalled();
  expect(calls).toEqual(['port check']);
  expect(platform.windows).toEqual([]);
});

test('an application that is ended during the port check updates and starts nothing', async () => {
  helper.duringPortCheck = () => processHooks.get('SIGTERM')?.();
  await start();
  expect(calls).toEqual(['port check']);
});

test('a user who ends the application while it starts hears nothing of a failure', async () => {
  helper.ready = [false];
  helper.duringWait = () => processHooks.get('SIGTERM')?.();
  await start();
  expect(calls).toEqual(['port check', 'update', 'start', 'wait', 'kill']);
  expect(platform.shown).toEqual([]);
  expect(platform.windows).toEqual([]);
});

test('a second start brings the first window to the front and goes no further itself', async () => {
  await start();
  const [window] = platform.windows;
  window?.minimize();
  platform.app.emit('second-instance');
  expect(window?.isMinimized()).toBe(false);
  expect(window?.calls).toContain('focus');

  await startBeside('running');
  expect(platform.shown).toEqual([]);
});

test('a start that waits in vain for the end of a closing application says so', async () => {
  await startBeside('stuck');
  expect(platform.shown).toEqual(['error: Quorvex Studio Already Running']);
});

test('clicks on the icon of a windowless application bring back the helper and one window', async () => {
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'darwin' } }));
  await start();
  await closeWindow();
  platform.app.emit('window-all-closed');
  expect(calls).not.toContain('kill');

  helper.ready = [false, true];
  calls.length = 0;
  platform.app.emit('activate');
  platform.app.emit('activate');
  await vi.advanceTimersByTimeAsync(0);
  expect(calls).toEqual(['wait', 'start', 'wait']);
  platform.app.emit('activate');
  await vi.advanceTimersByTimeAsync(0);
  expect(platform.windows).toHaveLength(2);

  await closeWindow();
  helper.ready = [false];
  platform.app.emit('activate');
  await vi.advanceTimersByTimeAsync(0);
  expect(platform.shown).toEqual(['error: Server Startup Failed']);
  expect(platform.windows).toHaveLength(2);
  expect(calls).not.toContain('kill');
});

test('a program that is missing from the system ends nothing, any other uncaught error does', async () => {
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  await start();
  const throwUncaught = processHooks.get('uncaughtException');
  throwUncaught?.(Object.assign(new Error('spawn rojo ENOENT'), { code: 'ENOENT', syscall: 'spawn rojo' }));
  expect(exit).not.toHaveBeenCalled();
  throwUncaught?.(Object.assign(new Error('open x ENOENT'), { code: 'ENOENT', syscall: 'open' }));
  expect(exit).toHaveBeenCalledWith(1);
});
