/**
 * A crash of the application leaves its Rojo server running, which goes on syncing and keeps the address from the next
 * one. A note in the application's folder tells the next start which process that is.
 */
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage, isMissingPath } from '../../src/js/core/errors.ts';
import { asRecord, readText } from '../../src/js/core/outside-values.ts';
import { endProcess, identifyProcess } from '../system/process-utils.ts';
import { replaceFile } from '../system/replace-file.ts';

const END_LIMIT_MS = 3000;
const END_POLL_MS = 50;

let notePath = '';
let ending: Promise<void> = Promise.resolve();

/** Ends what an earlier run has left. */
export function init(userDataPath: string): void {
  notePath = join(userDataPath, 'rojo-server.json');
  ending = endLeftover().catch((error) => {
    console.error('Could not end the Rojo server of an earlier run:', errorMessage(error));
  });
}

/** A new server needs the address that the old one holds. */
export function leftoverHasEnded(): Promise<void> {
  return ending;
}

export async function noteServer(pid: number): Promise<void> {
  if (!notePath) return;
  try {
    const identity = await identifyProcess(pid);
    if (identity) await replaceFile(notePath, JSON.stringify({ pid, identity }));
  } catch (error) {
    console.error('Could not note the Rojo server:', errorMessage(error));
  }
}

async function endLeftover(): Promise<void> {
  const text = await readFile(notePath, 'utf8').catch((error) => {
    if (isMissingPath(error)) return null;
    throw error;
  });
  if (text === null) return;
  await rm(notePath, { force: true });
  const note = asRecord(JSON.parse(text));
  const [pid, identity] = [Number(note.pid), readText(note.identity)];
  const runs = async () => Number.isInteger(pid) && pid > 0 && (await identifyProcess(pid)) === identity;
  if (!(await runs())) return;
  console.log('Ending the Rojo server of an earlier run, PID:', pid);
  await endProcess({ pid, kill: (signal) => process.kill(pid, signal) });
  const deadline = Date.now() + END_LIMIT_MS;
  while (Date.now() < deadline && (await runs())) await delay(END_POLL_MS);
}
