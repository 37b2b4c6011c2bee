// Builds the application into `build/app/` (or, with --packaged, into `build/packaged/` for the installers).
// What runs only from a checkout lies beside it: `build/dev/` (the stand-in for Electron) and `build/peers/`.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { performance } from 'node:perf_hooks';
import { pathToFileURL } from 'node:url';
import * as esbuild from 'esbuild';
import { contentSecurityPolicy, findIdProblems, joinMarkup, readWantedIds } from './markup.mjs';
import { drawIcons } from './markup-icons.mjs';
import { composeNotices } from './notices.mjs';

const ROOT = resolve(import.meta.dirname, '..');
const PAGE = 'app/src';
const BUILD = process.env.QUORVEX_BUILD_DIR ?? join(ROOT, 'build');

/** What the page loads: `page` at once, the others when a feature first needs them. */
const PAGE_BUNDLES = {
  page: 'js/main.ts',
  skills: 'js/skills/skills-bundle.ts',
  harness: 'js/quorvex-harness/runner-bundle.ts',
  viewer: 'js/cards/blender/scene/viewer-bundle.ts',
};

/**
 * As the first line of a script this has the browser compile all of it beside the page. The parser in the agent's shell
 * runs nearly all of its functions at once, and would hold the page three times as long otherwise, while its user writes.
 */
const COMPILED_ASIDE = '//# allFunctionsCalledOnLoad';

const ASSET_TYPES = ['.woff2', '.webp', '.png', '.jpg', '.svg', '.mp3'];

const PEER_ENTRIES = ['peers/start.ts', 'peers/helper/main.ts'];

/** @typedef {Map<string, Uint8Array | string>} Files path below the output folder → content */
/** @typedef {{ files: Files, sources: string[] }} Bundle with the paths of all that went into it */
/** @type {Bundle} */
const NOTHING = { files: new Map(), sources: [] };

/** @typedef {{ folder: string, problems: string[], milliseconds: number }} BuildResult */

/** @param {string} path */
const inRoot = (path) => join(ROOT, path);

/** @param {boolean} packaged the names that `app/build-constants.d.ts` declares */
const constants = (packaged) => ({ PACKAGED_BUILD: String(packaged) });

/** Tells builds of the page apart, since the app origin may serve a newer one than the installed host has. */
function pageBuildName() {
  const { version } = JSON.parse(readFileSync(inRoot('package.json'), 'utf8'));
  const { stdout } = spawnSync('git', ['rev-parse', '--short', 'HEAD'], { cwd: ROOT, encoding: 'utf8' });
  return [version, stdout?.trim()].filter(Boolean).join('-');
}

/**
 * Null when the sources are broken, which esbuild has then explained.
 * @param {esbuild.BuildOptions} options
 * @returns {Promise<Bundle | null>}
 */
async function bundle(options) {
  const building = esbuild.build({
    absWorkingDir: ROOT,
    bundle: true,
    outdir: '/',
    logLevel: 'warning',
    legalComments: 'none',
    ...options,
    write: false,
    metafile: true,
  });
  try {
    const { outputFiles, metafile } = await building;
    return {
      files: new Map(outputFiles.map(({ path, contents }) => [path.slice(1), contents])),
      sources: Object.keys(metafile.inputs),
    };
  } catch (error) {
    if (error instanceof Error && 'errors' in error) return null;
    throw error;
  }
}

/** @param {boolean} packaged */
async function bundlePage(packaged) {
  const { harness, ...scripts } = PAGE_BUNDLES;
  const entries = Object.entries(scripts).map(([out, entry]) => ({ in: join(PAGE, entry), out }));
  const [page, shell] = await Promise.all([
    bundleScripts(packaged, [...entries, { in: join(PAGE, 'css/index.css'), out: 'page' }]),
    bundleScripts(packaged, [{ in: join(PAGE, harness), out: 'harness' }], COMPILED_ASIDE),
  ]);
  if (!page || !shell) return null;
  return { files: new Map([...page.files, ...shell.files]), sources: [...page.sources, ...shell.sources] };
}

