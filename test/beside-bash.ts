/** Runs the same command line in Bash and in the shell harness, over the same small folder. */
import { spawnSync } from 'node:child_process';
import { chownSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { createTestShell } from '../app/src/js/quorvex-harness/testing/test-kit.ts';

/** Relative path to content; a key that ends with a slash makes an empty folder. */
export type Folder = Readonly<Record<string, string>>;

export interface Outcome {
  stdout: string;
  exitCode: number | null;
  /** Something was written to standard error; the wording is each tool's own. */
  complains: boolean;
  /** What the folder holds afterwards. */
  files: Folder;
}

/** An answer is told by how it differs from a silent success that leaves the folder as it was. */
type Answer = Partial<Omit<Outcome, 'files'>> & { written?: Folder };

/** A line that the harness answers in its own way. */
export type Difference = readonly [line: string, reason: string, answer: Answer];

export function outcomeOf(files: Folder, { written, ...answer }: Answer): Outcome {
  const after = createTestShell({ ...files, ...written }).files.snapshot();
  return { stdout: '', exitCode: 0, complains: false, files: after, ...answer };
}

/** The lines delete files, and one that goes astray must not reach those of root: `nobody` runs them then. */
const NOBODY = process.getuid?.() === 0 ? { uid: 65_534, gid: 65_534 } : undefined;

export function runInBash(files: Folder, line: string): Outcome {
  const folder = mkdtempSync(join(tmpdir(), 'beside-bash-'));
  try {
    for (const [name, content] of Object.entries(files)) {
      const path = join(folder, name);
      mkdirSync(name.endsWith('/') ? path : dirname(path), { recursive: true });
      if (!name.endsWith('/')) writeFileSync(path, content);
    }
    const made = readdirSync(folder, { recursive: true, encoding: 'utf8' });
    if (NOBODY) for (const name of ['', ...made]) chownSync(join(folder, name), NOBODY.uid, NOBODY.gid);
    const { stdout, stderr, status } = spawnSync('bash', ['--norc', '--noprofile', '-c', line], {
      ...NOBODY,
      cwd: folder,
      encoding: 'utf8',
      env: { PATH: process.env.PATH, LC_ALL: 'C.UTF-8', HOME: '' },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    return { stdout, exitCode: status, complains: stderr !== '', files: readFolder(folder) };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

function readFolder(folder: string): Folder {
  const files: Record<string, string> = {};
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(folder, path);
    if (entry.isDirectory()) files[`${name}/`] = '';
    else files[name] = readFileSync(path, 'utf8');
  }
  return files;
}

export async function runInHarness(files: Folder, line: string): Promise<Outcome> {
  const shell = createTestShell(files);
  const { stdout, stderr, exitCode } = await shell.run(line);
  return { stdout, exitCode, complains: stderr !== '', files: shell.files.snapshot() };
}
