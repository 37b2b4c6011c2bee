/**
 * The user's secrets: one file, encrypted whole by the system's protected storage and readable by its owner only.
 * A machine without such storage keeps them in memory for the run, and the page tells the user so.
 */
import { readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostSafeStorage } from '../../platform/host-platform.ts';
import type { Result, SecretsSnapshot } from '../../src/js/core/bridge.ts';
import { errorMessage, isMissingPath } from './errors.ts';
import { inOrder } from './in-order.ts';
import { parsePrivateJson } from './private-json.ts';
import { replaceFile } from './replace-file.ts';

const OWNER_ONLY = 0o600;
/** Secrets with names that begin so are the host's own: the page doesn't get to see them. */
const HOST_PREFIX = 'host:';

let safeStorage: HostSafeStorage;
let secretsPath = '';
let storageReady: Promise<void>;
/** Read once, at the first request. */
let loading: Promise<Map<string, string>> | null = null;
/** The file exists but could not be read or decrypted in this run. */
let leftUnopened = false;

/** Before the platform is `ready`, its storage claims to be missing; whoever asks earlier waits. */
export function init(options: {
  userDataPath: string;
  safeStorage: HostSafeStorage;
  ready: Promise<void>;
}): void {
  ({ safeStorage, ready: storageReady } = options);
  secretsPath = join(options.userDataPath, 'quorvex-secrets.bin');
  loading = null;
  leftUnopened = false;
}

function parseSecrets(text: string): Map<string, string> {
  const entries = Object.entries(Object(parsePrivateJson(text))).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  return new Map(entries);
}

async function load(): Promise<Map<string, string>> {
  await storageReady;
  if (!safeStorage.isEncryptionAvailable()) return new Map();
  try {
    return parseSecrets(safeStorage.decryptString(await readFile(secretsPath)));
  } catch (error) {
    if (isMissingPath(error)) return new Map();
    console.error('[SECRETS] Failed to open the stored secrets:', errorMessage(error));
    leftUnopened = true;
    return new Map();
  }
}

async function save(secrets: Map<string, string>): Promise<void> {
  const encrypted = safeStorage.encryptString(JSON.stringify(Object.fromEntries(secrets)));
  // Another login or a restored backup: what the old key may still open is not destroyed.
  if (leftUnopened) await rename(secretsPath, `${secretsPath}.unopened`);
  leftUnopened = false;
  await replaceFile(secretsPath, encrypted, OWNER_ONLY);
}

function loadOnce(): Promise<Map<string, string>> {
  loading ??= load();
  return loading;
}

export async function readSecrets(): Promise<SecretsSnapshot> {
  const secrets = await inOrder(secretsPath, loadOnce);
  const forPage = [...secrets].filter(([name]) => !name.startsWith(HOST_PREFIX));
  return { persistent: safeStorage.isEncryptionAvailable(), secrets: Object.fromEntries(forPage) };
}

export async function readHostSecret(name: `${typeof HOST_PREFIX}${string}`): Promise<string | undefined> {
  return (await inOrder(secretsPath, loadOnce)).get(name);
}

/** Makes the change last before it counts, so a failed one is not reported as done. */
function change(apply: (secrets: Map<string, string>) => void): Promise<Result> {
  return inOrder(secretsPath, async () => {
    try {
      const secrets = new Map(await loadOnce());
      apply(secrets);
      if (safeStorage.isEncryptionAvailable()) await save(secrets);
      loading = Promise.resolve(secrets);
      return { success: true };
    } catch (error) {
      console.error('[SECRETS] Failed to store the secrets:', errorMessage(error));
      return { success: false, error: errorMessage(error) };
    }
  });
}

export async function writeSecret(name: unknown, value: unknown): Promise<Result> {
  if (typeof name !== 'string' || typeof value !== 'string') {
    return { success: false, error: 'A secret needs a name and a text' };
  }
  return change((secrets) => secrets.set(name, value));
}

export async function deleteSecret(name: unknown): Promise<Result> {
  return change((secrets) => secrets.delete(String(name)));
}
