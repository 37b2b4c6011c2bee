/** The MCP servers that the user gives the agent: which records count, and how the helper is told of them. */
import { askAgain } from '../../core/ask-again.ts';
import type { SetupResult } from '../../core/contracts/setup.ts';
import { asRecord, readList, readTrimmedText } from '../../core/outside-values.ts';
import type { McpServer, ObsidianMcpServer, SetMcpServersFrame } from '../../protocol/frames.ts';

export const OBSIDIAN_PRESET = 'obsidian';
export const MAX_SERVERS = 20;
const OBSIDIAN_VAULTS_PATH = '/setup/obsidian/vaults';
const MAX_NAME_LENGTH = 32;

/** The helper's own servers. */
export const RESERVED_NAMES: ReadonlySet<string> = new Set(['quorvex', 'quorvex_harness', 'codex_apps']);

const HTTP_TYPES: ReadonlySet<string> = new Set([
  'http',
  'streamable-http',
  'streamable_http',
  'sse',
  'remote',
]);

type Fields = Readonly<Record<string, unknown>>;

export function normalizeServerName(name: unknown): string {
  return String(name ?? '')
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, MAX_NAME_LENGTH)
    .replace(/_$/, '');
}

/** Environment entries and headers. A line break or "=" in a key would start another entry. */
function textMap(value: unknown): Record<string, string> | undefined {
  const entries = Object.entries(asRecord(value))
    .filter(([, text]) => text !== null && text !== undefined)
    .map(([key, text]) => [key.trim(), String(text)] as const)
    .filter(([key]) => key && !/[\r\n=]/.test(key));
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

function isHttp(fields: Fields): boolean {
  const type = readTrimmedText(fields.type).toLowerCase();
  return HTTP_TYPES.has(type) || (!type && Boolean(fields.url) && !fields.command);
}

export const isVault = (server: McpServer): server is ObsidianMcpServer => 'preset' in server;

/** Null for a record that can't be used. */
export function normalizeMcpServer(value: unknown): McpServer | null {
  const server = readMcpServer(value);
  return server && !RESERVED_NAMES.has(server.name) ? server : null;
}

/** Lets a reserved name pass, so that the editor can refuse it in words. */
export function readMcpServer(value: unknown): McpServer | null {
  const fields = asRecord(value);
  const isObsidian = readTrimmedText(fields.preset).toLowerCase() === OBSIDIAN_PRESET;
  const name = normalizeServerName(fields.name) || (isObsidian ? OBSIDIAN_PRESET : '');
  if (!name) return null;
  const enabled = fields.enabled !== false;

  if (isObsidian) {
    const vaultPath = readTrimmedText(fields.vault_path);
    if (!vaultPath) return null;
    const readOnly = fields.read_only === true;
    return { name, enabled, preset: OBSIDIAN_PRESET, vault_path: vaultPath, read_only: readOnly };
  }
  if (isHttp(fields)) {
    const url = readTrimmedText(fields.url);
    if (!/^https?:\/\//i.test(url)) return null;
    const headers = textMap(fields.headers);
    return { name, enabled, type: 'http', url, ...(headers && { headers }) };
  }
  const command = readTrimmedText(fields.command);
  if (!command) return null;
  const env = textMap(fields.env);
  return {
    name,
    enabled,
    type: 'stdio',
    command,
    args: readList(fields.args).map(String),
    ...(env && { env }),
  };
}

/** The first record with a name wins. */
export function normalizeMcpServers(value: unknown): McpServer[] {
  const byName = new Map<string, McpServer>();
  for (const item of readList(value)) {
    const server = normalizeMcpServer(item);
    if (server && !byName.has(server.name)) byName.set(server.name, server);
    if (byName.size === MAX_SERVERS) break;
  }
  return [...byName.values()];
}

export function mcpServersMessage(servers: readonly McpServer[]): SetMcpServersFrame {
  return { type: 'set_mcp_servers', mcp_servers: normalizeMcpServers(servers) };
}

type GetSetup = (path: string) => Promise<SetupResult>;

/** Asks for the vaults by a route that came with MCP support. Null when the helper can't be asked at all. */
export function askForVaults(getHelperSetup: GetSetup): Promise<SetupResult | null> {
  return askAgain(async () => {
    try {
      const reply = await getHelperSetup(OBSIDIAN_VAULTS_PATH);
      return Number(reply.httpStatus) >= 500 ? null : reply;
    } catch {
      return null;
    }
  });
}

/** An older helper would run an unknown frame as a turn. */
export async function helperSupportsMcpServers(getHelperSetup: GetSetup): Promise<boolean> {
  return (await askForVaults(getHelperSetup))?.success === true;
}
