/** The files that the installers ship, from the entry that Electron loads. */
import { execFileSync } from 'node:child_process';
import { cp, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serve } from '../app/lib/testing/local-server.ts';
import { SHIPPED_SERVICES } from '../app/src/js/core/service-settings.ts';
import { startApplication } from './application.ts';
import { findProcesses } from './processes.ts';

/** Lays the application out in `resources` as an installer does, and gives its entry. */
async function install(resources: string): Promise<string> {
  const env = { ...process.env, QUORVEX_BUILD_DIR: resources };
  execFileSync(process.execPath, ['scripts/build.mjs', '--packaged'], { env });
  await cp('build/app/bin/linux', join(resources, 'bin'), { recursive: true });
  await build({
    entryPoints: ['test/packaged-electron.ts'],
    outfile: join(resources, 'node_modules', 'electron', 'index.js'),
    bundle: true,
    platform: 'node',
  });
  // A packaged build takes its port from no setting, and on that one the developer's own application may run.
  const free = await serve(() => {});
  await free.close();
  for (const name of ['main.cjs', 'src/index.html']) {
    const path = join(resources, 'packaged', name);
    const text = await readFile(path, 'utf8');
    await writeFile(path, text.replaceAll(String(SHIPPED_SERVICES.helperPort), new URL(free.url).port));
  }
  return join(resources, 'packaged', 'main.cjs');
}

test('installed and offline, the application runs its shipped page on its shipped helper', async () => {
  const home = await mkdtemp(join(tmpdir(), 'quorvex-installed-'));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const application = startApplication({
    entry: await install(join(home, 'resources')),
    userData: join(home, 'ignored'),
    services: {},
    // With a key, a CLI of the system is not asked for a prompt.
    env: { HOME: home, XDG_CONFIG_HOME: home, ANTHROPIC_API_KEY: 'unused' },
  });
  try {
    const page = await application.page();
    // The app origin gets a second chance, after which the shipped page loads for good.
    await vi.waitFor(() => expect(application.log().match(/falling back to local/g)).toHaveLength(2));
    const state = 'Promise.all([location.protocol, app.wsManager.state, shellBridge.getUserDataPath()])';
    await vi.waitFor(async () => {
      expect(await page.evaluate(state)).toEqual(['file:', 'open', join(home, 'quorvex')]);
    });
    const permissions = `Promise.all(['notifications', 'geolocation'].map(async (name) =>
      (await navigator.permissions.query({ name })).state))`;
    expect(await page.evaluate(permissions)).toEqual(['granted', 'denied']);
  } finally {
    application.host.kill('SIGTERM');
    await application.ended;
  }
  expect(await application.ended).toBe(0);
  await vi.waitFor(() => expect(findProcesses(home)).toEqual([]));
});
