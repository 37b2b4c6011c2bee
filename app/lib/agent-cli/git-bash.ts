import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { runCommand } from './cli-command.ts';

const GIT_CHECK_TIMEOUT_MS = 5000;

/** Claude Code runs its commands in Git's Bash on Windows, and in the system's own shell elsewhere. */
export async function isGitBashAvailable(): Promise<boolean> {
  if (process.platform !== 'win32') return true;
  const { CLAUDE_CODE_GIT_BASH_PATH: named, LOCALAPPDATA: localAppData, USERPROFILE: profile } = process.env;
  if (named && existsSync(named)) return true;
  if ((await runCommand('git', ['--version'], { timeoutMs: GIT_CHECK_TIMEOUT_MS })).ok) return true;
  return [
    String.raw`C:\Program Files\Git\bin\bash.exe`,
    String.raw`C:\Program Files (x86)\Git\bin\bash.exe`,
    ...(localAppData ? [join(localAppData, 'Programs', 'Git', 'bin', 'bash.exe')] : []),
    ...(profile ? [join(profile, 'scoop', 'apps', 'git', 'current', 'bin', 'bash.exe')] : []),
  ].some((path) => existsSync(path));
}
