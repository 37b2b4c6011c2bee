import type { SecretsApi } from './hub/link.ts';
import { shellBridge } from './platform.ts';
import { getRaw, KEYS, remove } from './storage.ts';

/**
 * Reads every secret once, so that the hub has the account key at hand while it is built, and writes through.
 * Without a host, or without protected storage on the machine, secrets last for this run.
 */
export async function openSecrets(): Promise<SecretsApi> {
  const bridge = shellBridge();
  const snapshot = await bridge?.readSecrets?.();
  const secrets = new Map(Object.entries(snapshot?.secrets ?? {}));

  function report(name: string, error: unknown): void {
    console.error(`[SECRETS] Could not store ${name}:`, error);
  }

  const api: SecretsApi = {
    persistent: snapshot?.persistent ?? false,
    get: (name) => secrets.get(name) ?? '',
    set(name, value) {
      if ((secrets.get(name) ?? '') === value) return;
      if (value) secrets.set(name, value);
      else secrets.delete(name);
      const written = value ? bridge?.writeSecret?.(name, value) : bridge?.deleteSecret?.(name);
      written?.then(
        (result) => {
          if (!result.success) report(name, result.error);
        },
        (error: unknown) => report(name, error),
      );
    },
  };
  adoptPlainAccountKey(api);
  return api;
}

/** Earlier versions kept the account key in plain local storage, where it doesn't stay. */
function adoptPlainAccountKey(secrets: SecretsApi): void {
  const plain = getRaw(KEYS.apiKey)?.trim();
  if (plain && !secrets.get('account-key')) secrets.set('account-key', plain);
  remove(KEYS.apiKey);
}
