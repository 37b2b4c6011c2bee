/** A browser has no protected storage. Runs that need some, as Windows and macOS always have, give a password for it. */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import type { HostSafeStorage } from '../host-platform.ts';

const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Without a password it is missing or locked. With another one than before, it can't open what was stored. */
export function createKeychain(password: string | undefined): HostSafeStorage {
  function passwordHash(): Buffer {
    if (!password) throw new Error('This machine has no protected storage that the application could use');
    return createHash('sha256').update(password).digest();
  }
  return {
    isEncryptionAvailable: () => Boolean(password),
    encryptString(plainText) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, passwordHash(), nonce);
      const encrypted = Buffer.concat([cipher.update(plainText, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
    },
    decryptString(stored) {
      const encryptedAt = NONCE_BYTES + TAG_BYTES;
      const decipher = createDecipheriv(CIPHER, passwordHash(), stored.subarray(0, NONCE_BYTES));
      decipher.setAuthTag(stored.subarray(NONCE_BYTES, encryptedAt));
      return Buffer.concat([decipher.update(stored.subarray(encryptedAt)), decipher.final()]).toString();
    },
  };
}
