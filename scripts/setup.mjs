// Gets a checkout ready to start or test: packages and, where a window or a page test needs it, a browser.
// Uses nothing but Node itself, since it runs before any package is there.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { findBrowser } from './browser.mjs';

const ROOT = resolve(import.meta.dirname, '..');
const OLDEST_NODE = [20, 19];

/** How each package manager installs a browser without asking. */
const BROWSER_INSTALLS = [
  ['apt-get', ['update', '-qq'], ['install', '-y', '-qq', '--no-install-recommends', 'chromium']],
  ['dnf', ['install', '-y', 'chromium']],
  ['pacman', ['-Sy', '--noconfirm', 'chromium']],
  ['zypper', ['--non-interactive', 'install', 'chromium']],
  ['apk', ['add', 'chromium']],
];

class SetupError extends Error {}

/** @param {string} path @returns {Record<string, { version?: string, optional?: boolean }>} */
function readPackages(path) {
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : {};
}

/** What npm has laid into `node_modules` against what the lock file asks for. */
function packagesAreCurrent() {
  const wanted = readPackages(join(ROOT, 'package-lock.json'));
  const present = readPackages(join(ROOT, 'node_modules', '.package-lock.json'));
  return Object.entries(wanted).every(
    ([path, { version, optional }]) => path === '' || optional || present[path]?.version === version,
  );
}

function installPackages() {
  console.log('Installing packages…');
  const command = existsSync(join(ROOT, 'node_modules')) ? 'install' : 'ci';
  const options = ['--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'];
  const { status } = spawnSync('npm', [command, ...options], {
    cwd: ROOT,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (status !== 0) throw new SetupError('The packages could not be installed; npm says why above.');
}

function installBrowser() {
  const wish =
    'Quorvex Studio needs Chromium, Chrome or Edge to show its window. Please install one of them.';
  if (process.platform !== 'linux' || process.getuid?.() !== 0) throw new SetupError(wish);
  const manager = BROWSER_INSTALLS.find(([name]) => spawnSync(String(name), ['--version']).status === 0);
  if (!manager) throw new SetupError(wish);
  const [name, ...steps] = manager;
  console.log(`Installing Chromium with ${name}…`);
  for (const step of steps) {
    spawnSync(String(name), [...step], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    });
  }
  if (!findBrowser()) throw new SetupError(wish);
}

/** @param {{ browser?: boolean }} needs */
export function setUp({ browser = true } = {}) {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  const [oldestMajor = 0, oldestMinor = 0] = OLDEST_NODE;
  if (major < oldestMajor || (major === oldestMajor && minor < oldestMinor)) {
    throw new SetupError(
      `Quorvex Studio needs Node ${OLDEST_NODE.join('.')} or newer; this is ${process.version}.`,
    );
  }
  if (!packagesAreCurrent()) installPackages();
  if (browser && !findBrowser()) installBrowser();
}

/**
 * For the commands: a failed set-up is one sentence and an exit code, no stack.
 * @param {{ browser?: boolean }} needs
 */
export function setUpOrExit(needs = {}) {
  try {
    setUp(needs);
  } catch (error) {
    if (!(error instanceof SetupError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}
