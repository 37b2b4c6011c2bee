/** The list after a save or a vault connection, or why there is none. */
import type { McpServer } from '../../protocol/frames.ts';
import { isVault, MAX_SERVERS, OBSIDIAN_PRESET, RESERVED_NAMES } from './mcp-servers-settings.ts';
import type { ServersOrError } from './parsers.ts';

function ifRoom(servers: McpServer[]): ServersOrError {
  const excess = servers.length - MAX_SERVERS;
  if (excess <= 0) return { servers };
  return {
    error: `You can have up to ${MAX_SERVERS} MCP connections. Remove ${excess === 1 ? 'one' : excess} to make room.`,
  };
}

/** The incoming ones take the place of the server named `original`, or come last. */
export function withServers(
  list: readonly McpServer[],
  incoming: readonly McpServer[],
  original?: string,
): ServersOrError {
  const taken = new Set([...RESERVED_NAMES, OBSIDIAN_PRESET, ...list.map(({ name }) => name)]);
  if (original) taken.delete(original);
  for (const { name } of incoming) {
    if (taken.has(name)) return { error: `A server named "${name}" already exists. Pick another name.` };
    taken.add(name);
  }
  const place = list.findIndex(({ name }) => name === original);
  return ifRoom(place < 0 ? [...list, ...incoming] : list.toSpliced(place, 1, ...incoming));
}

export function withVault(list: readonly McpServer[], path: string): ServersOrError {
  const previous = list.find(isVault);
  return ifRoom([
    {
      name: OBSIDIAN_PRESET,
      enabled: true,
      preset: OBSIDIAN_PRESET,
      vault_path: path,
      read_only: previous?.read_only ?? false,
    },
    ...list.filter((server) => server !== previous && server.name !== OBSIDIAN_PRESET),
  ]);
}
