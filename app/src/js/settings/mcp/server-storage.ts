/**
 * The list lies in local storage, the values of `env` and `headers` in protected storage. With an older host the page from
 * the app origin and its shipped copy have a list each but the same secrets, so a record names its secret by a random id:
 * no list can reach the other's.
 */
import type { SecretsApi } from '../../core/contracts/link.ts';
import { isRecord, readList, readRecord, readText } from '../../core/outside-values.ts';
import { randomId } from '../../core/random-id.ts';
import { getJSON, getRaw, KEYS, setJSON } from '../../core/storage.ts';
import type { McpServer } from '../../protocol/frames.ts';
import { normalizeMcpServers } from './mcp-servers-settings.ts';

/** Set in packaged builds only. */
declare const __QUORVEX_UI_BUILD__: string | undefined;

const SECRET_PREFIX = 'mcp:';

type StoredRecord = Readonly<Record<string, unknown>>;

function storedRecords(): StoredRecord[] {
  return readList(getJSON(KEYS.mcpServers, null)).filter(isRecord);
}

/** Empty for a record without credentials, and for one that an older build stored with them in the clear. */
function secretOf(record: StoredRecord | undefined): string {
  const name = readText(record?.secret);
  return name.startsWith(SECRET_PREFIX) ? name : '';
}

function credentialsOf(server: McpServer): string {
  const { env, headers }: StoredRecord = { ...server };
  return JSON.stringify({ env, headers });
}

const newSecretName = () => `${SECRET_PREFIX}${randomId(20)}`;

export function loadMcpServers(secrets: SecretsApi): McpServer[] {
  return normalizeMcpServers(
    storedRecords().map((record) => ({ ...record, ...readRecord(secrets.get(secretOf(record))) })),
  );
}

/** Gives the list as stored. Throws, with nothing changed, when local storage refuses it. */
export function saveMcpServers(list: readonly McpServer[], secrets: SecretsApi): McpServer[] {
  const servers = normalizeMcpServers(list);
  const before = storedRecords();
  const inTheClear = normalizeMcpServers(before);
  const credentials = new Map<string, string>();
  const records = servers.map((server): StoredRecord => {
    const { env, headers, ...record }: StoredRecord = { ...server };
    const held = secretOf(before.find(({ name }) => name === server.name));
    if (env || headers) {
      const isStoredInTheClear = inTheClear.some(
        (old) => old.name === server.name && credentialsOf(old) === credentialsOf(server),
      );
      // Credentials in the clear go once protected storage has them, and no others are stored so.
      if (isStoredInTheClear && !secrets.persistent) return { ...server };
      const secret = held || newSecretName();
      credentials.set(secret, credentialsOf(server));
      return { ...record, secret };
    }
    // Credentials that can't be read in this run (a locked keyring) weren't removed by the user.
    return held && !secrets.get(held) ? { ...record, secret: held } : record;
  });
  setJSON(KEYS.mcpServers, records);

  for (const [secret, value] of credentials) secrets.set(secret, value);
  for (const secret of before.map(secretOf)) {
    if (secret && !credentials.has(secret)) secrets.set(secret, '');
  }
  return servers;
}

/** False on a shipped copy that stands in for the page and never got a list: its empty one would clear the helper's. */
export function knowsMcpServers(): boolean {
  const isStandIn = typeof __QUORVEX_UI_BUILD__ === 'string' && location.protocol === 'file:';
  return !isStandIn || getRaw(KEYS.mcpServers) !== null;
}
