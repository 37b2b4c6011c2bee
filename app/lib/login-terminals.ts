/** Opens a terminal window in which a managed CLI's own login runs. What the user does there is not watched. */
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Result } from '../src/js/core/bridge.ts';
import { getClaudeBinaryPath } from './claude-manager.ts';
import { getCodexBinaryPath } from './codex-manager.ts';
import { errorMessage } from './errors.ts';
import { replaceFile } from './replace-file.ts';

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

/** The Terminal application runs a program that it is asked to open, but hands it no arguments: a script does. */
async function openOnMac(login: Login): Promise<void> {
  let program = login.path;
  if (login.argument) {
    program = join(dirname(login.path), 'login.command');
    await replaceFile(program, `#!/bin/sh\nexec ${withArgument(quoteForShell(login.path), login)}\n`, 0o755);
  }
  await starts('open', ['-a', 'Terminal', program]);
}

async function openOnLinux(login: Login): Promise<boolean> {
  // One text for program and argument, which terminals take apart like a shell.
  const line = withArgument(quoteForShell(login.path), login);
  for (const terminal of ['x-terminal-emulator', 'gnome-terminal', 'xterm']) {
    try {
      await starts(terminal, ['-e', line]);
      return true;
    } catch {
      // Not on this system; the next one may be.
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

/** Left as it is where it can be, for terminals that look for a program with exactly the given name. */
function quoteForShell(path: string): string {
  return /^[\w./@%+=:,-]+$/.test(path) ? path : `'${path.replaceAll("'", String.raw`'\''`)}'`;
}
