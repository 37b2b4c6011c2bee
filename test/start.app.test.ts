/*
 * Starts the real application, drives it through its page and judges it by its log, its exit code
 * and the processes found by its user data folder. The first group shares one run, so its tests
 * follow one another on a living application; the second prepares a fresh run for each test, which
 * launches and ends it as its case demands. Starts and ends take time, so most checks poll until
 * the outcome shows.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { findBrowser } from '../scripts/browser.mjs';
import { type AppRun, prepareRun, type RunOptions, shareRun } from './app-kit.ts';
import { startApplication } from './application.ts';
import { findProcesses, type RunningProcess } from './processes.ts';

const OPTIONS: RunOptions = { signedIn: false, until: 'page' };

let run: AppRun;

/**
 * Looks for the leader of a process group, whose pid equals the number of the group; a child that
 * merely belongs to the group doesn't match.
 */
const findBrowserProcess = () =>
  findProcesses(run.userData).find(
    ({ pid, group, command }) => pid === group && command.includes('--remote-debugging-pipe'),
  );
const findHelper = () => findProcesses(run.userData).find(({ command }) => command.includes('quorvex-infra'));

async function isHelperHealthy(): Promise<boolean> {
  const answer = await fetch(`http://localhost:${run.peers.services.helperPort}/health`).catch(() => null);
  return answer?.ok ?? false;
}

describe('a running application', () => {
  shareRun(OPTIONS, (fresh) => {
    run = fresh;
  });

  test('the window shows the page, which reaches the host and only that', async () => {
    expect(await run.page.title()).toBe('Quorvex Studio');
    expect(await run.page.evaluate('navigator.userAgent')).toContain('QuorvexStudio/');
    expect(await run.page.evaluate('shellBridge.getUserDataPath()')).toBe(run.userData);
    const refusal = "shellBridge.openExternal('ftp://files').catch((error) => error.message)";
    expect(await run.page.evaluate(refusal)).toBe('Addresses with "ftp:" are not opened');
    expect(await run.page.evaluate('typeof require')).toBe('undefined');
  });

  test('a killed helper comes back by itself', async () => {
    const first = findHelper();
    expect(first).toBeDefined();
    process.kill(Number(first?.pid), 'SIGKILL');
    // This also passes while there is no helper at all, since undefined differs from the old pid.
    // The health check after it waits until one answers.
    await vi.waitFor(() => expect(findHelper()?.pid).not.toBe(first?.pid));
    await vi.waitFor(async () => expect(await isHelperHealthy()).toBe(true));
  });

  test('a second start brings the first window back and ends', async () => {
    await run.page.evaluate('shellBridge.minimize()');
    // A hidden page gets no animation frames, on which waitForFunction polls by default, so this
    // asks every 50 ms.
    await run.page.waitForFunction('document.hidden', { polling: 50 });
    const second = startApplication({ userData: run.userData, services: run.peers.services });
    expect(await second.ended).toBe(0);
    await run.page.waitForFunction('!document.hidden', { polling: 50 });
    expect(findProcesses(run.userData).filter(({ command }) => command.includes('host.mjs'))).toHaveLength(1);
  });

  test('a crashed page starts again in the same window', async () => {
    // The mark goes with the globals of the crashed page, so its absence tells the new page from
    // the old.
    await run.page.evaluate('globalThis.beforeCrash = true');
    const crashing = run.page.createCDPSession().then((session) => session.send('Page.crash'));
    // The crash can cut off its own answer, so nobody waits for it and its rejection is caught.
    crashing.catch(() => {});
    await vi.waitFor(() => expect(run.application.log()).toContain('render-process-gone:crashed'));
    // Until the page is back, asking it anything fails.
    const isBack = () => run.page.evaluate('document.readyState === "complete" && !globalThis.beforeCrash');
    await vi.waitFor(async () => expect(await isBack()).toBe(true));
  });
});

