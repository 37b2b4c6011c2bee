import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { compare, launchBrowser, startRun } from '../bench-kit.mjs';
import { loadModule } from '../load-module.mjs';

/** @type {typeof import('../../app/src/js/quorvex-harness/testing/bench.ts')} */
const { benchHarness, benchProject } = await loadModule('app/src/js/quorvex-harness/testing/bench.ts');
/** @type {typeof import('../../peers/shared/studio-game.ts')} */
const { studioGameFolder } = await loadModule('peers/shared/studio-game.ts');

const SEARCH = 'rg -n "function update" src';
/** `cat` waits for each file before it asks for the next. In five parts, which a busy machine too ends in time. */
const ONE_AT_A_TIME = ['?', '1?', '2?', '3[0-4]', '3[5-9]'].map(
  (folders) => `find src/part${folders} -type f | xargs cat | rg -n "function update"`,
);
const RUNAWAY = String.raw`echo 'local function update part amount and so on' | grep -E '(\w+ ?)+\1;'`;

const NOTE_RESPONSES = `{
  const send = app.wsManager.send.bind(app.wsManager);
  globalThis.responses = [];
  app.wsManager.send = (frame) => {
    if (frame.type === 'quorvex_harness_response') responses.push([frame.duration_ms, frame.exit_code, frame.stderr]);
    return send(frame);
  };
}`;

/** What a user waits for: through window, socket and local helper. */
async function benchThroughSocket() {
  const lines = ONE_AT_A_TIME.flatMap((part) => [SEARCH, part, RUNAWAY]);
  const steps = lines.map((line) => ({ run: line }));
  const run = await startRun({ switches: { turns: [{ prompt: 'search', steps }] } });
  try {
    const grepMs = await benchProject(studioGameFolder(run.userData));
    await run.page.evaluate(NOTE_RESPONSES);
    await run.ask('search');
    await run.page.waitForFunction(`responses.length === ${lines.length}`, {
      polling: 500,
      timeout: 300_000,
    });
    const responses = /** @type {[ms: number, exitCode: number, stderr: string][]} */ (
      await run.page.evaluate('responses')
    );
    const medianOf = (/** @type {string} */ line, exitCode = 0) => {
      const own = responses.filter((_, index) => lines[index] === line);
      const failed = own.find(([, code]) => code !== exitCode);
      if (failed) throw new Error(`Exit code ${failed[1]}: ${failed[2]}`);
      return own.map(([ms]) => ms).sort((a, b) => a - b)[own.length >> 1] ?? Number.NaN;
    };
    const search = { name: 'rg, 2,000 files, through the socket', ours: medianOf(SEARCH) };
    const oneByOne = ONE_AT_A_TIME.reduce((sum, part) => sum + medianOf(part), 0);
    return [
      // Four times as quick as a rule, less a quarter for the noise.
      { ...search, other: 'one by one', theirs: oneByOne, limit: oneByOne / 3 },
      { ...search, other: 'GNU grep', theirs: grepMs },
      { name: 'a runaway pattern is stopped', ours: medianOf(RUNAWAY, 2), limit: 100 },
    ];
  } finally {
    await run.close();
  }
}

/**
 * How long the page is held while the shell gets ready, right after a prompt has been sent: as it is built, and without
 * the first line of its bundle, by which the browser compiles it beside the page.
 */
async function benchLoading() {
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-bench-'));
  const browser = await launchBrowser();
  try {
    const built = await readFile(resolve(import.meta.dirname, '../../build/app/src/harness.js'), 'utf8');
    await writeFile(join(folder, 'page.html'), '<!doctype html>');
    await writeFile(join(folder, 'built.js'), built);
    await writeFile(join(folder, 'plain.js'), built.slice(built.indexOf('\n')));
    const timeLoading = async (/** @type {string} */ script) => {
      const page = await browser.newPage();
      await page.goto(pathToFileURL(join(folder, 'page.html')).href);
      const session = await page.createCDPSession();
      // The page's own time, which other programs don't lengthen.
      await session.send('Performance.enable', { timeDomain: 'threadTicks' });
      const taskSeconds = async () => {
        const { metrics } = await session.send('Performance.getMetrics');
        return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN;
      };
      const before = await taskSeconds();
      await page.addScriptTag({ url: script });
      await page.evaluate('quorvexHarnessRunner.loadParser().then(() => {})');
      const held = (await taskSeconds()) - before;
      await page.close();
      return 1_000 * held;
    };
    const { ours, plain } = await compare({
      ours: () => timeLoading('built.js'),
      plain: () => timeLoading('plain.js'),
    });
    return {
      name: 'the page is held for the shell',
      ours,
      other: 'compiled in the page',
      theirs: plain,
      limit: plain,
    };
  } finally {
    await browser.close();
    await rm(folder, { recursive: true, force: true });
  }
}

/** @returns {Promise<import('../bench-kit.mjs').Row[]>} */
export async function bench() {
  const rows = (await benchHarness()).map(({ name, harnessMs, realMs }) => ({
    name,
    ours: harnessMs,
    ...(Number.isFinite(realMs) && { other: 'real tool', theirs: realMs }),
  }));
  return [...rows, await benchLoading(), ...(await benchThroughSocket())];
}
