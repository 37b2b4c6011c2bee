import { errorMessage } from '../../core/errors.ts';
import type { CommandHandler, CommandTable, Shell } from '../command.ts';
import { readAll } from '../input.ts';
import { basename, parentOf, pathInside, placeOf, toSlash } from '../paths.ts';
import { result, ShellError } from '../results.ts';
import { joinLines } from '../text.ts';
import { runLs } from './ls.ts';
import { readForRewrite } from './operands.ts';
import { Options } from './options.ts';

/** Every argument is a file, also one that begins with a dash. */
const runCat: CommandHandler = async (shell, args, input) => {
  let text = '';
  for (const path of args.length === 0 ? ['-'] : args) {
    await shell.yieldToUI();
    // "-n: No such file or directory" alone would leave the agent guessing.
    if (/^-./.test(path)) shell.trust.giveUp(`cat has no options, and takes ${path} for a file`, false);
    text += path === '-' ? readAll(input) : await shell.readFile(path);
  }
  return result(text);
};

const runMkdir: CommandHandler = async (shell, args) => {
  const syntax = { known: 'p v m', valued: 'm', long: { parents: 'p', verbose: 'v', mode: 'm' } };
  const options = new Options('mkdir', args, syntax).refuseUnknown();
  for (const path of options.operands) await shell.mkdir(path, options.has('p'));
  return result();
};

interface RemovalOptions {
  paths: string[];
  force: boolean;
  recursive: boolean;
}

function parseRmArgs(args: readonly string[]): RemovalOptions {
  const syntax = { known: 'f r R v preserve-root', long: { force: 'f', recursive: 'r', verbose: 'v' } };
  const options = new Options('rm', args, syntax).refuseUnknown();
  return { paths: options.operands, force: options.has('f'), recursive: options.has('r', 'R') };
}

/** The helper overlooks a final slash, which is there to rule out plain files. */
async function namesFileAsFolder(shell: Shell, path: string): Promise<boolean> {
  if (!toSlash(path).endsWith('/')) return false;
  const { exists, isDirectory } = await shell.stat(path);
  return exists && !isDirectory;
}

const runRm: CommandHandler = async (shell, args) => {
  const { paths, force, recursive } = parseRmArgs(args);
  let stderr = '';
  for (const path of paths) {
    const refusal = recursive ? refuseWholeTree(path) : '';
    if (refusal) stderr += refusal;
    else if (await namesFileAsFolder(shell, path))
      stderr += force ? '' : `rm: cannot remove '${path}': Not a directory\n`;
    else if (force) stderr += await forceRemoval(shell, path, recursive);
    else await shell.deletePath(path, recursive);
  }
  return result('', stderr, stderr ? 1 : 0);
};

