/** Opens a terminal window in which a managed CLI's own login runs. What the user does there is not watched. */
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Result } from '../../src/js/core/bridge.ts';
import { errorMessage } from '../../src/js/core/errors.ts';
import { replaceFile } from '../system/replace-file.ts';
import { getClaudeBinaryPath } from './claude-manager.ts';
import { getCodexBinaryPath } from './codex-manager.ts';

interface Login {
  path: string;
  argument: '/login' | '';
  /** What the answers and the log call it. */
  cliName: string;
  logPrefix: string;
  failureLog: string;
}

export function openClaudeLoginTerminal(): Promise<Result> {
  return openLoginTerminal({
    path: getClaudeBinaryPath(),
    argument: '/login',
    cliName: 'Claude CLI',
    logPrefix: '[LOGIN]',
    failureLog: 'Failed to spawn login terminal:',
  });
}

export function openCodexLoginTerminal(): Promise<Result> {
  return openLoginTerminal({
    path: getCodexBinaryPath(),
    argument: '',
    cliName: 'Codex CLI',
    logPrefix: '[CODEX LOGIN]',
    failureLog: 'Failed to spawn Codex login terminal:',
  });
}

async function openLoginTerminal(login: Login): Promise<Result> {
  if (!existsSync(login.path)) return { success: false, error: `${login.cliName} not installed` };
  try {
    if (process.platform === 'win32') await openOnWindows(login);
    else if (process.platform === 'darwin') await openOnMac(login);
    else if (!(await openOnLinux(login))) {
      return { success: false, error: 'No supported terminal found on this system.' };
    }
    return { success: true };
  } catch (error) {
    const reason = errorMessage(error) || 'unknown error';
    console.error(login.failureLog, reason);
    const byHand = withArgument(`"${login.path}"`, login);
    return { success: false, error: `Failed to open terminal (${reason}). Try running ${byHand} manually.` };
  }
}

function withArgument(program: string, { argument }: Login): string {
  return argument ? `${program} ${argument}` : program;
}

async function openOnWindows(login: Login): Promise<void> {
  const { path, argument, logPrefix } = login;
  const options: SpawnOptions = { cwd: dirname(path), stdio: 'ignore' };
  const line = withArgument(`start "" "${path.replaceAll('"', '""')}"`, login);
  try {
    return await endsWell(spawn(line, { ...options, shell: true }));
  } catch (error) {
    console.error(`${logPrefix} shell=true launch failed:`, errorMessage(error));
  }
  try {
    const interpreter = process.env.ComSpec || String.raw`C:\Windows\System32\cmd.exe`;
    // Verbatim: the interpreter doesn't understand the quotes that Node would put in.
    const asWritten: SpawnOptions = { ...options, windowsVerbatimArguments: true };
    return await endsWell(spawn(interpreter, ['/d', '/s', '/c', `"${line}"`], asWritten));
  } catch (error) {
    console.error(`${logPrefix} cmd.exe launch failed:`, errorMessage(error));
  }
  const command = `Start-Process -FilePath '${path.replaceAll("'", "''")}'`;
  const script = argument ? `${command} -ArgumentList '${argument}'` : command;
  const args = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-Command', script];
  await endsWell(spawn('powershell.exe', args, options));
}

/** The command only opens the window. */
async function endsWell(child: ChildProcess): Promise<void> {
  const [code] = await once(child, 'exit');
  if (code !== 0) throw new Error(`The command ended with status ${code}`);
}

async function openOnMac(login: Login): Promise<void> {
  await starts('open', ['-a', 'Terminal', await withoutArguments(login)]);
}

async function openOnLinux(login: Login): Promise<boolean> {
  const program = await asPlainWord(await withoutArguments(login));
  for (const terminal of ['x-terminal-emulator', 'gnome-terminal', 'xterm']) {
    try {
      await starts(terminal, ['-e', program]);
      return true;
    } catch {
      // This terminal isn't on the system; the next one may be.
    }
  }
  return false;
}

/** The window lives on without the application. */
async function starts(file: string, args: string[]): Promise<void> {
  const child = spawn(file, args, { detached: true, stdio: 'ignore' });
  await once(child, 'spawn');
  child.unref();
}

/** A program is all that every terminal can be given; where the CLI needs an argument, it is a script. */
async function withoutArguments({ path, argument }: Login): Promise<string> {
  if (!argument) return path;
  const script = join(dirname(path), 'login.command');
  const quoted = `'${path.replaceAll("'", String.raw`'\''`)}'`;
  await replaceFile(script, `#!/bin/sh\nexec ${quoted} ${argument}\n`, 0o755);
  return script;
}

/**
 * Some terminals take the text after `-e` apart like a shell, others look for a program of exactly that name. Without
 * blanks and quotes it is the same to both.
 */
async function asPlainWord(path: string): Promise<string> {
  if (/^[\w./@%+=:,-]+$/.test(path)) return path;
  const link = join(await mkdtemp(join(tmpdir(), 'quorvex-login-')), 'login');
  await symlink(path, link);
  return link;
}