describe('a start and an end', () => {
  beforeEach(async () => {
    run = await prepareRun(OPTIONS);
  });

  afterEach(() => run.close());

  test('closing the window leaves no process behind', async () => {
    await run.start();
    run.page.click('#btn-close').catch(() => {});
    expect(await run.application.ended).toBe(0);
    await vi.waitFor(() => expect(findProcesses(run.userData)).toEqual([]));
  });

  test('a start while the former application still closes begins after its end, and opens a window', async () => {
    await run.setSwitches({ ignoreTermination: true });
    await run.start();
    const first = run.application;
    await run.page.evaluate('shellBridge.close()').catch(() => {});
    const second = run.launch();
    await vi.waitFor(() => expect(second.log()).toContain('Starting Helper server'));
    // exitCode is null as long as a process runs. Reading it without a wait shows that the first
    // host was gone by the time the second told of its helper.
    expect(first.host.exitCode).toBe(0);
    await vi.waitFor(() => expect(second.log()).toContain('ws_open'));
    expect(second.log()).not.toContain('Already Running');
  });

  test('a start after a crash ends the helper and the browser that have outlived it, and opens a window', async () => {
    await run.setSwitches({ ignoreTermination: true });
    await run.start();
    // A stopped browser can't react to the death of its host, so it is still there at the next
    // start.
    process.kill(Number(findBrowserProcess()?.pid), 'SIGSTOP');
    run.application.host.kill('SIGKILL');
    await run.application.ended;
    await run.start();
    expect(run.application.log().match(/Ending a process of an earlier run/g)).toHaveLength(2);
    expect(run.application.log()).not.toContain('Already Running');
  });

  test('a page killed in the first moments of its window comes back, twice in a row', async () => {
    run.launch();
    const killed: number[] = [];
    // The search covers the whole machine, so the group narrows it to this run's browser. A killed
    // page may still be listed for a moment.
    const isPage = ({ pid, group }: RunningProcess) =>
      group === findBrowserProcess()?.pid && !killed.includes(pid);
    while (killed.length < 2) {
      await vi.waitFor(() => {
        // Without a match the pid is NaN, for which process.kill throws. Nothing is noted then,
        // and waitFor tries again.
        const pid = Number(findProcesses('--type=renderer').find(isPage)?.pid);
        process.kill(pid, 'SIGKILL');
        killed.push(pid);
      });
    }
    await vi.waitFor(() => expect(run.application.log()).toContain('ws_open'));
  });

  test('while no page can start, one is tried twice a second, and the first that can stays', async () => {
    const [browser = '', allowed = ''] = ['browser.sh', 'allowed'].map((name) => join(run.userData, name));
    const startPage = join(run.userData, 'page.sh');
    // Chromium puts the prefix before the command of a renderer, so page.sh decides whether a page
    // process starts.
    await writeFile(browser, `#!/bin/sh\nexec "${findBrowser()}" --renderer-cmd-prefix="${startPage}" "$@"`, {
      mode: 0o755,
    });
    await writeFile(startPage, `#!/bin/sh\n[ -e "${allowed}" ] && exec "$@"`, { mode: 0o755 });
    run.env.QUORVEX_BROWSER = browser;
    const started = Date.now();
    run.launch();
    // On a busy machine each try takes seconds.
    await vi.waitFor(() => expect(run.application.log().match(/process gone/g)?.length).toBeGreaterThan(3));
    // More than three ends mean at least four tries with three pauses between them. At 500 ms a
    // pause that makes 1500 ms, so 1400 leaves a little room.
    expect(Date.now() - started).toBeGreaterThan(1400);
    await writeFile(allowed, '');
    await vi.waitFor(() => expect(run.application.log()).toContain('ws_open'));
  });

  test.each(['with its window', 'before it had a window'])(
    'nothing outlives a browser killed %s',
    async (when) => {
      if (when === 'with its window') {
        await run.launch().page();
      } else {
        // This keeps the window from coming, and the log line waited for below shows that the
        // browser is already running.
        await run.setSwitches({ neverReady: true });
        run.launch();
        await vi.waitFor(() => expect(run.application.log()).toContain('gpu-info-update'));
      }
      process.kill(Number(findBrowserProcess()?.pid), 'SIGKILL');
      await run.application.ended;
      await vi.waitFor(() => expect(findProcesses(run.userData)).toEqual([]));
    },
  );
});
