/** What the MCP page asks the helper. Neither request rejects. */
import type { SetupResult } from '../../core/contracts/setup.ts';
import { errorMessageOr } from '../../core/errors.ts';
import { isRecord, readList, readText, readTrimmedText } from '../../core/outside-values.ts';
import { counted, lastNameOf } from '../../core/text.ts';
import type { McpServer } from '../../protocol/frames.ts';
import { askForVaults } from './mcp-servers-settings.ts';

/** The first start of a server may download it. */
const TEST_TIMEOUT_MS = 60_000;
const NO_ANSWER = `The server gave no answer within ${TEST_TIMEOUT_MS / 1000} seconds.`;

export interface HelperSetup {
  getSetup(path: string): Promise<SetupResult>;
  postSetup(path: string, body: object, options: { signal: AbortSignal }): Promise<SetupResult>;
}

export interface Vault {
  name: string;
  path: string;
}

export interface VaultLookUp {
  /** False for a helper that is older than MCP connections, or out of reach. */
  helperSupported: boolean;
  installed: boolean;
  vaults: Vault[];
}

export type TestStatus = 'testing' | { ok: boolean; tools: string[]; error: string };

export function describeStatus(status: TestStatus): string {
  if (status === 'testing') return 'Checking…';
  return status.ok ? counted(status.tools.length, 'tool', 'tools') : 'Not working';
}

export async function lookUpVaults(helper: HelperSetup): Promise<VaultLookUp> {
  const reply = await askForVaults((path) => helper.getSetup(path));
  const vaults = readList(reply?.vaults)
    .filter(isRecord)
    .flatMap((vault) => {
      const path = readTrimmedText(vault.path);
      return path && vault.exists !== false ? [{ name: readText(vault.name) || lastNameOf(path), path }] : [];
    });
  return { helperSupported: reply?.success === true, installed: reply?.installed === true, vaults };
}

export async function testServer(
  helper: HelperSetup,
  server: McpServer,
  cancelled: AbortSignal,
): Promise<TestStatus> {
  const limit = AbortSignal.timeout(TEST_TIMEOUT_MS);
  try {
    const signal = AbortSignal.any([cancelled, limit]);
    const { ok, tools, error } = await helper.postSetup('/setup/mcp/test', { server }, { signal });
    return { ok: ok === true, tools: readList(tools).map(String), error: readText(error) };
  } catch (error) {
    return { ok: false, tools: [], error: limit.aborted ? NO_ANSWER : errorMessageOr(error, '') };
  }
}
