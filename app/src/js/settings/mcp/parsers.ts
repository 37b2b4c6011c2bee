/** Between records and what people type or paste: command lines, "KEY=value" lines, JSON from a README. */
import { credentialsOf } from '../../core/mcp-credentials.ts';
import { isRecord, parseJson, readList } from '../../core/outside-values.ts';
import { withoutSecrets } from '../../core/without-secrets.ts';
import type { McpServer } from '../../protocol/frames.ts';
import { isVault, readMcpServer } from './mcp-servers-settings.ts';

export type ServersOrError = { servers: McpServer[] } | { error: string };

export type Separator = '=' | ':';

/** An unclosed quote runs to the end of the line. */
const QUOTED = /"([^"]*)"?|'([^']*)'?/g;
const WORD = /(?:"[^"]*"?|'[^']*'?|[^\s"'])+/g;

/** Without escapes, so that the backslashes of a Windows path stay. */
export function parseCommandLine(line: string): string[] {
  return (line.trim().match(WORD) ?? []).map((word) => word.replace(QUOTED, '$1$2'));
}

/** There are no escapes, so a double quote stands between single ones. */
function quoteWord(word: string): string {
  if (!/^$|[\s"']/.test(word)) return word;
  if (!word.includes('"')) return `"${word}"`;
  if (!word.includes("'")) return `'${word}'`;
  return word.replace(/"+|[^"]+/g, (piece) => (piece.startsWith('"') ? `'${piece}'` : `"${piece}"`));
}

export function formatCommandLine(command: string, args: readonly string[]): string {
  return [command, ...args].map(quoteWord).join(' ');
}

export function parseKeyValueLines(text: string, separator: Separator): Record<string, string> {
  const entries = text.split(/\r?\n/).flatMap((line) => {
    const at = line.indexOf(separator);
    const key = line.slice(0, Math.max(at, 0)).trim();
    return key ? [[key, line.slice(at + 1).trim()] as const] : [];
  });
  return Object.fromEntries(entries);
}

export function formatKeyValueLines(
  map: Readonly<Record<string, string>> | undefined,
  separator: Separator,
): string {
  const between = separator === ':' ? ': ' : separator;
  return Object.entries(map ?? {})
    .map((entry) => entry.join(between))
    .join('\n');
}

function entriesOf(pasted: Record<string, unknown>): [name: unknown, settings: unknown][] {
  const map = pasted.mcpServers || pasted.servers || pasted.mcp;
  if (!map && (pasted.command || pasted.url)) return [[pasted.name || 'server', pasted]];
  return Object.entries(map || pasted);
}

/** Every application that reads such JSON has its own names for the fields. */
function candidateOf(name: unknown, entry: Record<string, unknown>): object {
  const [command, ...args] = readList(entry.command);
  return {
    name,
    enabled: entry.enabled !== false && entry.disabled !== true,
    type: entry.type,
    ...(Array.isArray(entry.command) ? { command, args } : { command: entry.command, args: entry.args }),
    env: entry.env ?? entry.environment,
    url: entry.url ?? entry.serverUrl,
    headers: entry.headers ?? entry.http_headers,
  };
}

export function parseMcpJson(text: string): ServersOrError {
  const notJson = Symbol();
  const pasted = parseJson(text.trim(), notJson);
  if (pasted === notJson) return { error: "That isn't valid JSON." };
  if (!isRecord(pasted)) return { error: 'Paste a JSON object with the server settings.' };
  const servers = entriesOf(pasted)
    .map(([name, entry]) => (isRecord(entry) ? readMcpServer(candidateOf(name, entry)) : null))
    .filter((server) => server !== null);
  return servers.length > 0
    ? { servers }
    : { error: 'No server with a "command" or "url" was found in that JSON.' };
}

/** Never holds environment entries or headers, nor what looks like a key in the address or among the arguments. */
export function describeServer(server: McpServer): string {
  if (isVault(server)) return server.vault_path;
  const line = server.type === 'http' ? server.url : formatCommandLine(server.command, server.args);
  return withoutSecrets(line, credentialsOf(server));
}
