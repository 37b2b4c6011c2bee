/**
 * Small programs in place of both agent CLIs: they answer for their version and their sign-in, and nothing else. The helper
 * plays the agent itself. A file `signed-out` beside a program makes it one that nobody has signed in to.
 */
import { chmod, mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { exists, replaceFile } from './files.ts';

export const CLAUDE_VERSION = '2.1.44';
export const CODEX_VERSION = 'rust-v0.94.0';

export type Cli = 'claude' | 'codex';

const SIGNED_OUT_TEST = `if [ -e "$(dirname "$0")/signed-out" ]; then`;

export const CLAUDE_STUB = `#!/bin/sh
# Stand-in for development: answers what the application asks of the CLI.
if [ "$1" = "--version" ]; then
  echo "${CLAUDE_VERSION} (Claude Code)"
  exit 0
fi
${SIGNED_OUT_TEST}
  echo "Not logged in · Please run /login" >&2
  exit 1
fi
echo "OK"
`;

export const CODEX_STUB = `#!/bin/sh
# Stand-in for development: answers what the application asks of the CLI.
if [ "$1" = "--version" ]; then
  echo "codex-cli ${CODEX_VERSION.replace('rust-v', '')}"
  exit 0
fi
${SIGNED_OUT_TEST}
  echo "Not logged in" >&2
  exit 1
fi
echo "Logged in using ChatGPT"
`;

export const CODE_MODE_HOST_STUB = `#!/bin/sh
# Stand-in for development: the helper plays the agent itself.
exit 0
`;

/** Names of the release files for this machine: the CLI first, its code-mode host second. */
export function codexAssets(platform = process.platform, arch = process.arch): [string, string] {
  const processor = arch === 'arm64' ? 'aarch64' : 'x86_64';
  const systems: Partial<Record<NodeJS.Platform, string>> = {
    win32: 'pc-windows-msvc.exe',
    darwin: 'apple-darwin.tar.gz',
  };
  const target = `${processor}-${systems[platform] ?? 'unknown-linux-musl.tar.gz'}`;
  return [`codex-${target}`, `codex-code-mode-host-${target}`];
}

async function layProgram(path: string, script: string): Promise<void> {
  await replaceFile(path, script, 0o755);
  await chmod(path, 0o755);
}

export function isInstalled(userData: string, cli: Cli): Promise<boolean> {
  return exists(join(userData, cli, cli));
}

/** As an install leaves it: the version record last, when the programs are in place. */
export async function installStub(userData: string, cli: Cli): Promise<string> {
  const folder = join(userData, cli);
  const downloadedAt = new Date().toISOString();
  if (cli === 'claude') {
    await layProgram(join(folder, 'claude'), CLAUDE_STUB);
    await replaceFile(
      join(folder, 'version.json'),
      JSON.stringify({ version: CLAUDE_VERSION, downloadedAt }),
    );
    return CLAUDE_VERSION;
  }
  const runtimeAssets = codexAssets();
  await layProgram(join(folder, 'codex-code-mode-host'), CODE_MODE_HOST_STUB);
  await layProgram(join(folder, 'codex'), CODEX_STUB);
  const record = { version: CODEX_VERSION, asset: runtimeAssets[0], downloadedAt, runtimeAssets };
  await replaceFile(join(folder, 'version.json'), JSON.stringify(record));
  return CODEX_VERSION;
}

export async function isSignedIn(userData: string, cli: Cli): Promise<boolean> {
  return (await isInstalled(userData, cli)) && !(await exists(join(userData, cli, 'signed-out')));
}

export async function setSignedIn(userData: string, cli: Cli, signedIn: boolean): Promise<void> {
  const mark = join(userData, cli, 'signed-out');
  if (signedIn) return rm(mark, { force: true });
  await mkdir(join(userData, cli), { recursive: true });
  await writeFile(mark, '');
}