/** @param {boolean} packaged @param {{ in: string, out: string }[]} entryPoints */
function bundleScripts(packaged, entryPoints, firstLine = '') {
  // Classic scripts: a page at a file address can't load modules.
  return bundle({
    entryPoints,
    banner: { js: firstLine },
    format: 'iife',
    platform: 'browser',
    target: 'chrome130',
    define: packaged ? { __QUORVEX_UI_BUILD__: JSON.stringify(pageBuildName()) } : {},
    minify: packaged,
    // The sources themselves lie where the map points.
    sourcesContent: false,
    sourcemap: packaged ? false : 'linked',
    assetNames: 'files/[name]-[hash]',
    loader: Object.fromEntries(ASSET_TYPES.map((type) => [type, 'file'])),
  });
}

/** @param {boolean} packaged */
function bundleHost(packaged) {
  return bundle({
    entryPoints: [{ in: 'app/platform/electron-entry.ts', out: 'main' }],
    outExtension: { '.js': '.cjs' },
    format: 'cjs',
    platform: 'node',
    target: 'node22',
    external: ['electron'],
    define: constants(packaged),
    sourcemap: packaged ? false : 'linked',
  });
}

/** @param {boolean} packaged */
function bundlePreload(packaged) {
  return bundle({
    entryPoints: [{ in: 'app/preload.ts', out: 'preload' }],
    outExtension: { '.js': '.cjs' },
    format: 'cjs',
    platform: 'browser',
    target: 'chrome130',
    external: ['electron'],
    define: constants(packaged),
  });
}

async function bundleStandInHost() {
  const [host, shim] = await Promise.all([bundleChromiumHost(), bundlePageShim()]);
  return host && shim && { ...host, files: new Map([...host.files, ...shim.files]) };
}

/** Becomes part of a script that the stand-in host composes. */
function bundlePageShim() {
  return bundle({
    entryPoints: [{ in: 'app/platform/chromium/page/shim.ts', out: 'shim' }],
    format: 'iife',
    globalName: 'shim',
    platform: 'browser',
    target: 'chrome130',
  });
}

function bundleChromiumHost() {
  return bundle({
    entryPoints: [{ in: 'app/platform/chromium/entry.ts', out: 'host' }],
    outExtension: { '.js': '.mjs' },
    format: 'esm',
    platform: 'node',
    target: 'node20',
    packages: 'external',
    define: constants(false),
    sourcemap: 'linked',
  });
}

/** Each peer is one file that runs by itself, wherever it is copied. */
function bundlePeers() {
  return bundle({
    entryPoints: PEER_ENTRIES.map((entry) => ({
      in: entry,
      out: relative('peers', entry).replace(/\.ts$/, ''),
    })),
    outExtension: { '.js': '.cjs' },
    format: 'cjs',
    platform: 'node',
    target: 'node20',
    banner: { js: '#!/usr/bin/env node' },
    // Optional accelerators of the WebSocket package, which does without them.
    external: ['bufferutil', 'utf-8-validate'],
  });
}

/** @returns {Promise<typeof import('../app/src/js/core/service-settings.ts')>} */
async function loadServiceSettings() {
  const source = await readFile(inRoot(join(PAGE, 'js/core/service-settings.ts')), 'utf8');
  const { code } = await esbuild.transform(source, { loader: 'ts', format: 'esm' });
  return import(`data:text/javascript,${encodeURIComponent(code)}`);
}

/**
 * @param {boolean} packaged
 * @returns {Promise<{ html: string, problems: string[] }>}
 */
async function buildMarkup(packaged) {
  const folder = inRoot(join(PAGE, 'markup'));
  const [markup, { SHIPPED_SERVICES }, idList] = await Promise.all([
    joinMarkup(folder, 'index.html'),
    loadServiceSettings(),
    readFile(inRoot(join(PAGE, 'js/core/element-ids.ts')), 'utf8'),
  ]);
  const policy = contentSecurityPolicy(packaged, SHIPPED_SERVICES);
  return {
    html: (await drawIcons(markup)).replace('<!-- content security policy -->', () => policy),
    problems: findIdProblems(markup, readWantedIds(idList)),
  };
}

async function packageFile() {
  const manifest = JSON.parse(await readFile(inRoot('package.json'), 'utf8'));
  const { productName, version, description, author, homepage } = manifest;
  // On Windows the uninstaller removes the data folder of this name.
  const name = 'quorvex';
  const fields = { name, productName, version, description, author, homepage, main: 'main.cjs' };
  return `${JSON.stringify(fields, null, 2)}\n`;
}

