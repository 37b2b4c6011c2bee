/** The files that the installers ship, from the entry that Electron loads. */
import { type ChildProcess, execFileSync } from 'node:child_process';
import { cp, mkdir, mkdtemp, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ServiceSettings, SHIPPED_SERVICES } from '../app/src/js/core/service-settings.ts';
import { findFreePort } from '../peers/shared/free-port.ts';
import { startPeers } from '../peers/start.ts';
import { startApplication } from './application.ts';
import { findProcesses } from './processes.ts';

/** All that an installed application talks to by itself. */
const addressesIn = ({ helperPort, prod, ...others }: ServiceSettings) => [
  String(helperPort),
  prod.app,
  prod.site,
  prod.siteFallback,
  others.claudeInstallScript,
  others.claudeDownloadBase,
  others.githubApi,
  others.githubRaw,
];

/**
 * Lays the application out in `resources` as an installer does, and gives its entry. A packaged build takes its addresses
 * from no setting, so they are replaced in the built files.
 */
async function install(resources: string, services: ServiceSettings): Promise<string> {
  // The build script learns from this variable where to write. Its results are read below from
  // `packaged` in that folder.
  const env = { ...process.env, QUORVEX_BUILD_DIR: resources };
  // Blocks until the build is done and throws if it fails, so nothing half built is installed.
  execFileSync(process.execPath, ['scripts/build.mjs', '--packaged'], { env });
  // The helper's binaries aren't built here: they must already lie in `build/app/bin/linux`, or
  // the copy fails.
  await cp('build/app/bin/linux', join(resources, 'bin'), { recursive: true });
  await build({
    entryPoints: ['test/packaged-electron.ts'],
    outfile: join(resources, 'node_modules', 'electron', 'index.js'),
    bundle: true,
    platform: 'node',
  });
  // Both lists come from the same function, so equal positions mean the same address. At index 0,
  // for instance, the shipped helper port gives way to the port in `services`.
  const here = addressesIn(services);
  for (const name of ['main.cjs', 'src/index.html', 'src/page.js', 'src/skills.js']) {
    const path = join(resources, 'packaged', name);
    let text = await readFile(path, 'utf8');
    for (const [index, shipped] of addressesIn(SHIPPED_SERVICES).entries()) {
      text = text.replaceAll(shipped, here[index] ?? '');
    }
    await writeFile(path, text);
  }
  return join(resources, 'packaged', 'main.cjs');
}

test('installed and offline, the application runs its shipped page on its shipped helper', async () => {
  const home = await mkdtemp(join(tmpdir(), 'quorvex-installed-'));
  // Registered before anything is installed, so the folder goes away even if the build fails. The
  // retries are for files that a process which is just ending still writes.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  // `userData` is given a folder that must not be used: an installed application finds its own,
  // `quorvex` under `XDG_CONFIG_HOME`, as the check of the path below shows.
  const application = startApplication({
    // On the shipped port the developer's own application may run.
    entry: await install(join(home, 'resources'), { ...SHIPPED_SERVICES, helperPort: await findFreePort() }),
    userData: join(home, 'ignored'),
    services: {},
    // With a key, a CLI of the system is not asked for a prompt.
    env: { HOME: home, XDG_CONFIG_HOME: home, ANTHROPIC_API_KEY: 'unused' },
  });
  try {
    const page = await application.page();
    // The app origin gets a second chance, after which the shipped page loads for good.
    await vi.waitFor(() => expect(application.log().match(/falling back to local/g)).toHaveLength(2));
    // Evaluated as one expression in the page. `evaluate` waits for the promise, so the three
    // values arrive together as an array.
    const state = 'Promise.all([location.protocol, app.wsManager.state, shellBridge.getUserDataPath()])';
    // The page may still be loading or connecting, so a failed or rejected attempt is repeated.
    await vi.waitFor(async () => {
      expect(await page.evaluate(state)).toEqual(['file:', 'open', join(home, 'quorvex')]);
    });
    const permissions = `Promise.all(['notifications', 'geolocation'].map(async (name) =>
      (await navigator.permissions.query({ name })).state))`;
    expect(await page.evaluate(permissions)).toEqual(['granted', 'denied']);
  } finally {
    // In `finally`, so that a failed check leaves no application running in a folder that is about
    // to be removed.
    application.host.kill('SIGTERM');
    await application.ended;
  }
  // The same promise as above, awaited again for its exit code. Outside of `finally` it can't hide
  // the error of an earlier check.
  expect(await application.ended).toBe(0);
  // The processes started from this folder may end a moment after the application, so the list is
  // polled until it is empty.
  await vi.waitFor(() => expect(findProcesses(home)).toEqual([]));
});

