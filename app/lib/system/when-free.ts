import { setTimeout as delay } from 'node:timers/promises';
import { errorCode } from '../../src/js/core/errors.ts';

/** Virus scanners and backups look into every new file, and Windows lets nobody read, move or delete it meanwhile. */
const LOCK_PAUSES_MS = [20, 50, 100, 200, 500, 1000];

/** Whether another program holds the file, which says nothing about its content. */
export function isHeldFile(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'EBUSY' || (process.platform === 'win32' && ['EACCES', 'EPERM'].includes(code));
}

/** Tries a file operation again while another program holds the file. One that holds it for long lets it fail. */
export async function whenFree<T>(operation: () => Promise<T>): Promise<T> {
  for (const pauseMs of LOCK_PAUSES_MS) {
    try {
      return await operation();
    } catch (error) {
      if (!isHeldFile(error)) throw error;
      await delay(pauseMs);
    }
  }
  return operation();
}
