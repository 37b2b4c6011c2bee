import type { CommandHandler, CommandTable, Shell } from '../command.ts';
import { readAll } from '../input.ts';
import { basename, nonFlagArgs, toSlash, trimTrailingSlashes } from '../paths.ts';
import { result } from '../results.ts';
import { joinLines } from '../text.ts';
import { readForRewrite } from './operands.ts';

/** Every argument is a file, also one that begins with a dash. */
const runCat: CommandHandler = async (shell, args, input) => {
  const given = readAll(input);
  if (args.length === 0) return result(given);
  let text = '';
  for (const path of args) {
    await shell.yieldToUI();
    text += path === '-' ? given : await shell.readFile(path);
  }
  return result(text);
};

const runMkdir: CommandHandler = async (shell, args) => {
  const recursive = args.includes('-p');
  for (const path of nonFlagArgs(args)) await shell.mkdir(path, recursive);
  return result();
};

export interface RemovalOptions {
  paths: string[];
  force: boolean;
  recursive: boolean;
}

export function parseRmArgs(args: readonly string[]): RemovalOptions {
  const optionsEnd = args.indexOf('--');
  const options = optionsEnd < 0 ? args : args.slice(0, optionsEnd);
  const letters = options.filter((option) => /^-[^-]/.test(option)).join('');
  return {
    paths: [...nonFlagArgs(options), ...(optionsEnd < 0 ? [] : args.slice(optionsEnd + 1))],
    force: letters.includes('f') || options.includes('--force'),
    recursive: /r/i.test(letters) || options.includes('--recursive'),
  };
}

const runRm: CommandHandler = async (shell, args) => {
  const { paths, force, recursive } = parseRmArgs(args);
  let stderr = '';
  for (const path of paths) {
    const refusal = recursive ? refuseWholeTree(path) : '';
    if (refusal) stderr += refusal;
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
    const { exists } = await shell.stat(path);
    return exists ? `rm: cannot remove '${path}': ${error instanceof Error ? error.message : error}\n` : '';
  }
}

const runTouch: CommandHandler = async (shell, args) => {
  for (const path of nonFlagArgs(args)) await shell.touch(path);
  return result();
};

const runCp: CommandHandler = async (shell, args) => {
  const [source, destination, ...others] = nonFlagArgs(args);
  if (source === undefined || destination === undefined || others.length > 0) {
    return result('', 'cp: expected source and destination\n', 1);
  }
  await shell.writeFile(destination, await readForRewrite(shell, 'cp', source));
  return result();
};

const runMv: CommandHandler = async (shell, args) => {
  const [source, destination, ...others] = nonFlagArgs(args);
  if (source === undefined || destination === undefined || others.length > 0) {
    return result('', 'mv: expected source and destination\n', 1);
  }
  await shell.rename(source, destination);
  return result();
};

const runLs: CommandHandler = async (shell, args) => {
  const named = nonFlagArgs(args);
  const paths = named.length === 0 ? ['.'] : named;
  let stdout = '';
  let stderr = '';
  for (const [position, path] of paths.entries()) {
    await shell.yieldToUI();
    const found = await shell.stat(path);
    if (!found.exists) {
      stderr += `ls: cannot access '${path}': No such file or directory\n`;
      continue;
    }
    if (paths.length > 1) stdout += `${position > 0 ? '\n' : ''}${path}:\n`;
    const names = found.isDirectory
      ? (await shell.listDir(path)).map((entry) => entry.name)
      : [basename(path)];
    stdout += joinLines(names);
  }
  return result(stdout, stderr, stderr ? 2 : 0);
};

const runBasename: CommandHandler = (_shell, [path, suffix = '']) => {
  if (path === undefined) return result('', '', 1);
  const base = basename(path);
  return result(`${base.endsWith(suffix) ? base.slice(0, base.length - suffix.length) : base}\n`);
};

const runDirname: CommandHandler = (_shell, [path]) =>
  path === undefined ? result('', '', 1) : result(`${parentOf(toSlash(path))}\n`);

function parentOf(path: string): string {
  const trimmed = trimTrailingSlashes(path);
  if (trimmed === '') return path === '' ? '.' : '/';
  const slash = trimmed.lastIndexOf('/');
  if (slash < 0) return '.';
  return trimmed.slice(0, slash) || '/';
}

const runTee: CommandHandler = async (shell, args, input) => {
  const append = args.includes('-a') || args.includes('--append');
  const text = readAll(input);
  for (const path of nonFlagArgs(args)) await shell.writeFile(path, text, append);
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