test('the page of the app origin runs a whole turn under its content policy', async () => {
  const home = await mkdtemp(join(tmpdir(), 'quorvex-installed-'));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const [resources, userData] = [join(home, 'resources'), join(home, 'quorvex')];
  // The page folder doesn't exist yet. The peers have to start first, because `install` writes
  // their addresses into the page that they will serve from there.
  const peers = await startPeers({ userData, pageFolder: join(resources, 'packaged', 'src') });
  // Vitest runs these hooks in reverse order, so the peers are closed before their folder is
  // removed.
  onTestFinished(() => peers.close());
  const { services } = peers;
  const switches = join(home, 'switches.json');
  await writeFile(switches, '{ "pace": 0 }');
  const application = startApplication({
    entry: await install(resources, services),
    userData,
    services, // The helper learns from them whose page may talk to it.
    env: { HOME: home, XDG_CONFIG_HOME: home, QUORVEX_HELPER_SWITCHES: switches },
  });
  try {
    const page = await application.page();
    // A locator waits until its element can be clicked, which lets the steps of the setup follow
    // each other without waits between them.
    const click = (selector: string) => page.locator(selector).click();
    await click('#btn-splash-use-key');
    await page.type('#input-setup-api-key', peers.accountKey);
    await click('#btn-save-setup-api-key:enabled');
    await click('#btn-plugin-already-installed');
    await click('#btn-skip-studio-restart-setup');
    await click('#btn-start-chat');
    // The line break at the end is typed as Enter, which sends the message.
    await page.type('#input-message', 'Playtest the course\n');

    await page.locator('#messages ::-p-text(The course works)').wait();
    // The playtest's screenshots come from the helper.
    const screenshots = await page.evaluate(async () => {
      document.querySelector<HTMLElement>('.turn-work-header')?.click();
      const pictures = [...document.querySelectorAll<HTMLImageElement>('.playtest-panel img')];
      for (const picture of pictures) {
        // A lazy picture outside of the view would not load. `decode` rejects for one that can't
        // be shown, and that fails the whole evaluation.
        picture.loading = 'eager';
        await picture.decode();
      }
      return pictures.length;
    });
    // Without the count, a panel with no pictures would pass, as the loop would have nothing to
    // check.
    expect(screenshots).toBe(3);
    const chatId = await page.evaluate('app.activeChat.id');
    const file = join(userData, 'projects', 'default', 'chats', `${chatId}.json`);
    await vi.waitFor(async () => expect(await readFile(file, 'utf8')).toContain('The course works'));
    // Asked at the end, so that a change to the shipped page at any time during the turn would
    // show: a `file:` page has another origin.
    expect(await page.evaluate('location.origin')).toBe(services.prod.app);
    // The pattern takes in whole lines, so a failure prints the complaints themselves.
    expect(application.log().match(/.*Content Security Policy.*/g)).toBeNull();
  } finally {
    application.host.kill('SIGTERM');
    await application.ended;
  }
});