/** @param {string} folder @returns {Promise<string[]>} paths of all files below it */
async function filesBelow(folder) {
  if (!existsSync(folder)) return [];
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  return entries.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name));
}

/**
 * Makes `folder` hold exactly these files. Each is replaced in one step and only when it changed, so an application
 * that runs from the folder meanwhile never reads half a file.
 * @param {string} folder
 * @param {Files} files
 * @param {{ executables?: Set<string>, keepOthers?: boolean }} options
 */
async function layOut(folder, files, { executables = new Set(), keepOthers = false } = {}) {
  const stale = keepOthers
    ? []
    : (await filesBelow(folder)).filter((path) => !files.has(relative(folder, path)));
  await Promise.all([
    ...stale.map((path) => rm(path, { force: true })),
    ...[...files].map(async ([name, content]) => {
      const path = join(folder, name);
      const wanted = Buffer.from(content);
      const present = await readFile(path).catch(() => null);
      const mode = executables.has(name) ? 0o755 : 0o644;
      if (present?.equals(wanted) && ((await stat(path)).mode & 0o777) === mode) return;
      await mkdir(dirname(path), { recursive: true });
      const temporary = `${path}.${process.pid}.tmp`;
      await writeFile(temporary, wanted, { mode });
      await rename(temporary, path);
    }),
  ]);
}

/** @param {Files} target @param {string} prefix @param {Files} files */
function addAll(target, prefix, files) {
  for (const [name, content] of files) target.set(join(prefix, name), content);
}

/** @param {string} folder @returns {Promise<Files>} */
async function readFolder(folder) {
  const paths = await filesBelow(inRoot(folder));
  return new Map(
    await Promise.all(
      paths.map(
        async (path) => /** @type {const} */ ([relative(inRoot(folder), path), await readFile(path)]),
      ),
    ),
  );
}

/**
 * @param {{ packaged?: boolean }} options
 * @returns {Promise<BuildResult>}
 */
export async function build({ packaged = false } = {}) {
  const started = performance.now();
  const [host, preload, page, markup, manifest, icon, pageIcons, standIn, peers] = await Promise.all([
    bundleHost(packaged),
    bundlePreload(packaged),
    bundlePage(packaged),
    buildMarkup(packaged),
    packageFile(),
    readFile(inRoot('app/assets/icon.png')),
    readFolder(join(PAGE, 'icons')),
    packaged ? NOTHING : bundleStandInHost(),
    packaged ? NOTHING : bundlePeers(),
  ]);
  const broken = Object.entries({ host, preload, page, 'stand-in host': standIn, peers })
    .filter(([, bundled]) => !bundled)
    .map(([part]) => `The ${part} could not be built; its former files stay.`);

  /** @type {Files} */
  const app = new Map([
    ['package.json', manifest],
    ['src/index.html', markup.html],
    // The page can't rely on anything outside its own folder: the app origin serves that alone.
    ['assets/icon.png', icon],
    ['src/assets/icon.png', icon],
    ...(host ?? NOTHING).files,
    ...(preload ?? NOTHING).files,
  ]);
  addAll(app, 'src', (page ?? NOTHING).files);
  addAll(app, 'src/icons', pageIcons);
  if (packaged) {
    const sources = [host, preload, page].flatMap((bundled) => bundled?.sources ?? []);
    app.set('src/THIRD-PARTY-NOTICES.txt', await composeNotices(sources));
  }

  const executables = new Set();
  const helper = peers?.files.get('helper/main.cjs');
  if (helper) {
    // Where a development launch looks for the helper.
    app.set('bin/linux/quorvex-infra', helper);
    executables.add('bin/linux/quorvex-infra');
  }

  const folder = join(BUILD, packaged ? 'packaged' : 'app');
  await Promise.all([
    layOut(folder, app, { executables, keepOthers: broken.length > 0 }),
    !packaged && standIn && layOut(join(BUILD, 'dev'), standIn.files),
    !packaged && peers && layOut(join(BUILD, 'peers'), peers.files),
  ]);
  const problems = [...broken, ...markup.problems];
  return { folder, problems, milliseconds: performance.now() - started };
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const { folder, problems, milliseconds } = await build({ packaged: process.argv.includes('--packaged') });
  for (const problem of problems) console.error(problem);
  console.log(`Built ${relative(process.cwd(), folder)} in ${Math.round(milliseconds)} ms`);
  if (problems.length > 0) process.exitCode = 1;
}
