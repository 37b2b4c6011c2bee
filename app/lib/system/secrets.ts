/**
 * The user's secrets: one file, encrypted whole by the system's protected storage and readable by its owner only.
 * A machine without such storage keeps them in memory for the run, and the page tells the user so.
 */
import { join } from 'node:path';
import type { HostSafeStorage } from '../../platform/host-platform.ts';
import type { Result, SecretsSnapshot } from '../../src/js/core/bridge.ts';
import { errorMessage } from '../../src/js/core/errors.ts';
import { inOrder } from './in-order.ts';
import { KeptFile } from './kept-file.ts';
import { keepOutOfLogs } from './log-guard.ts';

/** Secrets with names that begin so are the host's own: the page neither sees nor changes them. */
const HOST_PREFIX = 'host:';
type HostName = `${typeof HOST_PREFIX}${string}`;
type Change = (secrets: Map<string, string>) => void;

let safeStorage: HostSafeStorage;
let secretsPath = '';
let file: KeptFile;
let storageReady: Promise<void>;
/** Read once, at the first request. */
let loading: Promise<Map<string, string>> | null = null;
/** Whatever file there is could not be read or decrypted in this run. */
let leftUnopened = false;
/** Changes that were made while there was no protected storage to keep them. */
let changesInMemory: Change[] = [];

/** Before the platform is `ready`, its storage claims to be missing; whoever asks earlier waits. */
export function init(options: {
  userDataPath: string;
  safeStorage: HostSafeStorage;
  ready: Promise<void>;
}): void {
  ({ safeStorage, ready: storageReady } = options);
  secretsPath = join(options.userDataPath, 'quorvex-secrets.bin');
  file = new KeptFile(secretsPath, (content) => safeStorage.decryptString(content));
  loading = null;
  leftUnopened = false;
  changesInMemory = [];
}

/** Null when there may be a file that can't be decrypted now. Rejects while another program holds the file. */
async function openStored(): Promise<Map<string, string> | null> {
  if (!safeStorage.isEncryptionAvailable()) return null;
  const stored = await file.read();
  if (file.isUnopened) return null;
  const secrets = Object.entries(stored ?? {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  for (const [, secret] of secrets) keepOutOfLogs(secret);
  return new Map(secrets);
}

async function load(): Promise<Map<string, string>> {
  await storageReady;
  const stored = await openStored().catch((error: unknown) => {
    console.error('[SECRETS] Failed to read the stored secrets:', errorMessage(error));
    return null;
  });
  leftUnopened = stored === null;
  return stored ?? new Map();
}

/** A locked keychain may open later in the run. What it holds then counts again, with this run's changes on top. */
async function loadForChange(): Promise<Map<string, string>> {
  const known = await loadOnce();
  const stored = leftUnopened ? await openStored() : null;
  if (!stored) return known;
  for (const apply of changesInMemory.splice(0)) apply(stored);
  leftUnopened = false;
  loading = Promise.resolve(stored);
  return stored;
}

async function save(secrets: Map<string, string>): Promise<void> {
  const encrypted = safeStorage.encryptString(JSON.stringify(Object.fromEntries(secrets)));
  await file.write(encrypted);
  leftUnopened = false;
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

export async function readHostSecret(name: HostName): Promise<string | undefined> {
  return (await inOrder(secretsPath, loadOnce)).get(name);
}

/** Makes the change last before it counts, so a failed one is not reported as done. */
function change(apply: Change): Promise<Result> {
  return inOrder(secretsPath, async () => {
    try {
      const secrets = new Map(await loadForChange());
      apply(secrets);
      if (safeStorage.isEncryptionAvailable()) await save(secrets);
      else changesInMemory.push(apply);
      loading = Promise.resolve(secrets);
      return { success: true };
    } catch (error) {
      console.error('[SECRETS] Failed to store the secrets:', errorMessage(error));
      return { success: false, error: errorMessage(error) };
    }
  });
}

export function writeHostSecret(name: HostName, value: string): Promise<Result> {
  keepOutOfLogs(value);
  return change((secrets) => secrets.set(name, value));
}

async function changeForPage(name: unknown, value: string | null): Promise<Result> {
  if (typeof name !== 'string') return { success: false, error: 'A secret needs a name' };
  if (name.startsWith(HOST_PREFIX)) return { success: false, error: 'This secret belongs to the host' };
  return change((secrets) => (value === null ? secrets.delete(name) : secrets.set(name, value)));
}

export async function writeSecret(name: unknown, value: unknown): Promise<Result> {
  if (typeof value !== 'string') return { success: false, error: 'A secret needs a text' };
  keepOutOfLogs(value);
  return changeForPage(name, value);
}

export function deleteSecret(name: unknown): Promise<Result> {
  return changeForPage(name, null);
}
