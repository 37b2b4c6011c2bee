/** Moves files in one step, also where Windows holds on to them. */
import { existsSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { errorMessage } from '../../src/js/core/errors.ts';
import { isHeldFile, whenFree } from './when-free.ts';

export function replaceFileWindowsSafe(from: string, to: string): Promise<void> {
  return whenFree(() => rename(from, to));
}

function formerOf(program: string): string {
  return `${program}.old`;
}

/** Windows doesn't replace a program that runs, but lets it go on under another name. */
export async function replaceProgram(download: string, program: string): Promise<void> {
  try {
    return await replaceFileWindowsSafe(download, program);
  } catch (error) {
    if (!isHeldFile(error) || !existsSync(program)) throw error;
  }
  await rename(program, formerOf(program));
  try {
    await replaceFileWindowsSafe(download, program);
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
    else if (existsSync(former)) await replaceFileWindowsSafe(former, program);
  } catch (error) {
    console.warn('Failed to settle a former program:', errorMessage(error)); // The former program may still run.
  }
}