test('with and without the app origin, after a crash too, the user finds the same drafts and settings', async () => {
  const home = await mkdtemp(join(tmpdir(), 'quorvex-installed-'));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const [resources, userData] = [join(home, 'resources'), join(home, 'quorvex')];
  const peers = await startPeers({ userData, pageFolder: join(resources, 'packaged', 'src') });
  onTestFinished(() => peers.close());
  const { services } = peers;
  // Installed once: the visits below differ only in whether the app origin answers, and they share
  // one folder of user data.
  const entry = await install(resources, services);
  const env = { HOME: home, XDG_CONFIG_HOME: home, ANTHROPIC_API_KEY: 'unused' };

  /** Does something in the page, and gives what that says. */
  async function visit(isOnline: boolean, action: string, end: (host: ChildProcess) => void) {
    // Set before the start, since the application asks for the page right away. Offline means here
    // that the origin answers each request with a bad gateway.
    peers.faults.app = isOnline ? [] : [{ route: '*', effect: 'bad-gateway' }];
    const application = startApplication({ entry, userData, services, env });
    try {
      const page = await application.page();
      if (!isOnline) {
        await vi.waitFor(() => expect(application.log().match(/falling back to local/g)).toHaveLength(2));
      }
      // Until the page has built `app`, the comparison is `undefined > 0` and so false. The
      // protocol tells the two pages apart: `http:` from the app origin, `file:` for the shipped
      // one.
      const isThere = `location.protocol === '${isOnline ? 'http:' : 'file:'}' && globalThis.app?.projects.length > 0`;
      await vi.waitFor(async () => expect(await page.evaluate(isThere)).toBe(true));
      return await page.evaluate(action);
    } finally {
      end(application.host);
      // The next visit uses the same user data, so this application has to be gone first.
      await application.ended;
    }
  }

  const close = (host: ChildProcess) => void host.kill('SIGTERM');
  const write = 'app.createNewChat(); app.stashPromptDraft(app.activeChat.id, "Written offline")';
  await visit(false, write, close);
  // The value of the last expression is what `visit` gives back: the drafts as the online page
  // found them.
  const choose = `app.settings.applyDiffTheme('quorvex'); [...app.promptStash.values()]`;
  // Takes no notice of the host and kills the browser instead. The process that leads its own
  // group is the main one, not a child with the same flag. If none is found, the number is NaN and
  // `process.kill` throws, so the test can't pass without a crash.
  const crash = () => {
    const browser = findProcesses(home).find(
      ({ pid, group, command }) => pid === group && command.includes('--remote-debugging-pipe'),
    );
    process.kill(Number(browser?.pid), 'SIGKILL');
  };
  expect(await visit(true, choose, crash)).toEqual(['Written offline']);
  // A power cut has halved what the two pages share.
  await truncate(join(userData, 'quorvex-page-storage.json'), 99);
  const look = `[localStorage.getItem('quorvex_diff_theme'), ...app.promptStash.values()]`;
  // The theme was chosen online just before the crash and the draft written offline before that,
  // so both must have survived the kill and the damaged file.
  expect(await visit(false, look, close)).toEqual(['quorvex', 'Written offline']);
});

test('a page that comes without its script gives way to the shipped one', async () => {
  const home = await mkdtemp(join(tmpdir(), 'quorvex-installed-'));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  // `half` is created only after the application has started, and gets nothing but `index.html`.
  // The scripts named in it can't be served from there.
  const [resources, half] = [join(home, 'resources'), join(home, 'half')];
  const peers = await startPeers({ userData: join(home, 'quorvex'), pageFolder: half });
  onTestFinished(() => peers.close());
  const application = startApplication({
    entry: await install(resources, peers.services),
    userData: join(home, 'quorvex'),
    services: peers.services,
    env: { HOME: home, XDG_CONFIG_HOME: home, ANTHROPIC_API_KEY: 'unused' },
  });
  try {
    await mkdir(half);
    await cp(join(resources, 'packaged', 'src', 'index.html'), join(half, 'index.html'));
    const page = await application.page();
    // Both are needed: the protocol shows that the shipped page took over, and the open connection
    // that its script runs.
    await page.waitForFunction('location.protocol === "file:" && globalThis.app?.wsManager.state === "open"');
  } finally {
    application.host.kill('SIGTERM');
    await application.ended;
  }
});
