/** What a new user does before the first chat. */
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import type { AppRun, RunOptions } from './app-kit.ts';

const openedLog = ({ userData }: AppRun) => join(userData, 'opened.log');

export const newUser = (switches: HelperSwitches): RunOptions => ({
  firstRun: true,
  switches,
  prepare(run) {
    // No login of this machine's user counts, and no browser opens.
    Object.assign(run.env, { HOME: join(run.userData, 'home'), CODEX_HOME: '', ANTHROPIC_API_KEY: '' });
    run.env.QUORVEX_OPENED_LOG = openedLog(run);
  },
});

/** Signs in from the splash: visits the address that the application hands to the browser. */
export async function signInByBrowser(run: AppRun): Promise<void> {
  await rm(openedLog(run), { force: true });
  await run.click('#btn-splash-login');
  await vi.waitFor(async () => {
    const opened = await readFile(openedLog(run), 'utf8');
    await fetch(opened.replace('browser ', '').trim());
  });
}
