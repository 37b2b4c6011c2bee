// `npm run check`: types of every part, lint and format. Says nothing about what is in order.
import { spawn } from 'node:child_process';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { setUpOrExit } from './setup.mjs';

const ROOT = resolve(import.meta.dirname, '..');

const TYPE_PROJECTS = ['app', 'app/platform/chromium/page', 'app/src', 'peers', 'scripts', 'test'];

/**
 * Runs a program of an installed package. Its output comes whole when it has ended, so that several can run at once.
 * @param {string} path
 * @param {string[]} args
 * @returns {Promise<{ passed: boolean, output: string }>}
 */
function runTool(path, args) {
  const tool = spawn(process.execPath, [join(ROOT, 'node_modules', path), ...args], {
    cwd: ROOT,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let output = '';
  for (const stream of [tool.stdout, tool.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }
  return new Promise((done) => {
    tool.on('error', (error) => done({ passed: false, output: String(error) }));
    tool.on('close', (code) => done({ passed: code === 0, output }));
  });
}

/** True when nothing was found. */
export async function check() {
  const results = await Promise.all([
    ...TYPE_PROJECTS.map((project) => runTool('typescript/bin/tsc', ['-p', project])),
    runTool('@biomejs/biome/bin/biome', ['check', '--error-on-warnings']),
  ]);
  for (const { passed, output } of results) if (!passed) console.error(output.trim());
  return results.every(({ passed }) => passed);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  setUpOrExit({ browser: false });
  const passed = await check();
  console.log(passed ? 'Types, lint and format are in order.' : 'The check found problems; see above.');
  process.exitCode = passed ? 0 : 1;
}