/** A root, or the folder itself under another name: what `rm -rf "$DIR/"` means when the variable isn't set. */
function refuseWholeTree(path: string): string {
  const slashed = toSlash(path);
  if (/^(?:[A-Za-z]:)?\/+$/.test(slashed)) {
    return `rm: it is dangerous to operate recursively on '${path}'\n`;
  }
  return /(?:^|\/)\.\.?\/*$/.test(slashed)
    ? `rm: refusing to remove '.' or '..' directory: skipping '${path}'\n`
    : '';
}

/** Force forgives what is missing; what is still there afterwards is reported. */
async function forceRemoval(shell: Shell, path: string, recursive: boolean): Promise<string> {
  try {
    await shell.deletePath(path, recursive);
    return '';
  } catch (error) {
    // The deadline and our own refusals are not the path's fault; the empty path is merely missing.
    if (error instanceof ShellError && path !== '') throw error;
    // What can't even be asked about may well be there.
    const { exists } = await shell.stat(path).catch(() => ({ exists: true }));
    return exists ? `rm: cannot remove '${path}': ${errorMessage(error)}\n` : '';
  }
}

const runTouch: CommandHandler = async (shell, args) => {
  const options = new Options('touch', args, { known: 'a m c', long: { 'no-create': 'c' } }).refuseUnknown();
  for (const path of options.operands) {
    if (!options.has('c') || (await shell.stat(path)).exists) await shell.touch(path);
  }
  return result();
};

const TRANSFER_SYNTAX = {
  known: 'f n v p a r R T t',
  valued: 't',
  long: { force: 'f', 'no-clobber': 'n', verbose: 'v', recursive: 'r', 'target-directory': 't' },
};

/**
 * `cp f lib && rm f` must not take the only copy for a second one. On most disks of Windows and macOS `F` is `f` too,
 * which only `mv` may turn into the other: there is a file by either name, and yet its folder lists only one.
 */
async function isSameFile(name: 'cp' | 'mv', shell: Shell, source: string, target: string): Promise<boolean> {
  const [from, to] = [placeOf(shell.workdir, source), placeOf(shell.workdir, target)];
  if (from === to) return true;
  if (name === 'mv' || from.toLowerCase() !== to.toLowerCase()) return false;
  if (!(await shell.stat(source)).exists || !(await shell.stat(target)).exists) return false;
  const [known, other] = [from.split('/'), to.split('/')];
  const parting = known.findIndex((segment, index) => segment !== other[index]);
  const entries = await shell.listDir(known.slice(0, parting).join('/') || '/');
  const listed = new Set(entries.map((entry) => entry.name));
  return ![known[parting], other[parting]].every((name) => listed.has(name ?? ''));
}

/** `cp` and `mv`. Copying a folder fails with its read, which ends the run. */
async function transfer(name: 'cp' | 'mv', shell: Shell, args: readonly string[]) {
  const options = new Options(name, args, TRANSFER_SYNTAX).refuseUnknown();
  const sources = [...options.operands];
  const destination = options.value('t') ?? sources.pop();
  const misused = result('', `${name}: expected source and destination\n`, 1);
  if (destination === undefined || sources.length === 0) return misused;
  const intoFolder = !options.has('T') && (await shell.stat(destination)).isDirectory;
  if (!intoFolder && (sources.length > 1 || options.has('t'))) return misused;
  const keepsTarget =
    name === 'cp'
      ? options.has('n')
      : options.given.findLast((option) => /^[fn]$/.test(option.name))?.name === 'n';
  /** Sources by the target that they have become. */
  const written = new Map<string, string>();
  let stderr = '';
  for (const source of sources) {
    const target = intoFolder ? pathInside(destination, basename(source)) : destination;
    if (toSlash(target).endsWith('/') && !(await shell.stat(source)).isDirectory) {
      stderr += `${name}: cannot create '${target}': Not a directory\n`;
      continue;
    }
    if (keepsTarget && (await shell.stat(target)).exists) continue;
    if (await isSameFile(name, shell, source, target)) {
      stderr += `${name}: '${source}' and '${target}' are the same file\n`;
      continue;
    }
    if (name === 'cp' && written.get(target) === source) continue;
    if (written.has(target)) {
      stderr += `${name}: will not overwrite just-created '${target}'\n`;
      continue;
    }
    written.set(target, source);
    if (name === 'mv') await shell.rename(source, target);
    else await shell.writeFile(target, await readForRewrite(shell, name, source));
  }
  return result('', stderr, stderr ? 1 : 0);
}

const runCp: CommandHandler = (shell, args) => transfer('cp', shell, args);

const runMv: CommandHandler = (shell, args) => transfer('mv', shell, args);

const runBasename: CommandHandler = (_shell, args) => {
  const syntax = { known: 'a s', valued: 's', long: { multiple: 'a', suffix: 's' }, ordered: true };
  const options = new Options('basename', args, syntax).refuseUnknown();
  const { operands } = options;
  if (operands.length === 0) return result('', '', 1);
  const takesMany = options.has('a', 's');
  const suffix = (takesMany ? options.value('s') : operands[1]) ?? '';
  const bases = (takesMany ? operands : operands.slice(0, 1)).map(basename);
  const shorten = (base: string) =>
    base !== suffix && base.endsWith(suffix) ? base.slice(0, base.length - suffix.length) : base;
  return result(joinLines(bases.map(shorten)));
};

const runDirname: CommandHandler = (_shell, args) => {
  const { operands } = new Options('dirname', args, { known: '' }).refuseUnknown();
  return result(joinLines(operands.map((path) => parentOf(toSlash(path)))), '', operands.length > 0 ? 0 : 1);
};

const runTee: CommandHandler = async (shell, args, input) => {
  const options = new Options('tee', args, { known: 'a i p', long: { append: 'a' } }).refuseUnknown();
  const text = readAll(input);
  for (const path of options.operands) await shell.writeFile(path, text, options.has('a'));
  return result(text);
};

export const fileCommands = {
  cat: runCat,
  type: runCat,
  mkdir: runMkdir,
  rm: runRm,
  touch: runTouch,
  cp: runCp,
  mv: runMv,
  ls: runLs,
  basename: runBasename,
  dirname: runDirname,
  tee: runTee,
} satisfies CommandTable;
