import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import * as claudeManager from './claude-manager.ts';
import * as codexManager from './codex-manager.ts';
import { openClaudeLoginTerminal, openCodexLoginTerminal } from './login-terminals.ts';

/** Stand-ins for the system's terminal commands, which are found nowhere else. */
let commands: string;
let claude: string;
let codex: string;

beforeEach(() => {
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  commands = newFolder();
  vi.stubEnv('PATH', commands);
  // As on macOS, with its blank, and worse.
  const userDataPath = join(newFolder(), "Application Support/it's");
  claudeManager.init({ userDataPath, installScriptUrl: 'http://none', fallbackGcsBase: 'http://none' });
  codexManager.init({ userDataPath, githubApi: 'http://none' });
  claude = claudeManager.getClaudeBinaryPath();
  codex = codexManager.getCodexBinaryPath();
  for (const program of [claude, codex]) {
    mkdirSync(dirname(program), { recursive: true });
    layCommand(program, `echo "in the terminal: $*" > "${program}.ran"`);
  }
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

function layCommand(path: string, script: string): void {
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

function pretendToBe(platform: NodeJS.Platform): void {
  vi.stubGlobal('process', Object.create(process, { platform: { value: platform } }));
}

async function expectLogins(): Promise<void> {
  expect(await openClaudeLoginTerminal()).toEqual({ success: true });
  expect(await openCodexLoginTerminal()).toEqual({ success: true });
  await vi.waitFor(() => {
    expect(readFileSync(`${claude}.ran`, 'utf8')).toBe('in the terminal: /login\n');
    expect(readFileSync(`${codex}.ran`, 'utf8')).toBe('in the terminal: \n');
  });
}

test.each([
  ['takes its command apart', 'eval "$2"'],
  ['looks for a program of that name', '"$2"'],
])('on Linux the first terminal that exists runs the login, also one that %s', async (_, run) => {
  vi.stubEnv('TMPDIR', newFolder());
  const error = 'No supported terminal found on this system.';
  expect(await openClaudeLoginTerminal()).toEqual({ success: false, error });
  layCommand(join(commands, 'xterm'), 'exit 1');
  layCommand(join(commands, 'gnome-terminal'), `[ "$#$1" = 2-e ] && ${run}`);
  await expectLogins();
});

test('on macOS the Terminal application runs the login', async () => {
  pretendToBe('darwin');
  expect(await openCodexLoginTerminal()).toEqual({
    success: false,
    error: `Failed to open terminal (spawn open ENOENT). Try running "${codex}" manually.`,
  });
  layCommand(join(commands, 'open'), '[ "$1$2" = -aTerminal ] && "$3"');
  await expectLogins();
});

test('on Windows the next way is tried when one fails', async () => {
  pretendToBe('win32');
  vi.stubEnv('ComSpec', join(commands, 'interpreter'));
  layCommand(join(commands, 'interpreter'), 'echo "$*" >> "$0.log"');
  layCommand(`${claude}.exe`, '');
  expect(await openClaudeLoginTerminal()).toEqual({ success: true });
  expect(readFileSync(join(commands, 'interpreter.log'), 'utf8')).toBe(
    `/d /s /c "start "" "${claude}.exe" /login"\n`,
  );
  expect(vi.mocked(console.error).mock.calls).toEqual([
    ['[LOGIN] shell=true launch failed:', expect.stringMatching(/./)],
  ]);
});

test('a CLI that is not installed opens nothing', async () => {
  claudeManager.init({ userDataPath: newFolder(), installScriptUrl: '', fallbackGcsBase: '' });
  expect(await openClaudeLoginTerminal()).toEqual({ success: false, error: 'Claude CLI not installed' });
});
