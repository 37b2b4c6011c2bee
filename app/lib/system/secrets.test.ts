import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { createTestPlatform } from '../testing/test-platform.ts';
import { deleteSecret, init, readHostSecret, readSecrets, writeHostSecret, writeSecret } from './secrets.ts';

let userDataPath: string;

/** A new run of the application on the same files. */
function restart(safeStorage = createTestPlatform(userDataPath).safeStorage) {
  init({ userDataPath, safeStorage, ready: Promise.resolve() });
}

/** The account keys in the files of the folder. */
function allStored(): string[] {
  const { decryptString } = createTestPlatform(userDataPath).safeStorage;
  const texts = readdirSync(userDataPath).map((name) =>
    decryptString(readFileSync(join(userDataPath, name))),
  );
  return [...new Set(texts.map((text) => JSON.parse(text).quorvex_api_key))].sort();
}

beforeEach(() => {
  userDataPath = newFolder();
  restart();
});

test('secrets outlast the run, encrypted and for their owner only', async () => {
  await Promise.all([
    writeSecret('quorvex_api_key', 'qvx_secret'),
    writeSecret('mcp:files', 'token'),
    deleteSecret('mcp:files'),
  ]);
  restart();
  expect(await readSecrets()).toEqual({ persistent: true, secrets: { quorvex_api_key: 'qvx_secret' } });

  const [file = ''] = readdirSync(userDataPath);
  expect(readFileSync(join(userDataPath, file), 'latin1')).not.toContain('qvx_secret');
  expect(statSync(join(userDataPath, file)).mode & 0o777).toBe(0o600);
});

test('without protected storage they last for the run and touch no disk', async () => {
  const { safeStorage } = createTestPlatform(userDataPath);
  restart({ ...safeStorage, isEncryptionAvailable: () => false });
  expect(await writeSecret('quorvex_api_key', 'qvx_secret')).toEqual({ success: true });
  expect(await readSecrets()).toEqual({ persistent: false, secrets: { quorvex_api_key: 'qvx_secret' } });
  expect(readdirSync(userDataPath)).toEqual([]);
});

test('a file that this login cannot decrypt is kept beside the new one', async () => {
  await writeSecret('quorvex_api_key', 'old');
  const { safeStorage } = createTestPlatform(userDataPath);
  const stranger = {
    ...safeStorage,
    decryptString(): string {
      throw new Error('Error while decrypting the ciphertext');
    },
  };
  restart(stranger);
  expect(await readSecrets()).toEqual({ persistent: true, secrets: {} });
  await writeSecret('quorvex_api_key', 'new');
  restart(stranger);
  await writeSecret('quorvex_api_key', 'newer');
  expect(allStored()).toEqual(['new', 'newer', 'old']);
  restart();
  expect((await readSecrets()).secrets).toEqual({ quorvex_api_key: 'newer' });
});

test.each([
  ['is locked', { isEncryptionAvailable: () => false }],
  [
    'fails once',
    {
      decryptString(): string {
        throw new Error('The keychain does not answer');
      },
    },
  ],
])('what is stored counts again when a keychain that %s opens later in the run', async (_name, fault) => {
  await writeSecret('quorvex_api_key', 'old');
  await writeSecret('project-key:1', 'kept');
  const working = createTestPlatform(userDataPath).safeStorage;
  const safeStorage = { ...working, ...fault };
  restart(safeStorage);
  expect((await readSecrets()).secrets).toEqual({});
  Object.assign(safeStorage, working);
  expect(await writeSecret('quorvex_api_key', 'new')).toEqual({ success: true });
  restart();
  expect((await readSecrets()).secrets).toEqual({ quorvex_api_key: 'new', 'project-key:1': 'kept' });
});

test('what was changed while the keychain was locked holds over what it had stored', async () => {
  await writeSecret('quorvex_api_key', 'signed out of');
  await writeSecret('mcp:files', 'old');
  const safeStorage = { ...createTestPlatform(userDataPath).safeStorage, isEncryptionAvailable: () => false };
  restart(safeStorage);
  await deleteSecret('quorvex_api_key');
  await writeSecret('mcp:files', 'new');
  safeStorage.isEncryptionAvailable = () => true;
  await writeSecret('mcp:notes', 'token');
  restart();
  expect((await readSecrets()).secrets).toEqual({ 'mcp:files': 'new', 'mcp:notes': 'token' });
});

test("the page can't see, change or delete a secret of the host", async () => {
  await writeHostSecret('host:key', 'mine');
  const attempts = [writeSecret('host:key', 'theirs'), deleteSecret('host:key'), deleteSecret(['host:key'])];
  for (const attempt of attempts) expect(await attempt).toMatchObject({ success: false });
  expect((await readSecrets()).secrets).toEqual({});
  expect(await readHostSecret('host:key')).toBe('mine');
});

test('a request that comes before the platform is ready finds what is stored', async () => {
  await writeSecret('quorvex_api_key', 'kept');
  const { safeStorage } = createTestPlatform(userDataPath);
  let isReady = false;
  const ready = new Promise<void>((resolve) => setTimeout(resolve, 20)).then(() => {
    isReady = true;
  });
  init({ userDataPath, safeStorage: { ...safeStorage, isEncryptionAvailable: () => isReady }, ready });
  await writeSecret('mcp:files', 'early');
  expect(await readSecrets()).toEqual({
    persistent: true,
    secrets: { quorvex_api_key: 'kept', 'mcp:files': 'early' },
  });
});

test('a secret that could not be stored is reported', async () => {
  const { safeStorage } = createTestPlatform(userDataPath);
  const refusing = {
    ...safeStorage,
    encryptString(): Buffer {
      throw new Error('The keychain is locked');
    },
  };
  restart(refusing);
  expect(await writeSecret('quorvex_api_key', 'x')).toEqual({
    success: false,
    error: 'The keychain is locked',
  });
});
