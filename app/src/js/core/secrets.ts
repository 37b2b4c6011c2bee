import type { SecretsApi } from './contracts/link.ts';
import { shellBridge } from './platform.ts';
import { getRaw, KEYS, remove } from './storage.ts';

/** The names under which the account's key and a project's own one lie in protected storage. */
export const ACCOUNT_KEY = 'quorvex_api_key';
export const projectKeyName = (projectId: string): string => `project-key:${projectId}`;

/**
 * Reads every secret once, so that the hub has the account key at hand while it is built, and writes through.
 * Without a host, or without protected storage on the machine, secrets last for this run.
 * `onNotStored` hears of a change that the host could not make last.
 */
export async function openSecrets(onNotStored: () => void): Promise<SecretsApi> {
  const bridge = shellBridge();
  let isReadable = true;
  const snapshot = await bridge?.readSecrets?.().catch((error: unknown) => {
    // Without the secrets the user is signed out, but the chats are there.
    console.error('[SECRETS] Could not read the secrets:', error);
    isReadable = false;
  });
  const persistent = snapshot?.persistent ?? false;
  const secrets = new Map(Object.entries(snapshot?.secrets ?? {}));
  /** Names whose last write failed: saving the same value again must reach the host. */
  const notStored = new Set<string>();

  /** In force at once; true when the host has taken it too. */
  async function keep(name: string, value: string): Promise<boolean> {
    if (value) secrets.set(name, value);
    else secrets.delete(name);
    notStored.delete(name);
    try {
      const result = await (value ? bridge?.writeSecret?.(name, value) : bridge?.deleteSecret?.(name));
      if (result?.success === false) throw new Error(result.error);
      return result !== undefined;
    } catch (error) {
      console.error('[SECRETS] Could not store a secret:', error);
      notStored.add(name);
      return false;
    }
  }

  /** Earlier versions kept the account key in plain local storage, where it stays until protected storage has it. */
  async function adoptPlainAccountKey(): Promise<void> {
    const plainKey = getRaw(KEYS.apiKey)?.trim();
    const hostHasKey = !plainKey || secrets.has(ACCOUNT_KEY) || (await keep(ACCOUNT_KEY, plainKey));
    if (hostHasKey && persistent) remove(KEYS.apiKey);
  }

  // What can't be read may hold a newer key.
  if (isReadable) void adoptPlainAccountKey();
  return {
    persistent,
    get: (name) => secrets.get(name) ?? '',
    set(name, value) {
      if ((secrets.get(name) ?? '') === value && !notStored.has(name)) return;
      // A key that an earlier installation left would bring the earlier account back at the next start.
      if (name === ACCOUNT_KEY) remove(KEYS.apiKey);
      void keep(name, value).then(() => notStored.has(name) && onNotStored());
    },
  };
}
