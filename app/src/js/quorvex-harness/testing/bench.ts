/**
 * Times command lines in the harness and in the real tools, in the same run. Node only; the page never loads this.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type HarnessServices, ShellRunner } from '../interpreter/runner.ts';
import { type HarnessParser, loadParser } from '../syntax/parser.ts';
import { prepareCommand } from '../syntax/prepare.ts';
import { MemoryFiles } from './memory-files.ts';

interface BenchRow {
  name: string;
  /** The harness's time, without what the helper takes to answer. */
  harnessMs: number;
  /** The whole run of the real tool; infinite when it isn't installed. */
  realMs: number;
}

interface Bench {
  name: string;
  line: string;
  files: Readonly<Record<string, string>>;
}

/**
 * An odd number, so that the sorted times have one in the middle: `7 >> 1` is 3, the fourth of
 * seven.
 */
const ROUNDS = 7;

const SCRIPT = `local Players = game:GetService("Players")\nlocal function update(part, amount)\n  part.Size += amount\nend\n${'-- a line of an ordinary script\n'.repeat(40)}return update\n`;

/**
 * Files are spread over 40 folders: 2,000 files make 50 in each, and index 41 becomes
 * `src/part1/script41.lua`. The full index stays in the name, so no two paths collide.
 */
function scripts(count: number): Record<string, string> {
  return Object.fromEntries(
    Array.from({ length: count }, (_, index) => [`src/part${index % 40}/script${index}.lua`, SCRIPT]),
  );
}

/**
 * This line is only parsed, on both sides, and never run.
 */
const LINE_OF_200 =
  'for f in src/*.lua; do if grep -q "local function" "$f"; then sed -n 1,20p "$f" | head -n 5 > "/tmp/$n.txt"; n=$((n + 1)); fi; done && echo "done: $n of $(ls src | wc -l)" || { echo failed >&2; exit 1; }';

/**
 * Each line must exit with 0: the harness side throws on any other code, and the bash side reports
 * infinity.
 */
const BENCHES: readonly Bench[] = [
  { name: 'rg over 2,000 files', line: 'rg -n "function update" .', files: scripts(2_000) },
  {
    name: 'sed -i over 200 files',
    line: 'find src -type f | xargs sed -i "s/amount/delta/g"',
    files: scripts(200),
  },
  {
    name: 'a loop of 1,000 rounds',
    line: 'i=0; while [ $i -lt 1000 ]; do i=$((i + 1)); echo "round $i"; done',
    files: {},
  },
  { name: 'one command on one small file', line: 'grep -n Players a.lua', files: { 'a.lua': SCRIPT } },
];

/** Fills the folder that `rg` is timed on through the socket, and gives GNU grep's time over the same files. */
export function benchProject(folder: string): Promise<number> {
  const files = scripts(2_000);
  writeFiles(folder, files);
  // `timeInBash` sends output to the null device, where GNU grep stops at the first match. The
  // pipe into `cat` makes it search all the files.
  return median(() => timeInBash(files, ['-c', 'grep -rn "function update" . | cat']));
}

function writeFiles(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

export async function benchHarness(): Promise<BenchRow[]> {
  // Loaded once and shared by all rounds, so that no row includes the time for loading.
  const parser = await loadParser();
  const rows: BenchRow[] = [];
  for (const { name, line, files } of BENCHES) {
    rows.push({
      name,
      harnessMs: await median(() => timeInHarness(parser, files, line)),
      realMs: await median(() => timeInBash(files, ['-c', line])),
    });
  }
  rows.push({
    name: `parsing a line of ${LINE_OF_200.length} characters`,
    harnessMs: await median(() => {
      // Preparing the text is timed together with parsing it. Bash gets `-n`, which reads commands
      // without running them, but its time includes starting the process.
      const started = performance.now();
      parser.parseScript(prepareCommand(LINE_OF_200));
      return performance.now() - started;
    }),
    realMs: await median(() => timeInBash({}, ['-n', '-c', LINE_OF_200])),
  });
  return rows;
}

async function median(measure: () => Promise<number> | number): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) times.push(await measure());
  // Without the comparator, numbers would sort as text, with 10 before 9. Infinite times sort
  // last, so a tool that fails in every round gives an infinite median.
  return times.sort((a, b) => a - b)[ROUNDS >> 1] ?? 0;
}

async function timeInHarness(
  parser: HarnessParser,
  files: Readonly<Record<string, string>>,
  line: string,
): Promise<number> {
  // Every round needs fresh files: after one `sed -i` there would be no `amount` left to replace.
  // Filling the disk happens before the clock starts.
  const disk = new MemoryFiles(files);
  let helperMs = 0;
  const services: HarnessServices = {
    loadParser: async () => parser,
    requestFS: (_requestId, request) => {
      const asked = performance.now();
      const answer = disk.answer(request);
      // `answer` has no `await` in it, so its work is done by the time the call returns its
      // promise, and this difference covers all of it.
      helperMs += performance.now() - asked;
      return answer;
    },
  };
  const limits = { timeoutMs: 60_000, maxOutputBytes: 16 * 1024 * 1024 };
  const started = performance.now();
  const shell = new ShellRunner(services, { requestId: 'bench', workdir: '/work', ...limits });
  const { exitCode, stderr } = await shell.run(line);
  // A line that fails early would look fast, so it throws instead of giving a time.
  if (exitCode !== 0) throw new Error(`${line}: ${stderr}`);
  return performance.now() - started - helperMs;
}

/** Infinite when a tool of the line isn't installed. */
function timeInBash(files: Readonly<Record<string, string>>, args: readonly string[]): number {
  const folder = mkdtempSync(join(tmpdir(), 'harness-bench-'));
  try {
    // The files are written before the clock starts, and the return value is computed before
    // `finally` deletes the folder, so neither is timed.
    writeFiles(folder, files);
    const started = performance.now();
    const { status } = spawnSync('bash', ['--norc', ...args], { cwd: folder, stdio: 'ignore' });
    // `status` is null when bash itself can't be started, which also ends up as infinity.
    return status === 0 ? performance.now() - started : Number.POSITIVE_INFINITY;
  } finally {
    rmSync(folder, { recursive: true });
  }
}
