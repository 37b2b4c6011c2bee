/** No key may leave with a report, the user's for MCP servers no more than their own. */
import type { Hub } from '../../core/hub.ts';
import { credentialsOf } from '../../core/mcp-credentials.ts';
import { withoutSecrets } from '../../core/without-secrets.ts';
import { loadMcpServers } from '../../settings/mcp/server-storage.ts';

export function withoutKeys(hub: Pick<Hub, 'apiKey' | 'projects' | 'secrets'>, text: string): string {
  const ownKeys = [hub.apiKey, ...hub.projects.map(({ apiKey }) => apiKey)].map((key) => key?.trim() ?? '');
  return withoutSecrets(text, [...ownKeys, ...loadMcpServers(hub.secrets).flatMap(credentialsOf)]);
}
