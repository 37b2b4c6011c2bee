/** Moves files in one step, also where Windows holds on to them. */
import { existsSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode, errorMessage } from '../../src/js/core/errors.ts';

/** Virus scanners look into every new file, and Windows lets nobody move it meanwhile. */
const LOCK_PAUSES_MS = [20, 50, 100, 200, 500, 1000];

function isLocked(error: unknown): boolean {
  return process.platform === 'win32' && ['EACCES', 'EBUSY', 'EPERM'].includes(errorCode(error));
}

export async function moveFile(from: string, to: string): Promise<void> {
  for (const pauseMs of LOCK_PAUSES_MS) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (!isLocked(error)) throw error;
      await delay(pauseMs);
    }
  }
  return rename(from, to);
}

function formerOf(program: string): string {
  return `${program}.old`;
}

/** Windows doesn't replace a program that runs, but lets it go on under another name. */
export async function replaceProgram(download: string, program: string): Promise<void> {
  try {
    return await moveFile(download, program);
  } catch (error) {
    if (!isLocked(error) || !existsSync(program)) throw error;
  }
  await rename(program, formerOf(program));
  try {
    await moveFile(download, program);
  } catch (error) {
    await rename(formerOf(program), program);
    throw error;
  }
}

/** At the next start: removes what was moved out of the way, or brings it back when nothing has taken its place. */
export async function settleProgram(program: string): Promise<void> {
  const former = formerOf(program);
  try {
    if (existsSync(program)) await rm(former, { force: true });
    else if (existsSync(former)) await moveFile(former, program);
  } catch (error) {
    console.warn('Failed to settle a former program:', errorMessage(error)); // The former program may still run.
  }
}
