import { afterEach, expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { createTestPlatform } from '../testing/test-platform.ts';
import { guardConsole } from './log-guard.ts';
import { init, writeSecret } from './secrets.ts';

afterEach(() => vi.restoreAllMocks());

test('whatever is stored as a secret stands in no output, also in a later run', async () => {
  const userDataPath = newFolder();
  const { safeStorage } = createTestPlatform(userDataPath);
  init({ userDataPath, safeStorage, ready: Promise.resolve() });
  const credentials = {
    env: { NOTION_TOKEN: 'ntn_secret', PORT: '80' },
    headers: { Authorization: 'Basic dXNlcjpwYXNz' },
    url: 'https://mcp.example/tools?apiKey=in_the_address_1',
    args: ['mcp-remote', '--header', 'Authorization: Bearer in-an-argument-2', '--port=8080'],
  };
  await writeSecret('project-key:a', 'free-form');
  await writeSecret('project-key:b', 'one of few words');
  await writeSecret('mcp:notion', JSON.stringify(credentials));

  vi.resetModules();
  const later = { ...(await import('./secrets.ts')), ...(await import('./log-guard.ts')) };
  later.init({ userDataPath, safeStorage, ready: Promise.resolve() });
  await later.readSecrets();

  for (const guard of [guardConsole, later.guardConsole]) {
    const output = vi.spyOn(console, 'error').mockReturnValue();
    guard();
    console.error(
      '[Helper Error] %s',
      'NOTION_TOKEN=ntn_secret PORT=80',
      { key: 'free-form' },
      'dXNlcjpwYXNz',
      'one of few words',
      'mcp-remote https://mcp.example/?apiKey=in_the_address_1 in-an-argument-2',
    );
    expect(output).toHaveBeenCalledWith(
      "[Helper Error] NOTION_TOKEN=[redacted] PORT=80 { key: '[redacted]' } [redacted] [redacted] mcp-remote https://mcp.example/?apiKey=[redacted] [redacted]",
    );
  }
});
