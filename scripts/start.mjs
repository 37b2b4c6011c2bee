// `npm start`: the application from this checkout, with local versions of everything around it.
// With `-- --first-run` it begins as for a new user, in an empty folder that goes when the run ends.
//
// QUORVEX_HELPER_PORT    port of the local helper, 8765 unless given
// QUORVEX_DEV_USERDATA   folder for everything that the run keeps, `.dev/user-data` unless given
// QUORVEX_BROWSER        the browser that shows the window where Electron's own program is missing
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join, resolve } from 'node:path';
import { findBrowser } from './browser.mjs';
import { setUpOrExit } from './setup.mjs';

const ROOT = resolve(import.meta.dirname, '..');

/** Electron's program, which its package brings only where its install script was run by hand. */
function findElectron() {
  const folder = join(ROOT, 'node_modules', 'electron');
  const name = join(folder, 'path.txt');
  if (!existsSync(name)) return null;
  const program = join(folder, 'dist', readFileSync(name, 'utf8').trim());
  return existsSync(program) ? program : null;
}

setUpOrExit({ browser: findElectron() === null });

const { build } = await import('./build.mjs');
const { folder, problems } = await build();
for (const problem of problems) console.error(problem);
// The bundler's process would otherwise stay, with its memory, for as long as the application runs.
await (await import('esbuild')).stop();

const isFirstRun = process.argv.includes('--first-run');
const keptData = resolve(process.env.QUORVEX_DEV_USERDATA ?? join(ROOT, '.dev', 'user-data'));
mkdirSync(keptData, { recursive: true, mode: 0o700 });
const userData = isFirstRun ? mkdtempSync(join(keptData, 'first-run-')) : keptData;

/** @type {typeof import('../peers/start.ts')} */
const { startPeers } = createRequire(import.meta.url)('../build/peers/start.cjs');
const peers = await startPeers({
  userData,
  firstRun: isFirstRun,
  helperPort: Number(process.env.QUORVEX_HELPER_PORT) || 8765,
  pageFolder: join(folder, 'src'),
});

if (isFirstRun) {
  console.log(`\nIf no browser opens for the login, enter this key of the local site: ${peers.accountKey}\n`);
}

const env = {
  ...process.env,
  QUORVEX_DEV: '1',
  QUORVEX_DEV_USERDATA: userData,
  QUORVEX_SERVICES: JSON.stringify(peers.services),
  QUORVEX_DEV_ACCOUNT_KEY: isFirstRun ? '' : peers.accountKey,
};
const electron = findElectron();
const args = process.argv.slice(2).filter((arg) => arg !== '--first-run');
// Electron refuses to start for root with its sandbox.
const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
// Outside an installer Electron hands `--debug` to its Node, which ends over it. From a checkout `--dev` does the same.
const forElectron = args.map((arg) => (arg === '--debug' ? '--dev' : arg));
const host = electron
  ? spawn(electron, [...asRoot, folder, ...forElectron], { env, stdio: 'inherit' })
  : spawn(process.execPath, [join(folder, '..', 'dev', 'host.mjs'), ...args], {
      env: { ...env, QUORVEX_BROWSER: findBrowser() ?? '' },
      // The channel tells the host when this process is gone, whatever ended it.
      stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    });

// Ctrl-C in a terminal reaches the host as well, which then closes in its own order; this process waits for it.
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
  process.on(signal, () => host.kill(signal));
}
const [code] = await once(host, 'exit');
await peers.close();
if (isFirstRun) rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
process.exit(code ?? 1);
