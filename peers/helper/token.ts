import { randomBytes } from 'node:crypto';
import { chmod, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '../shared/files.ts';

const TOKEN = /^[0-9a-f]{64}$/i;

/** The token that the page reads from the user-data folder, once: so a valid one outlives a restart of the helper. */
export async function ensureToken(userData: string): Promise<string> {
  const path = join(userData, 'local-api-token-v1');
  const present = (await readFile(path, 'utf8').catch(() => '')).trim();
  if (TOKEN.test(present)) {
    await chmod(path, 0o600);
    return present;
  }
  const token = randomBytes(32).toString('hex');
  await replaceFile(path, token, 0o600);
  return token;
}
