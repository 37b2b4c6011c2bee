/**
 * Ends helper processes by the executable that they run, whoever started them: side processes of a helper that has
 * died, and helpers that keep the executable from being replaced.
 */
import { execFile, spawnSync } from 'node:child_process';
import { promisify } from 'node:util';

const runFile = promisify(execFile);

interface KillCommand {
  file: string;
  args: string[];
  done: string;
}

/** Windows can't tell a side process from the helper: every process of that name ends. */
const TASKKILL_ARGS = ['/F', '/T', '/IM', 'quorvex-infra.exe'];

function sidecarKill(executable: string): KillCommand {
  if (process.platform === 'win32') {
    return {
      file: 'taskkill',
      args: TASKKILL_ARGS,
      done: 'Killed quorvex-infra MCP sidecars via taskkill',
    };
  }
  const mcp = '(.*[^[:alnum:]_])?mcp([^[:alnum:]_]|$)';
  return {
    file: 'pkill',
    args: ['-f', `^${literal(executable)} ${mcp}`],
    done: 'Killed managed quorvex-infra MCP sidecars',
  };
}

function helperKill(executable: string): KillCommand {
  if (process.platform === 'win32') {
    return {
      file: 'taskkill',
      args: TASKKILL_ARGS,
      done: 'Killed all quorvex-infra.exe processes via taskkill',
    };
  }
  return {
    file: 'pkill',
    args: ['-f', `^${literal(executable)}( |$)`],
    done: 'Killed all managed quorvex-infra processes',
  };
}

/** A path may hold brackets or a plus sign, which mean something else in a pattern. */
function literal(path: string): string {
  return path.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}

export function killManagedMCPSidecars(executable: string): Promise<void> {
  return run(sidecarKill(executable));
}

export function killAllManagedHelperProcesses(executable: string): Promise<void> {
  return run(helperKill(executable));
}

/** For the exit of the host, which can't wait for anything asynchronous. */
export function killManagedMCPSidecarsNow(executable: string): void {
  const { file, args, done } = sidecarKill(executable);
  if (spawnSync(file, args, { stdio: 'ignore', windowsHide: true }).status === 0) console.log(done);
}

async function run({ file, args, done }: KillCommand): Promise<void> {
  try {
    await runFile(file, args, { windowsHide: true });
    console.log(done);
  } catch {
    // The command fails when nothing matches, which is the usual case.
  }
}
